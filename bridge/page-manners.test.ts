/*
 * Checks isBrowserKey with presses built from key, keyCode and modifiers: the browser's own
 * shortcuts must be found whatever script the keyboard writes, while copying, plain typing and a
 * bare Escape stay with the page.
 */
import { expect, test } from 'vitest'
import { isBrowserKey } from './page-manners'

const none = { ctrlKey: false, shiftKey: false, altKey: false }
const ctrl = { ...none, ctrlKey: true }

// The 'к' with keyCode 82 becomes "Control+r", which is listed; keyCode 67 becomes "Control+c",
// listed only with Shift.
test.each([
  ['loads the page anew', { key: 'r', keyCode: 82, ...ctrl }, true],
  ['loads it anew in Russian', { key: 'к', keyCode: 82, ...ctrl }, true],
  ['stores the page in Greek', { key: 'σ', keyCode: 83, ...ctrl }, true],
  ['opens a private window in Hebrew', { key: 'מ', keyCode: 78, ...ctrl, shiftKey: true }, true],
  ['makes the page smaller', { key: '_', keyCode: 189, ...ctrl, shiftKey: true }, true],
  ['makes it larger in Thai', { key: 'ช', keyCode: 187, ...ctrl }, true],
  ['lists what the browser does', { key: 'Escape', keyCode: 27, ...none, shiftKey: true }, true],
  ['copies in Russian', { key: 'с', keyCode: 67, ...ctrl }, false],
  ['writes', { key: 'r', keyCode: 82, ...none }, false],
  ['ends a dialog', { key: 'Escape', keyCode: 27, ...none }, false],
])('a key that %s is the browser\'s: %j %s', (_, press, isBrowsers) => {
  expect(isBrowserKey(press)).toBe(isBrowsers)
})
