/*
 * Checks `canShowPictures` on served clips: the foreign films and a missing file must yield false,
 * not a rejection.
 */
import { expect, test } from 'vitest'
import { canShowPictures } from './film-pictures'

test.each([['numbered-6s.mp4', true], ['foreign-1s.mp4', false], ['foreign-silent-1s.mp4', false], ['missing.mp4', false]])('the pictures of %s can be shown: %s', async (name, expected) => {
  expect(await canShowPictures(new URL(`/.cache/media/${name}`, location.href).href)).toBe(expected)
})
