/*
 * Creates the window's `Editor` and shares it through context with the views below. Effects start
 * it and, if the address asks for that, run an automated export, while the screen shows loading,
 * an error or the workspace as the session's state tells. Menu commands and the questions around
 * closing come from the host and act on the same editor.
 */
import { MotionConfig } from 'motion/react'
import { Toolbar } from 'radix-ui'
import { useEffect, useState } from 'react'
import { storeEditorPreferences } from '../shell/editor-preferences'
import { pageObjects } from '../shell/page-objects'
import { storeRecordingNotes } from '../shell/recording-notes'
import { ShortcutsConfigDialog } from '../shell/shortcuts-dialog'
import { ShortcutsProvider } from '../shell/shortcuts-provider'
import { TipProvider } from '../shell/ui/tip'
import { Toaster } from '../shell/ui/toaster'
import { CrashGuard } from '../shell/crash-guard'
import { CardStudio } from './cards/card-studio'
import { Editor, EditorContext, useEditor, useSession } from './editor'
import { runAutomatedExport } from './automated/automated-export'
import { parseSmokeExportConfig } from './automated/smoke-export'
import { EditorHeader } from './header/editor-header'
import { ArrivingNotice } from './arriving-notice'
import { NativeCaptureNotice } from './native-capture-notice'
import { AspectMenu } from './preview/aspect-menu'
import { CropButton } from './preview/crop-button'
import { PreviewArea } from './preview/preview-area'
import { saveProject, showChosenContent } from './projects/project-commands'
import { SettingsRail } from './rail/settings-rail'
import { SidePanel } from './rail/side-panel'
import { SaveFailureNotice } from './save-failure-notice'
import { readOpeningRequest } from './automated/opening-request'
import { CrashView, ErrorView, LoadingView } from './status-views'
import { TimelinePanel } from './timeline/timeline-panel'
import { PreviewToolbar } from './toolbar/preview-toolbar'
import { useEditorKeys } from './use-editor-keys'

export function EditorWindow() {
  // The initializer keeps the address from being read and an editor from being built at each
  // render; later renders get the same one.
  const [editor] = useState(() => new Editor(readOpeningRequest(location.search)))
  // `start` answers the function that ends what it began, and React calls it as the cleanup.
  // Should the effect run again, the editor remembers that its content was already loaded and
  // doesn't load it twice.
  useEffect(() => editor.start(), [editor])
  // Effects run in the order they are written, so the editor has been started by the time the
  // export uses it.
  useEffect(() => {
    // Also reports what could not be opened, so it doesn't wait for the workspace.
    const config = parseSmokeExportConfig(location.search)
    if (config.enabled) void runAutomatedExport(editor, config)
  }, [editor])
  return (
    <EditorContext value={editor}>
      <ShortcutsProvider>
        <TipProvider>
          <MotionConfig reducedMotion="user">
            <EditorScreen />
          </MotionConfig>
        </TipProvider>
        <NativeCaptureNotice />
        <ArrivingNotice />
        <SaveFailureNotice />
        <ShortcutsConfigDialog />
        {/* Over the picture, where they cover neither controls nor what opens from them. */}
        <Toaster position="bottom-right" offset={{ bottom: 'calc(var(--timeline-height, 104px) + 80px)', right: 20 }} />
      </ShortcutsProvider>
    </EditorContext>
  )
}

function EditorScreen() {
  const isLoading = useSession((state) => state.loading)
  const loadError = useSession((state) => state.loadError)
  // Stands before the early returns, as a hook must, so the host is also answered while loading
  // and after a failed load. Being outside the crash guard, it stays when the workspace breaks
  // down.
  useHostCommands()
  if (isLoading) return <LoadingView />
  if (loadError) return <ErrorView text={loadError} />
  return (
    <CrashGuard fallback={(retry) => <CrashView onRetry={retry} />}>
      <Workspace />
    </CrashGuard>
  )
}

/** Before the window closes. What belongs to the recording is stored in any case: nobody is asked where to. */
async function keepWork(editor: Editor, silent: boolean): Promise<boolean> {
  // All four start together and the answer waits for each of them. Notes and project decide it;
  // backgrounds and preferences are only waited for, though a rejection of theirs would reject the
  // whole. A request that doesn't say `silent` goes through `saveProject`, as the menu's command
  // does.
  const [areNotesStored, isSaved] = await Promise.all([
    storeRecordingNotes(), silent ? editor.saver.flushAll() : saveProject(editor), editor.backgrounds.whenStored(), storeEditorPreferences(),
  ])
  return areNotesStored && isSaved
}

/** What the application's menu and the closing window ask for. */
function useHostCommands(): void {
  const editor = useEditor()
  useEffect(() => {
    const host = pageObjects.appApi
    const stops = [
      host?.onCurrentContentChosen(() => void showChosenContent(editor)),
      host?.onCloseQuestion((isOpen) => editor.saver.hold(isOpen)),
      host?.onMenuLoadProject(() => editor.library.toggle()),
      host?.onMenuSaveProject(() => void saveProject(editor)),
      host?.onMenuSaveProjectAs(async () => {
        // The library closes only after a save that succeeded; otherwise it stays as it is.
        if (await saveProject(editor, { saveAs: true })) editor.library.show(false)
      }),
      host?.onRequestSaveBeforeClose((request) => keepWork(editor, request?.silent === true)),
    ]
    // Without a host there are no functions to call here, hence the optional call.
    return () => stops.forEach((stop) => stop?.())
  }, [editor])
}

function Workspace() {
  const isSwitching = useSession((state) => state.isSwitching)
  useEditorKeys()

  // While recordings are switched, `inert` keeps clicks and focus away from everything in here.
  // The dimming waits 200 ms, so a quick switch doesn't flicker.
  return (
    <div className="flex h-full flex-col transition-opacity delay-200 inert:opacity-60" inert={isSwitching}>
      <EditorHeader />
      <div id="wl-editor-row" className="relative flex min-h-0 flex-1">
        <div data-editor-region="walked" className="contents">
          <SettingsRail />
          <SidePanel />
        </div>
        <main className="@container/main flex min-w-0 flex-1 flex-col px-5">
          <Toolbar.Root aria-label="Picture" data-editor-region className="flex h-10 shrink-0 items-center justify-center gap-1">
            <AspectMenu />
            <CropButton />
          </Toolbar.Root>
          <PreviewArea />
          <PreviewToolbar />
        </main>
      </div>
      <TimelinePanel />
      <CardStudio />
    </div>
  )
}
