/*
 * Checks which values `toLocalPath` turns into a plain path, which text it only trims, and which
 * values have no path at all.
 */
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { toLocalPath } from './paths'

test.each([
  [pathToFileURL('/tmp/ä b#1.mp4').href, '/tmp/ä b#1.mp4'],
  [' FILE:///tmp/a.mp4 ', '/tmp/a.mp4'],
  ['file://host/share/a.mp4', 'file://host/share/a.mp4'],
  [' /tmp/a.mp4', '/tmp/a.mp4'],
  ['  ', null],
  [7, null],
])('the local path of %o is %o', (value, path) => {
  expect(toLocalPath(value)).toBe(path)
})
