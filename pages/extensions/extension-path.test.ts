/*
 * Checks that a path inside an extension's folder becomes a full address, whether the folder is a
 * path or an address, and that paths leading elsewhere throw.
 */
import { expect, test } from 'vitest'
import { resolveExtensionPath } from './extension-path'

test.each([
  ['/a/my ext', 'icons/x.png', 'file:///a/my%20ext/icons/x.png'],
  ['/a/what? #1', './x.png', 'file:///a/what%3F%20%231/x.png'],
  ['C:\\a\\ext\\', 'x.png', 'file:///C:/a/ext/x.png'],
  ['http://127.0.0.1:9/extension-files/ext/1/', 'sub/../x.png', 'http://127.0.0.1:9/extension-files/ext/1/x.png'],
])('in %s, %s is %s', (folder, path, url) => {
  expect(resolveExtensionPath(folder, path)).toBe(url)
})

// The third leads to /extensions/ext2/, which shares the beginning /extensions/ext, so only a
// comparison including the closing slash refuses it.
test.each([
  '../other/x.png', '/etc/passwd', 'a/../../ext2/x.png', '..\\other\\x.png', '..%2fother/x.png', 'a/..%5C..%5Cx.png', '%2e%2e/other/x.png',
  'https://elsewhere.invalid/extensions/ext/x.png', '//elsewhere.invalid/extensions/ext/x.png', 'http://[',
])('%s leads out of the folder and is refused', (path) => {
  for (const folder of ['/extensions/ext', 'http://127.0.0.1:9/extensions/ext/']) {
    expect(() => resolveExtensionPath(folder, path)).toThrow(`Invalid extension path: ${path}`)
  }
})
