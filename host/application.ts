// The application's services in order, then Home. Loaded while the page engine starts.

import { spawn } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { extensionFilesRoot } from '../bridge/extension-records'
import { narrationTesterRoot } from '../bridge/narration-records'
import { appApiOperations } from '../bridge/operations'
import type { BegunDesktop, Desktop } from '../desktop'
import { endWhenUnused } from './windows/application-life'
import { buildApplicationMenu } from './windows/application-menu'
import { registerAgentIpc, startAgentMcpServer, stopAgentMcpServer } from './agent/agent-server'
import { endDespiteSilence } from './storage/answering-disks'
import { removeNotedFiles } from './storage/arriving-files'
import { registerAvatarIpc } from './avatar/avatar-ipc'
import { handle, useChannels } from './bridge'
import { approveNamedFile, keepMediaWhile } from './media/approved-media'
import { registerCaptionsIpc } from './captions/captions-ipc'
import { registerLibraryIpc } from './library/library-ipc'
import { registerMediaIpc } from './media/media-ipc'
import { startMediaServer } from './media/media-server'
import { registerPageRecordingIpc } from './capture/page-recording-ipc'
import { listenAhead } from './capture/listen-ahead'
import { registerRecordingIpc } from './capture/recording-ipc'
import { registerSourceIpc } from './capture/source-ipc'
import { registerCountdownIpc } from './windows/countdown'
import { registerDebugLogIpc } from './debug-log-ipc'
import { registerEditorPresets } from './editor-presets'
import { closeEditor, isExporting, registerEditorWindowIpc } from './windows/editor-window'
import { hasUnsavedExport, isExportHeldByPage, registerExportIpc } from './export/export-ipc'
import { isStaticLayoutRunning, registerStaticLayoutIpc } from './export/static-layout/static-layout-ipc'
import { findExtensionFile, registerExtensionIpc } from './extensions/extensions-ipc'
import { APP_ICON, DEFAULT_RECORDINGS_DIR, DEV_SERVER_URL, RENDERER_DIST, SMOKE_EXPORT_MODE, USER_DATA_DIR } from './storage/folders'
import { finishRecordings, hasUnstoredTake, isBarInUse, onBarCrash, registerHudIpc } from './windows/hud-window'
import { findNarrationTesterFile, registerNarrationIpc } from './narration/narration-ipc'
import { startPageServer } from './page-server'
import { usePageOrigin } from './windows/page-address'
import { registerPermissionIpc } from './permission-ipc'
import { isQuitting, onQuit, quit, useFarewell } from './quit'
import { handleRecordingStateChange } from './recording-controls'
import { isPackaged, startCommand } from './release'
import { isUploadingMedia, mediaUploaded } from './reports/media-upload'
import { openReportSheet } from './reports/report-command'
import { registerReportIpc } from './reports/report-ipc'
import { useDesktop } from './running-desktop'
import { registerScriptsIpc } from './scripts/scripts-ipc'
import { findLink, handleDeepLink, isLinkDropped, LINK_SCHEME } from './service/deep-link'
import { registerServiceIpc } from './service/service-ipc'
import { appSettings, registerSettingsIpc } from './settings-ipc'
import { registerStepsIpc } from './steps/steps-ipc'
import { removeLeftoverTempFolders } from './storage/temp-folders'
import { readTheme } from './windows/theme'
import { timed } from './timed'
import { createTray, removeTray, updateTray } from './windows/tray'
import { settleOnThisVersion, startUpdateManager } from './updates/updates-ipc'
import { getEditorWindow, getHomeWindow } from './windows/window-registry'
import { recoverFromCrash } from './window-recovery'
import { createEditorWindow, registerWindowSwitchIpc, showApplication } from './windows/window-switch'
import { openHomeWindow, whenPainted } from './windows/windows'

/**
 * Brings the host process up, answers later starts and settles how it ends. `start` runs once: it
 * gets the page server and the desktop side by side, hands them to the modules that need them,
 * registers the pages' channels and opens the first window, leaving the tray and the link scheme
 * until that has painted. A later start waits for the same promise, then shows the application or,
 * if it is quitting, asks for a restart. Quit and restart meet in `stay`, `isWantedAgain` and
 * `nextStart`, which the farewell reads while it waits for uploads and exits.
 */
export async function startApplication(begun: BegunDesktop, args: string[]): Promise<void> {
  // Node waits for nothing asynchronous in an `exit` listener, so whatever is still to be saved
  // has to be written synchronously here.
  process.on('exit', () => {
    appSettings.flushNow()
    endDespiteSilence()
  })
  const openLink = (from: string[]) => {
    const link = findLink(from)
    if (link) void handleDeepLink(link)
  }
  // Not awaited yet: the listener below has to be in place while the start is still under way.
  // Whoever starts the application meanwhile is served once it is up.
  const started = start(begun)
  begun.instance.onSecondStart((laterArgs) => {
    void started.then(async () => {
      if (isQuitting()) {
        // Set before `stay()`: if the wait for uploads has not begun, that call may do nothing,
        // and `finishUploads` finds the flag instead when it gets there.
        isWantedAgain = true
        stay()
        await restart(laterArgs)
        isWantedAgain = false
      }
      const bringsLink = findLink(laterArgs) !== null
      // Returns before `showApplication`, so no window comes forward for a link that is dropped. A
      // start without a link always goes on to show one.
      if (bringsLink && isLinkDropped()) return
      await showApplication({ bringsLink })
      openLink(laterArgs)
    })
  })
  // The link of the first start is opened only now, when the channels are registered and the first
  // window has been asked for.
  await started
  openLink(args)
}

/** Ends the wait for what is still uploaded: the application goes on after all. */
let stay = () => {}
/** Somebody has started the application while it is ending, perhaps before that wait has begun. */
let isWantedAgain = false

/** What the application starts anew with after its end. Also when somebody starts it while it is ending. */
let nextStart: string[] | null = null

/** False when the user keeps the application open. */
async function restart(args: string[] = []): Promise<boolean> {
  // Set before `quit`, because the farewell's `exit` reads it on the way. An empty list counts
  // too: `restart()` without arguments still starts the application anew, only null does not. It
  // is cleared when the quit comes back, or a later ordinary quit would start it again.
  nextStart = args
  const ended = await quit({ endsExport: true })
  nextStart = null
  return ended
}

async function start(begun: BegunDesktop): Promise<void> {
  // Begun here and awaited below, so that it gets ready while the desktop starts. The two roots
  // are answered by their finders instead of from the folder of pages.
  const pageServer = startPageServer(RENDERER_DIST, join(USER_DATA_DIR, 'page-server.json'), DEV_SERVER_URL, {
    [extensionFilesRoot]: findExtensionFile, [narrationTesterRoot]: findNarrationTesterFile,
  })
  const [pages, desktop] = await Promise.all([
    pageServer,
    timed('startDesktop', () => begun.start({ theme: readTheme })),
  ])
  desktop.usePageServer(pages.server, pages.origin)
  usePageOrigin(pages.origin)
  useDesktop(desktop)
  useChannels(desktop.pages)

  useFarewell({
    closeEditor,
    // The windows go first, so the user sees the application leave at once although finishing the
    // recordings may take a while.
    finishRecordings: () => {
      for (const window of desktop.windows()) window.hide()
      return finishRecordings()
    },
    // True when the uploads are through, false when `stay` is called first. The promise's function
    // runs at once, so `stay` ends this wait from the moment it begins.
    finishUploads: () => Promise.race([mediaUploaded().then(() => true), new Promise<false>((done) => {
      stay = () => done(false)
      // For a start that came before this wait. With nothing uploading it is left alone: the quit
      // goes through, and `nextStart` brings the application back.
      if (isWantedAgain && isUploadingMedia()) stay()
    })]),
    // The order matters: settings are written while everything still runs, and the instance is
    // released before the new process is spawned, which could otherwise take itself for a second
    // start and hand its arguments to this one.
    exit: async () => {
      await appSettings.flush()
      await desktop.stop()
      await begun.instance.release()
      if (nextStart) {
        const [program, ...args] = startCommand()
        // Detached, without shared streams and unreferenced, the new process outlives this one.
        // Its arguments are those of the start command followed by those of `nextStart`, such as a
        // link.
        spawn(program, [...args, ...nextStart], { detached: true, stdio: 'ignore' }).unref()
      }
      // With the code of a fault that ends the application.
      process.exit()
    },
  })
  // An upload counts as use even with no window open, so closing the last window does not cut it
  // off.
  endWhenUnused(() => Boolean(getHomeWindow() ?? getEditorWindow()) || isBarInUse() || isUploadingMedia(), () => void quit())

  registerHudIpc()
  // Asked anew at each call, and covers both ways to export. The approved media and the editor
  // window get the same function, so they cannot disagree on whether an export is running.
  const hasExport = () => isExportHeldByPage() || isStaticLayoutRunning()
  keepMediaWhile(hasExport)
  registerEditorWindowIpc({ hasExport })
  registerDebugLogIpc()
  registerServiceIpc()
  registerReportIpc()
  registerStepsIpc()
  registerScriptsIpc()
  registerWindowSwitchIpc()
  handle(appApiOperations.writeClipboard, async (_page, text) => {
    await desktop.system.writeClipboardText(String(text))
    return { ok: true }
  })
  registerSourceIpc()
  registerRecordingIpc({ handleRecordingStateChange })
  onBarCrash(recoverFromCrash)
  // Both questions are asked at the moment of the crash, not when this is registered, so the
  // recovery learns what was really under way.
  desktop.onCrash((reason) => void recoverFromCrash({ reason, wasRecording: hasUnstoredTake(), wasExporting: isExporting() }))
  registerPageRecordingIpc()
  registerMediaIpc()
  registerLibraryIpc()
  registerStaticLayoutIpc()
  registerExportIpc()
  registerCaptionsIpc()
  registerNarrationIpc()
  registerAvatarIpc()
  registerPermissionIpc()
  registerAgentIpc()
  registerSettingsIpc()
  // A background named by a preset is approved as 'project', while the files named in the
  // environment further down are approved as 'user'.
  registerEditorPresets((background) => approveNamedFile(background, 'project'))
  registerCountdownIpc((seconds) => void listenAhead(seconds))
  registerExtensionIpc()

  // Neither removal is awaited: clearing up must not hold back the first window.
  void removeLeftoverTempFolders()
  void removeNotedFiles()
  startAgentMcpServer()
  onQuit('the server for agents', stopAgentMcpServer)

  // A folder that already exists is no error here. Any other failure is only logged, and the start
  // goes on.
  await mkdir(DEFAULT_RECORDINGS_DIR, { recursive: true })
    .catch((error) => console.error('Failed to create recordings directory:', error))
  console.log('RECORDINGS_DIR:', DEFAULT_RECORDINGS_DIR)
  console.log('User Data Path:', USER_DATA_DIR)
  // Awaited before a window opens, so its page does not ask for media too early. If it fails, the
  // application still starts.
  await startMediaServer(pages.origin)
    .catch((error) => console.error('[media-server] Failed to start media server:', error))

  // What the start itself names is the user's word, wherever it lies.
  const named = ['SMOKE_EXPORT_INPUT', 'SMOKE_EXPORT_WEBCAM_INPUT', 'DEV_OPEN_RECORDING_INPUT', 'DEV_OPEN_RECORDING_WEBCAM']
  // Each name gets its prefix here: 'SMOKE_EXPORT_INPUT' is read from `TAVRIX_SMOKE_EXPORT_INPUT`.
  // This has to be done before the editor opens and asks for the files.
  await Promise.all(named.map((name) => approveNamedFile(process.env[`TAVRIX_${name}`], 'user')))
  const opensEditor = SMOKE_EXPORT_MODE || Boolean(process.env.TAVRIX_DEV_OPEN_RECORDING_INPUT)
  if (opensEditor) await announceEditor(desktop)
  // Before Home, whose page shows what the first check finds.
  const updates = opensEditor ? null : startUpdateManager({ restart, isWorking: () => hasUnstoredTake() || hasUnsavedExport() || isStaticLayoutRunning() })
  desktop.system.setDockIcon?.(APP_ICON)
  // `updates` is null when the start goes straight to the editor, and the menu's update check then
  // does nothing.
  buildApplicationMenu({ checkForUpdates: () => void updates?.runUpdateCheck({ manual: true }), openReportSheet: () => void openReportSheet() })
  const first = opensEditor ? await createEditorWindow() : await timed('openHomeWindow', openHomeWindow)
  // Nobody misses these before there is something to see, and the first page needs the host until then.
  if (first) whenPainted(first, () => {
    void settleOnThisVersion({ isTold: updates !== null })
    void startTray()
    registerLinks(desktop)
  })
}

/** For whoever reads the output of an automated start. */
async function announceEditor(desktop: Desktop): Promise<void> {
  const { TAVRIX_SMOKE_EXPORT_PROJECT: project, TAVRIX_SMOKE_EXPORT_INPUT: input, TAVRIX_DEV_OPEN_RECORDING_INPUT: recording } = process.env
  // Opening a recording for development ends here, with the exit code untouched and the graphics
  // not looked up.
  if (!SMOKE_EXPORT_MODE) return console.log(`[dev-open-recording] Starting editor for ${recording}`)
  // Until its film is there, whatever ends the application.
  process.exitCode = 1
  // The graphics are told for information only: if they cannot be read, the export still goes
  // ahead.
  try {
    const { features, info } = await desktop.describeGraphics()
    console.log('[smoke-export] GPU feature status', JSON.stringify(features))
    console.log('[smoke-export] GPU info', JSON.stringify(info))
  } catch (error) {
    console.warn('[smoke-export] Failed to read GPU diagnostics:', error)
  }
  // The project is named before the input if both are set.
  console.log(`[smoke-export] Starting editor smoke export for ${project || input || '<missing input>'}`)
}

/** Only the user's own application takes links, not one that tries something out in a folder of its own. */
function registerLinks(desktop: Desktop): void {
  if (process.env.TAVRIX_USER_DATA_DIR) return
  // Nobody waits for this, and a failure costs only the links.
  desktop.system.registerLinkScheme(LINK_SCHEME, startCommand(), { isInMenu: isPackaged })
    .catch((error) => console.warn('[main] The link scheme could not be registered:', error))
}

async function startTray(): Promise<void> {
  try {
    await createTray()
    updateTray(null)
    // Registered only once the tray exists. If making it fails, the application runs on without
    // one and has nothing to remove.
    onQuit('the tray', removeTray)
  } catch (error) {
    console.warn('[main] No tray:', error)
  }
}
