// Going between Home, the recording bar and the editor. What the user has not saved or is still recording decides
// whether a window may go.

import { appApiOperations } from '../../bridge/operations'
import type { DesktopWindow } from '../../desktop/desktop'
import { whileSwitching } from './application-life'
import { handle, send } from '../bridge'
import { closeEditor, openEditorWindow } from './editor-window'
import { closeHud, getRecorderPhase, giveBarKeyboard, isLetGoBar, letFinishingHudGo, putHudAway, showHudWindow, tellBarLeft } from './hud-window'
import { isQuitting } from '../quit'
import { getEditorWindow, getHomeWindow, getHudWindow, getSourceSelectorWindow } from './window-registry'
import { createSourceSelectorWindow, openHomeWindow, revealWindow } from './windows'

/** The window with the recording controls: the editor while editing, else the recording bar. */
export const getControlsWindow = () => getEditorWindow() ?? getHudWindow()

/** Brings the controls before the user; without any, the recording bar. */
export async function showControls(): Promise<void> {
  if (isQuitting()) return
  const editor = getEditorWindow()
  if (editor && getRecorderPhase(getHudWindow()) === 'idle') revealWindow(editor)
  else await whileSwitching(showHudWindow)
}

/**
 * Opens the editor on the current recording. Null when it may not open now: the application is ending, or the take
 * belongs to a bar that was let go because the user moved on; the take then waits in the library.
 */
export function createEditorWindow(askedBy?: DesktopWindow): Promise<DesktopWindow | null> {
  return whileSwitching(async () => {
    if (isQuitting() || (askedBy && isLetGoBar(askedBy))) return null
    const editor = await openEditorWindow()
    putHudAway()
    return editor
  })
}

/** Where the user last asked to go; an earlier wish that still waits for the editor gives way. */
let destination: 'home' | 'recorder' | null = null
let openingRecorder: Promise<boolean> | null = null

/** Closes Home and the editor and shows the recording bar. False when the user keeps the editor. */
export function openRecorder(byKey = false): Promise<boolean> {
  destination = 'recorder'
  openingRecorder ??= whileSwitching(async () => {
    if (isQuitting() || !(await closeEditor())) return false
    if (isQuitting() || destination !== 'recorder') return false
    letFinishingHudGo()
    await showHudWindow()
    getHomeWindow()?.destroy()
    if (byKey) giveBarKeyboard()
    return true
  }).then((isOpen) => {
    if (!isOpen) tellBarLeft()
    return isOpen
  }).finally(() => {
    openingRecorder = null
  })
  return openingRecorder
}

/** Home takes the place of the window that asked for it. */
async function openHome(page: DesktopWindow): Promise<boolean> {
  if (isQuitting()) return false
  if (page === getEditorWindow()) {
    destination = 'home'
    void whileSwitching(async () => {
      if (await closeEditor() && !isQuitting() && destination === 'home') await openHomeWindow()
    })
    return true
  }
  if (page !== getHudWindow() || !['idle', 'finishing'].includes(getRecorderPhase(page))) return false
  await whileSwitching(async () => {
    await openHomeWindow()
    closeHud(page)
  })
  return true
}

/** For a desktop that leaves the keyboard where it is. */
const KEYBOARD_LEAVES_MS = 5000

/** Until then, what the user presses for the window that opens still falls on the one that opened it. */
function whenKeyboardLeaves(window: DesktopWindow): Promise<void> {
  return new Promise((done) => {
    if (!window.isFocused()) return done()
    const settle = () => {
      clearTimeout(limit)
      release()
      done()
    }
    const release = window.on('blur', settle)
    const limit = setTimeout(settle, KEYBOARD_LEAVES_MS)
  })
}

/** A later start of the application shows what is open; without any window, Home. One that only brings a link may come in the middle of a take. */
export async function showApplication({ bringsLink = false } = {}): Promise<void> {
  const open = getHomeWindow() ?? getEditorWindow() ?? getHudWindow()
  if (!open) await openHomeWindow()
  else if (open === getHudWindow()) {
    await showHudWindow()
    if (!bringsLink) giveBarKeyboard()
  } else revealWindow(open)
}

export function registerWindowSwitchIpc(): void {
  handle(appApiOperations.openRecorder, async (_page, byKey) => ({ ok: await openRecorder(byKey === true) }))
  handle(appApiOperations.openHome, async (page) => ({ ok: await openHome(page) }))
  handle(appApiOperations.switchToEditor, async (page) => {
    console.log('[switch-to-editor] Opening editor window')
    getSourceSelectorWindow()?.destroy()
    const open = getEditorWindow()
    const editor = await createEditorWindow(page)
    // A new editor looks for itself; one that is open shows something else until it is told.
    if (editor && editor === open) send(editor, appApiOperations.onCurrentContentChosen)
    if (editor && page === getHomeWindow()) await whenKeyboardLeaves(page)
    return { ok: editor !== null }
  })
  handle(appApiOperations.openSourceSelector, async () => {
    const selector = getSourceSelectorWindow()
    if (selector) revealWindow(selector)
    else await createSourceSelectorWindow()
  })
}
