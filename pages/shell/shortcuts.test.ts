/*
 * Checks how key presses are matched, recorded, tested for conflicts, read from storage and
 * written out, with plain objects in place of keyboard events.
 */
import { expect, test } from 'vitest'
import { bindingOf, defaultShortcuts, findConflict, formatShortcut, formatShortcutTokens, matchesShortcut, pressedKey, readShortcuts } from './shortcuts'

/**
 * Every modifier is off unless held turns it on. There is no code, so pressedKey goes by the key
 * alone.
 */
const press = (key: string, held: Partial<Record<'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey', true>> = {}) => ({
  key, ctrlKey: false, metaKey: false, shiftKey: false, altKey: false, ...held,
})

// The platform flag decides whether Control or Command counts as ctrl. Case doesn't matter, so "D"
// matches "d", but an additional Shift breaks the match.
test.each([
  ['Ctrl+D elsewhere', press('d', { ctrlKey: true }), false, true],
  ['Ctrl+D on a Mac', press('d', { ctrlKey: true }), true, false],
  ['Command+D on a Mac', press('D', { metaKey: true }), true, true],
  ['the system key elsewhere', press('d', { metaKey: true }), false, false],
  ['with Shift held', press('d', { ctrlKey: true, shiftKey: true }), false, false],
])('delete selected answers to %s: %j', (_, event, isMac, expected) => {
  expect(matchesShortcut(event, defaultShortcuts.deleteSelected, isMac)).toBe(expected)
})

// Fixed shortcuts are looked up before configurable ones, so the conflict names the fixed label.
// When stored bindings are read, a reserved one falls back alone: splitClip returns to "c" while
// addZoom keeps its "x".
test.each([
  ['Undo', press('z', { ctrlKey: true })],
  ['Redo', press('Z', { ctrlKey: true, shiftKey: true })],
  ['Redo (alt)', press('y', { ctrlKey: true })],
  ['Select All Zooms', press('a', { ctrlKey: true })],
  ['Next Part of the Window', press('F6')],
  ['Delete Selected (alt)', press('Delete')],
])('the keys of "%s" go to nothing else', (label, event) => {
  // The assertion holds because bindingOf gives null for a lone modifier only, and no row presses
  // one.
  expect(findConflict(defaultShortcuts, 'splitClip', bindingOf(event)!)).toEqual({ type: 'fixed', label })
  // Earlier versions have stored them.
  expect(readShortcuts({ splitClip: bindingOf(event), addZoom: { key: 'x' } })).toEqual({ ...defaultShortcuts, addZoom: { key: 'x' } })
})

test('shortcuts are written as the platform does', () => {
  // The arrow comes from the table of display names. A key that isn't in it, such as "f5", is put
  // in upper case.
  expect([false, true].map((isMac) => formatShortcut({ key: 'arrowleft', shift: true }, isMac))).toEqual(['Shift + ←', '⇧ + ←'])
  expect([false, true].map((isMac) => formatShortcut(defaultShortcuts.deleteSelected, isMac))).toEqual(['Ctrl + D', '⌘ + D'])
  expect(formatShortcut({ key: 'f5' }, false)).toBe('F5')
  expect(formatShortcutTokens(['Mod', 'Scroll'], true)).toBe('⌘ + Scroll')
  expect(bindingOf(press('Z', { metaKey: true }))).toEqual({ key: 'z', ctrl: true })
  expect(bindingOf(press('Shift', { shiftKey: true }))).toBeNull()
})

// The place on the keyboard wins only if the code is a letter key and the key is a single letter
// or mark outside the Latin and Common scripts. "я" on KeyZ thus gives "z", while "w" on KeyZ
// stays, being Latin. "€" is no letter at all, and "µ" is one of the Common script.
test.each([
  ['a Russian layout', 'я', 'KeyZ', 'z'],
  ['a Hindi one, whose key writes a mark', 'ॆ', 'KeyZ', 'z'],
  ['an Arabic one', 'ش', 'KeyA', 'a'],
  ['a French one, where another key writes the letter', 'w', 'KeyZ', 'w'],
  ['a German one', 'ö', 'Semicolon', 'ö'],
  ['AltGr held on a German one', '€', 'KeyE', '€'],
  ['AltGr and M', 'µ', 'KeyM', 'µ'],
  ['any layout, for keys without a letter', 'Delete', 'Delete', 'delete'],
])('with %s the key %s counts as the letter that its user means', (_, key, code, expected) => {
  expect(pressedKey({ key, code })).toBe(expected)
})
