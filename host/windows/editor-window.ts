import { appApiOperations } from '../../bridge/operations'
import type { DesktopWindow } from '../../desktop/desktop'
import { handle, listen, listenSaved, requestSave, send } from '../bridge'
import { CloseGuard, type CloseChoice } from './close-guard'
import { APP_ICON, SMOKE_EXPORT_MODE } from '../storage/folders'
import type { QuitOptions } from '../quit'
import { getDesktop, getScreen } from '../running-desktop'
import { windowBackground } from './theme'
import { timed } from '../timed'
import { getEditorWindow } from './window-registry'
import { openPageWindow, revealWindow, whenPainted } from './windows'

/** A save without dialogs that takes longer than this counts as failed, and the user is asked. */
const SILENT_SAVE_LIMIT_MS = 10_000
export const EXPORT_FAULT = 'A fault has ended the export.'
const CHOICES: CloseChoice[] = ['save', 'discard', 'cancel']

let guard: { window: DesktopWindow; rules: CloseGuard } | null = null
let waitingForSave: ((saved: boolean) => void) | null = null

/** The page's answer. A page that goes away instead has nothing left to hold its window for. */
function savePage(window: DesktopWindow, silent: boolean): Promise<boolean> {
  return new Promise((done) => {
    const settle = (saved: boolean) => {
      if (waitingForSave !== settle) return
      waitingForSave = null
      clearTimeout(limit)
      releases.forEach((release) => release())
      done(saved)
    }
    const limit = silent ? setTimeout(() => settle(false), SILENT_SAVE_LIMIT_MS) : undefined
    const releases = [window.on('closed', () => settle(true)), window.on('crashed', () => settle(true))]
    waitingForSave = settle
    requestSave(window, { silent })
  })
}

async function askAboutChanges(window: DesktopWindow): Promise<CloseChoice> {
  revealWindow(window)
  send(window, appApiOperations.onCloseQuestion, true)
  const answer = await getDesktop().dialogs.message({
    parent: window,
    kind: 'warning',
    title: 'Unsaved Changes',
    message: 'You have unsaved changes.',
    detail: 'Do you want to save your project before closing?',
    buttons: ['Save & Close', 'Discard & Close', 'Cancel'],
    defaultButton: 0,
    cancelButton: 2,
  })
  const choice = CHOICES[answer] ?? 'cancel'
  if (choice !== 'discard') send(window, appApiOperations.onCloseQuestion, false)
  return choice
}

let hasExport = () => false
/** An export runs, or its film has no place yet. Automated ones have nobody to answer for them. */
export const isExporting = () => hasExport() && !SMOKE_EXPORT_MODE

let exportQuestion: Promise<boolean> | null = null

/** Whoever wants the editor to go meanwhile shares the question. */
function mayEndExport(window: DesktopWindow): Promise<boolean> {
  if (!isExporting()) return Promise.resolve(true)
  revealWindow(window)
  exportQuestion ??= getDesktop().dialogs.message({
    parent: window,
    kind: 'warning',
    title: 'Unsaved Export',
    message: 'Your export is not saved yet.',
    detail: 'Closing the editor ends it.',
    buttons: ['End Export & Close', 'Cancel'],
    defaultButton: 1,
    cancelButton: 1,
  }).then((answer) => answer === 0).finally(() => {
    exportQuestion = null
  })
  return exportQuestion
}

function watchEditor(window: DesktopWindow): void {
  const rules = new CloseGuard({
    ask: () => askAboutChanges(window),
    save: ({ silent }) => savePage(window, silent),
  })
  guard = { window, rules }
  // Automated runs have nobody to answer.
  if (process.env.WL_E2E !== '1') window.guardClose(async () => (await mayEndExport(window)) && rules.mayClose())
  window.on('closed', () => {
    if (guard?.window === window) guard = null
  })
  // What was unsaved went with the page; a question could save nothing.
  window.on('crashed', () => {
    rules.hasUnsavedChanges = false
    if (isExporting()) void window.whenLoaded().then(() => getDesktop().dialogs.message({
      parent: window, kind: 'warning', title: 'Tavrix', message: EXPORT_FAULT, detail: 'Your project is still there: you can export it again.', buttons: ['OK'],
    }), () => {})
  })
  window.on('full-screen', (full) => send(window, appApiOperations.onEditorFullScreenChanged, full))
  whenPainted(window, () => {
    window.maximize()
    window.show()
  })
}

/** Brings the editor forward, or opens it. */
export async function openEditorWindow(): Promise<DesktopWindow> {
  const editor = getEditorWindow()
  if (editor) {
    revealWindow(editor)
    return editor
  }
  const { workArea } = getScreen().primary()
  return timed('createEditorWindow', () => openPageWindow(
    'editor',
    {
      title: 'Tavrix Editor',
      namedByPage: true,
      bounds: workArea,
      // An enlarged desktop may have less room than that, and the window's frame takes some of it.
      minimumSize: { width: Math.min(800, workArea.width - 16), height: Math.min(600, workArea.height - 48) },
      background: windowBackground(),
      icon: APP_ICON,
    },
    watchEditor,
  ))
}

/** Closes the editor when nothing is lost by it. Answers whether it is gone. `endsExport`: nobody is asked about one. */
export async function closeEditor({ endsExport = false }: QuitOptions = {}): Promise<boolean> {
  const current = guard
  if (!current || current.window.isGone()) return true
  const { window, rules } = current
  const mayClose = process.env.WL_E2E === '1' || ((endsExport || await mayEndExport(window)) && await rules.mayClose())
  if (mayClose && !window.isGone()) window.destroy()
  return mayClose
}

export function registerEditorWindowIpc(exports: { hasExport: () => boolean }): void {
  hasExport = exports.hasExport
  listen(appApiOperations.setHasUnsavedChanges, (page, hasUnsavedChanges) => {
    if (guard?.window === page) guard.rules.hasUnsavedChanges = hasUnsavedChanges === true
  })
  listenSaved((page, saved) => {
    if (guard?.window === page) waitingForSave?.(saved)
  })
  handle(appApiOperations.isEditorFullScreen, (page) => !page.isGone() && page.isFullScreen())
}
