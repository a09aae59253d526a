import { frozen } from '../model/frozen'
import { isNonBlankText, isRecord, recordOrEmpty } from '../model/values'

export interface ShortcutBinding {
  /** As the keyboard names it, in lower case; " " for the space bar. */
  readonly key: string
  /** The platform's command key: Command on a Mac, Control elsewhere. */
  readonly ctrl?: boolean
  readonly shift?: boolean
  readonly alt?: boolean
}

/** In the order in which they are listed. */
export const configurableShortcutActions = frozen([
  'addZoom', 'splitClip', 'trimToEnd', 'addAnnotation', 'addKeyframe', 'deleteSelected', 'muteClip', 'playPause',
])
export type ShortcutAction = (typeof configurableShortcutActions)[number]
export type ShortcutMap = Readonly<Record<ShortcutAction, ShortcutBinding>>

export const shortcutActionLabels: Readonly<Record<ShortcutAction, string>> = frozen({
  addZoom: 'Add Zoom',
  splitClip: 'Split Clip',
  trimToEnd: 'Trim to End (cut everything after the playhead)',
  addAnnotation: 'Add Annotation',
  addKeyframe: 'Add Keyframe',
  deleteSelected: 'Delete Selected',
  muteClip: 'Mute / Unmute Clip',
  playPause: 'Play / Pause',
})

export const defaultShortcuts: ShortcutMap = frozen({
  addZoom: { key: 'z' },
  splitClip: { key: 'c' },
  trimToEnd: { key: 'e' },
  addAnnotation: { key: 'a' },
  addKeyframe: { key: 'f' },
  deleteSelected: { key: 'd', ctrl: true },
  muteClip: { key: 'm' },
  playPause: { key: ' ' },
})

export interface FixedShortcut {
  readonly label: string
  readonly display: string
  readonly bindings: readonly ShortcutBinding[]
}

export const fixedShortcuts: readonly FixedShortcut[] = frozen([
  { label: 'Undo', display: 'Ctrl + Z', bindings: [{ key: 'z', ctrl: true }] },
  { label: 'Redo', display: 'Ctrl + Shift + Z', bindings: [{ key: 'z', ctrl: true, shift: true }] },
  { label: 'Redo (alt)', display: 'Ctrl + Y', bindings: [{ key: 'y', ctrl: true }] },
  { label: 'Select All Zooms', display: 'Ctrl + A', bindings: [{ key: 'a', ctrl: true }] },
  { label: 'Next Part of the Window', display: 'F6', bindings: [{ key: 'f6' }] },
  { label: 'Previous Part of the Window', display: 'Shift + F6', bindings: [{ key: 'f6', shift: true }] },
  { label: 'Cycle Annotations Forward', display: 'Tab', bindings: [{ key: 'tab' }] },
  { label: 'Cycle Annotations Backward', display: 'Shift + Tab', bindings: [{ key: 'tab', shift: true }] },
  { label: 'Delete Selected (alt)', display: 'Del / ⌫', bindings: [{ key: 'delete' }, { key: 'backspace' }] },
  { label: 'Mark One End of a New Clip, Then the Other', display: 'Shift + Click', bindings: [] },
  { label: 'Remove the First Mark', display: 'Esc', bindings: [{ key: 'escape' }] },
  { label: 'Pan Timeline', display: 'Shift + Scroll', bindings: [] },
  { label: 'Zoom Timeline', display: 'Ctrl + Scroll', bindings: [] },
])

const shortcutKeyDisplayNames: Readonly<Record<string, string>> = {
  ' ': 'Space', delete: 'Del', backspace: '⌫', escape: 'Esc', arrowup: '↑', arrowdown: '↓', arrowleft: '←', arrowright: '→',
}

const modifierKeyNames = ['Control', 'Shift', 'Alt', 'Meta']

type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey'> & Partial<Pick<KeyboardEvent, 'code'>>

/** The key in lower case. One that writes another script counts as the Latin letter of its place: its user has no other "z". */
export function pressedKey({ key, code = '' }: Pick<KeyPress, 'key' | 'code'>): string {
  const place = /^Key([A-Z])$/.exec(code)?.[1]
  // Signs such as "€" and "µ" belong to no script.
  const isForeign = /^[\p{L}\p{M}]$/u.test(key) && !/[\p{Script=Latin}\p{Script=Common}]/u.test(key)
  return (place && isForeign ? place : key).toLowerCase()
}

export const bindingsEqual = (a: ShortcutBinding, b: ShortcutBinding) =>
  a.key.toLowerCase() === b.key.toLowerCase() && !a.ctrl === !b.ctrl && !a.shift === !b.shift && !a.alt === !b.alt

/** Bindings that were recorded in another script are still there. */
export const matchesShortcut = (event: KeyPress, binding: ShortcutBinding, isMac: boolean) =>
  [pressedKey(event), event.key].some((key) =>
    bindingsEqual({ key, ctrl: isMac ? event.metaKey : event.ctrlKey, shift: event.shiftKey, alt: event.altKey }, binding))

/** The binding that a key press asks for; none for a modifier alone. */
export function bindingOf(event: KeyPress): ShortcutBinding | null {
  if (modifierKeyNames.includes(event.key)) return null
  return {
    key: pressedKey(event),
    ...((event.ctrlKey || event.metaKey) && { ctrl: true }),
    ...(event.shiftKey && { shift: true }),
    ...(event.altKey && { alt: true }),
  }
}

/** The keys to hold and press, one by one. */
export function shortcutTokens({ key, ctrl, shift, alt }: ShortcutBinding, isMac: boolean): string[] {
  const modifiers = [ctrl && (isMac ? '⌘' : 'Ctrl'), shift && (isMac ? '⇧' : 'Shift'), alt && (isMac ? '⌥' : 'Alt')]
  return [...modifiers.filter((token) => token !== undefined && token !== false), shortcutKeyDisplayNames[key.toLowerCase()] ?? key.toUpperCase()]
}

export const formatShortcut = (binding: ShortcutBinding, isMac: boolean) => shortcutTokens(binding, isMac).join(' + ')

/** Writes "mod" and "shift" as the platform names them. */
export const formatShortcutTokens = (tokens: readonly string[], isMac: boolean) => {
  const names: Readonly<Record<string, string>> = isMac ? { mod: '⌘', shift: '⇧' } : { mod: 'Ctrl', shift: 'Shift' }
  return tokens.map((token) => names[token.toLowerCase()] ?? token).join(' + ')
}

const isBinding = (value: unknown): value is ShortcutBinding => isRecord(value) && (isNonBlankText(value.key) || value.key === ' ')

const fixedShortcutOf = (binding: ShortcutBinding) => fixedShortcuts.find(({ bindings }) => bindings.some((reserved) => bindingsEqual(reserved, binding)))

/** The user's bindings over the defaults. What cannot be pressed, or does something else, is left out. */
export function readShortcuts(stored: unknown): ShortcutMap {
  const entries = recordOrEmpty(stored)
  const usable = configurableShortcutActions.filter((action) => {
    const binding = entries[action]
    return isBinding(binding) && !fixedShortcutOf(binding)
  })
  return { ...defaultShortcuts, ...Object.fromEntries(usable.map((action) => [action, entries[action]])) }
}

export type ShortcutConflict =
  | { readonly type: 'fixed'; readonly label: string }
  | { readonly type: 'configurable'; readonly action: ShortcutAction }

/** What else answers to a binding already. */
export function findConflict(shortcuts: ShortcutMap, forAction: ShortcutAction, binding: ShortcutBinding): ShortcutConflict | null {
  const fixed = fixedShortcutOf(binding)
  if (fixed) return { type: 'fixed', label: fixed.label }
  const action = configurableShortcutActions.find((other) => other !== forAction && bindingsEqual(shortcuts[other], binding))
  return action ? { type: 'configurable', action } : null
}
