// Starts the application: one instance for each user-data folder, its services in order, then Home.

import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { appApiOperations } from '../bridge/operations'
import { startDesktop, takeSingleInstance, type Desktop, type SingleInstance } from '../desktop'
import { endWhenUnused } from './application-life'
import { handle, useChannels } from './bridge'
import { approveMediaPathAndRealPath } from './capture/approved-media'
import { registerAssetIpc, registerMediaPickerIpc, registerProjectIpc, registerRecordingFileIpc } from './capture/library-ipc'
import { startMediaServer } from './capture/media-server'
import { registerRecordingIpc } from './capture/recording-ipc'
import { registerSourceIpc } from './capture/source-ipc'
import { cancelCountdown, registerCountdownIpc } from './countdown'
import { appendDebugLog, registerDebugLogIpc } from './debug-log'
import { closeEditor, registerEditorWindowIpc } from './editor-window'
import { registerExportIpc } from './export/export-ipc'
import {
  APP_ROOT, DEFAULT_RECORDINGS_DIR, DEV_SERVER_URL, MAIN_DIST, RENDERER_DIST, SMOKE_EXPORT_MODE, USER_DATA_DIR,
} from './folders'
import { finishRecordings, isBarInUse, onRecorderLost, registerHudIpc } from './hud-window'
import { startPageServer } from './page-server'
import { usePageOrigin } from './page-address'
import { registerPermissionIpc } from './permission-ipc'
import { canQuit, isQuitting, onQuit, quit, useFarewell } from './quit'
import { handleRecordingStateChange, saveTakeOfLostBar } from './recording-controls'
import { useDesktop } from './running-desktop'
import { findLink, handleDeepLink, LINK_SCHEME } from './service/deep-link'
import { appSettings, registerSettingsIpc } from './settings-ipc'
import { readTheme } from './theme'
import { timed } from './timed'
import { createTray, removeTray, updateTray } from './tray'
import { getEditorWindow, getHomeWindow } from './window-registry'
import { createEditorWindow, registerWindowSwitchIpc, showApplication } from './window-switch'
import { APP_ICON, openHomeWindow, whenPainted } from './windows'

const IMPATIENCE_MS = 2000

/** An error in one feature must not end a recording in another. */
function surviveErrors(): void {
  const log = (title: string, console_: string) => (error: unknown) => {
    console.error(console_, error)
    appendDebugLog('rec', `${title}: ${error instanceof Error && error.stack ? error.stack : String(error)}`)
  }
  process.on('uncaughtException', log('UNCAUGHT EXCEPTION', '[main] Uncaught exception:'))
  process.on('unhandledRejection', log('UNHANDLED REJECTION', '[main] Unhandled rejection:'))
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EPIPE') throw error
    })
  }
}

async function start(instance: SingleInstance): Promise<void> {
  const pageServer = startPageServer(RENDERER_DIST, join(USER_DATA_DIR, 'page-server.json'), DEV_SERVER_URL)
  const [pages, desktop] = await Promise.all([
    pageServer,
    timed('startDesktop', () => startDesktop({
      name: 'Tavrix',
      icon: APP_ICON,
      userDataDir: USER_DATA_DIR,
      pageScript: join(MAIN_DIST, 'page-script.js'),
      theme: readTheme,
      debugPort: Number(process.env.TAVRIX_DEBUG_PORT) || undefined,
    })),
  ])
  desktop.usePageServer(pages.server, pages.origin)
  usePageOrigin(pages.origin)
  useDesktop(desktop)
  useChannels(desktop.pages)

  useFarewell({
    closeEditor,
    finishRecordings: () => {
      for (const window of desktop.windows()) window.hide()
      return finishRecordings(cancelCountdown)
    },
    exit: async () => {
      await appSettings.flush()
      await desktop.stop()
      await instance.release()
      process.exit(0)
    },
  })
  endWhenUnused(() => Boolean(getHomeWindow() ?? getEditorWindow()) || isBarInUse(), () => void quit())

  registerHudIpc()
  registerEditorWindowIpc()
  registerDebugLogIpc()
  registerWindowSwitchIpc()
  handle(appApiOperations.writeClipboard, async (_page, text) => {
    await desktop.system.writeClipboardText(String(text))
    return { ok: true }
  })
  // The groups of host/capture and host/export register here: sources, recording, assets, export, pickers, projects.
  registerSourceIpc()
  registerRecordingIpc({ handleRecordingStateChange })
  onRecorderLost(saveTakeOfLostBar)
  registerRecordingFileIpc()
  registerAssetIpc()
  registerMediaPickerIpc()
  registerProjectIpc()
  registerExportIpc()
  registerPermissionIpc()
  registerSettingsIpc()
  registerCountdownIpc()

  await mkdir(DEFAULT_RECORDINGS_DIR, { recursive: true })
    .catch((error) => console.error('Failed to create recordings directory:', error))
  await startMediaServer(pages.origin)
    .catch((error) => console.error('[media-server] Failed to start media server:', error))

  // What the start itself names is the user's word, wherever it lies.
  const named = ['SMOKE_EXPORT_INPUT', 'SMOKE_EXPORT_WEBCAM_INPUT', 'DEV_OPEN_RECORDING_INPUT', 'DEV_OPEN_RECORDING_WEBCAM']
  await Promise.all(named.map((name) => approveMediaPathAndRealPath(process.env[`TAVRIX_${name}`])))
  const opensEditor = SMOKE_EXPORT_MODE || Boolean(process.env.TAVRIX_DEV_OPEN_RECORDING_INPUT)
  const first = opensEditor ? await createEditorWindow() : await timed('openHomeWindow', openHomeWindow)
  // Nobody misses these before there is something to see, and the first page needs the host until then.
  if (first) whenPainted(first, () => {
    void startTray()
    registerLinks(desktop)
  })
}

/** Only the user's own application takes links, not one that tries something out in a folder of its own. */
function registerLinks(desktop: Desktop): void {
  if (process.env.TAVRIX_USER_DATA_DIR) return
  desktop.system.registerLinkScheme(LINK_SCHEME, [process.execPath, join(MAIN_DIST, 'main.js')])
    .catch((error) => console.warn('[main] The link scheme could not be registered:', error))
}

async function startTray(): Promise<void> {
  try {
    await createTray()
    updateTray(null)
    onQuit('the tray', removeTray)
  } catch (error) {
    console.warn('[main] No tray:', error)
  }
}

/** The session or the terminal ends. Who asks again after a while does not want to wait for a take any longer. */
function quitOnSignals(): void {
  let askedAtMs = 0
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (!canQuit() || (isQuitting() && Date.now() - askedAtMs > IMPATIENCE_MS)) process.exit(1)
      if (!isQuitting()) askedAtMs = Date.now()
      void quit({ quietly: true })
    })
  }
}

async function main(): Promise<void> {
  surviveErrors()
  process.env.APP_ROOT = APP_ROOT
  await mkdir(USER_DATA_DIR, { recursive: true, mode: 0o700 })
  const args = process.argv.slice(2)
  const instance = await takeSingleInstance(USER_DATA_DIR, args)
  if (!instance) return

  const openLink = (from: string[]) => {
    const link = findLink(from)
    if (link) void handleDeepLink(link)
  }
  const started = start(instance)
  instance.onSecondStart((laterArgs) => {
    void started.then(async () => {
      if (!isQuitting()) await showApplication()
      openLink(laterArgs)
    })
  })
  quitOnSignals()
  process.on('exit', () => appSettings.flushNow())
  try {
    await started
  } catch (error) {
    console.error(`Tavrix could not start: ${error instanceof Error ? error.message : String(error)}`)
    process.exit(1)
  }
  openLink(args)
}

void main()
