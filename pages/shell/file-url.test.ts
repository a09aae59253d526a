/*
 * Checks both directions between local paths and file URLs; the way back may differ from the
 * input, as 'rec/v.mp4' gains a leading slash.
 */
import { expect, test } from 'vitest'
import { fileUrlToPath, pathToFileUrl } from './file-url'

test.each([
  ['C:\\Users\\A B\\v.mp4', 'file:///C:/Users/A%20B/v.mp4', 'C:/Users/A B/v.mp4'],
  ['\\\\srv\\share\\a b.mp4', 'file://srv/share/a%20b.mp4', '\\\\srv\\share\\a b.mp4'],
  ['//srv', 'file://srv/', '\\\\srv\\'],
  ['/home/u/a#b?%.mp4', 'file:///home/u/a%23b%3F%25.mp4', '/home/u/a#b?%.mp4'],
  ['rec/v.mp4', 'file:///rec/v.mp4', '/rec/v.mp4'],
])('%s becomes %s and back', (path, url, back) => {
  expect(pathToFileUrl(path)).toBe(url)
  expect(fileUrlToPath(url)).toBe(back)
})

test('a text that is no file URL stays as it is, and a broken one is read as far as it goes', () => {
  expect(fileUrlToPath(' C:\\a b ')).toBe(' C:\\a b ')
  expect(fileUrlToPath('file:///a%zz')).toBe('/a%zz')
  // The blank in the host keeps this from parsing as a URL, so the scheme is cut off and the rest
  // decoded.
  expect(fileUrlToPath('FILE://a b/c%20d')).toBe('a b/c d')
})
