/*
 * Checks edgeColour on a tiny picture in two pixel orders.
 */
import { expect, test } from 'vitest'
import { edgeColour } from './edge-colour'

test.each([['bgr0', '0x102030'], ['rgba', '0x302010']])('the ground beside a smaller window has the commonest colour of its edge, in pixels of %s', (pixels, expected) => {
  const [width, height] = [6, 4]
  const [ground, content, title] = ['302010ff', 'ffffffff', '808080ff']
  // The edge has 10 pixels of ground and 6 of title; the content never touches it.
  const rows = [title.repeat(width), ...Array(2).fill(ground + content.repeat(4) + ground), ground.repeat(width)]
  expect(edgeColour({ width, height, pixels, data: Buffer.from(rows.join(''), 'hex') })).toBe(expected)
})
