// The one menu of the whole application, on systems that show such a menu.

import { appApiOperations } from '../../bridge/operations'
import type { Signal } from '../../bridge/operation'
import type { ApplicationMenu } from '../../desktop/desktop'
import { send } from '../bridge'
import { getDesktop } from '../running-desktop'
import { getEditorWindow } from './window-registry'
import { createEditorWindow, getControlsWindow } from './window-switch'

/**
 * These two run exactly as given, without the way through sendMenuCommandToEditor that the project
 * commands take.
 */
export interface MenuActions {
  checkForUpdates(): void
  openReportSheet(): void
}

/** Opens an editor for the command when the user is in another window. */
async function sendMenuCommandToEditor(command: Signal): Promise<void> {
  // With no window focused the controls window is the candidate, and there may be none of that
  // either.
  const target = getDesktop().focusedWindow() ?? getControlsWindow()
  // An editor that is open behind another window also goes through createEditorWindow, and the
  // command is sent only after that has resolved. Without the check for a target, a missing window
  // could equal a missing editor and pass for one.
  const editor = target && target === getEditorWindow() ? target : await createEditorWindow()
  send(editor, command)
}

/**
 * The actions are taken out of their object and handed on as bare functions, so they must not rely
 * on `this`.
 */
export function buildApplicationMenu({ checkForUpdates, openReportSheet }: MenuActions): void {
  // The command is fixed while the menu is built, but the window is looked up at each click, so
  // the menu can be built before an editor exists.
  const toEditor = (command: Signal) => () => void sendMenuCommandToEditor(command)
  const menus: ApplicationMenu[] = [
    {
      label: 'Tavrix',
      entries: [
        { role: 'about' }, 'separator', { role: 'services' }, 'separator', { role: 'hide' }, { role: 'hide-others' }, { role: 'show-all' },
        'separator', { role: 'quit' },
      ],
    },
    {
      label: 'File',
      entries: [
        { id: 'report-bug', label: 'Report Bug…', accelerator: 'CmdOrCtrl+Shift+G', run: openReportSheet },
        'separator',
        { label: 'Open Projects…', accelerator: 'CmdOrCtrl+O', run: toEditor(appApiOperations.onMenuLoadProject) },
        { label: 'Save Project…', accelerator: 'CmdOrCtrl+S', run: toEditor(appApiOperations.onMenuSaveProject) },
        { label: 'Save Project As…', accelerator: 'CmdOrCtrl+Shift+S', run: toEditor(appApiOperations.onMenuSaveProjectAs) },
      ],
    },
    {
      label: 'Edit',
      entries: [{ role: 'undo' }, { role: 'redo' }, 'separator', { role: 'cut' }, { role: 'copy' }, { role: 'paste' }, { role: 'select-all' }],
    },
    {
      label: 'View',
      entries: [
        { role: 'reload' }, { role: 'force-reload' }, { role: 'toggle-developer-tools' }, 'separator',
        { role: 'actual-size' }, { role: 'zoom-in' }, { role: 'zoom-out' }, 'separator', { role: 'toggle-full-screen' },
      ],
    },
    { label: 'Window', entries: [{ role: 'minimize' }, { role: 'zoom' }, 'separator', { role: 'bring-all-to-front' }] },
    { label: 'Help', entries: [{ label: 'Check for Updates…', run: checkForUpdates }] },
  ]
  // Where the desktop has no such method the optional call does nothing, and the list goes unused.
  getDesktop().system.setApplicationMenu?.(menus)
}
