import { FilmSlateIcon } from '@phosphor-icons/react'
import { useEffect, useState, type ReactNode } from 'react'
import { SettingsPanel } from '../panels/settings-panel'
import { useI18n } from '../shell/i18n'
import { ShortcutsConfigDialog } from '../shell/shortcuts-dialog'
import { ShortcutsProvider } from '../shell/shortcuts-provider'
import { Button } from '../shell/ui/button'
import { Toaster } from '../shell/ui/toaster'
import { Editor, EditorContext, useEditor, useSession } from './editor'
import { runAutomatedExport } from './export/automated-export'
import { parseSmokeExportConfig } from './export/smoke-export'
import { EditorHeader } from './header/editor-header'
import { NativeCaptureNotice } from './native-capture-notice'
import { AspectMenu } from './preview/aspect-menu'
import { PreviewArea } from './preview/preview-area'
import { saveProject } from './projects/project-commands'
import { ProjectsPopover } from './projects/projects-popover'
import { SettingsRail } from './rail/settings-rail'
import { readOpeningRequest } from './session/opening-request'
import { TimelineStrip } from './strip/timeline-strip'
import { PreviewToolbar } from './toolbar/preview-toolbar'
import { useEditorKeys } from './use-editor-keys'

export function EditorWindow() {
  const [editor] = useState(() => new Editor(readOpeningRequest(location.search)))
  useEffect(() => editor.start(), [editor])
  return (
    <EditorContext value={editor}>
      <ShortcutsProvider>
        <EditorScreen />
        <NativeCaptureNotice />
        <ShortcutsConfigDialog />
        {/* Below the header, where they cover neither playback nor timeline. */}
        <Toaster position="top-right" offset={{ top: 62, right: 14 }} />
      </ShortcutsProvider>
    </EditorContext>
  )
}

function EditorScreen() {
  const isLoading = useSession((state) => state.loading)
  const loadError = useSession((state) => state.loadError)
  useHostCommands()
  if (isLoading) return <LoadingView />
  return loadError ? <ErrorView text={loadError} /> : <Workspace />
}

/** What the application's menu and the closing window ask for. */
function useHostCommands(): void {
  const editor = useEditor()
  useEffect(() => {
    const host = window.appApi
    const stops = [
      host?.onMenuLoadProject(() => editor.library.toggle()),
      host?.onMenuSaveProject(() => void saveProject(editor)),
      host?.onMenuSaveProjectAs(async () => {
        if (await saveProject(editor, { saveAs: true })) editor.library.show(false)
      }),
      host?.onRequestSaveBeforeClose((request) => (request?.silent ? editor.saver.flush() : saveProject(editor))),
    ]
    return () => stops.forEach((stop) => stop?.())
  }, [editor])
}

function Workspace() {
  const { session } = useEditor()
  const isSwitching = useSession((state) => state.isSwitching)
  const [isExporting, setIsExporting] = useState(false)
  useEditorKeys()

  useEffect(() => {
    const config = parseSmokeExportConfig(location.search)
    if (config.enabled) void runAutomatedExport(session, config)
  }, [session])

  return (
    <div className="flex h-full flex-col transition-opacity delay-200 inert:opacity-60" inert={isSwitching}>
      <EditorHeader onExportingChange={setIsExporting} />
      <div id="wl-editor-row" className="flex min-h-0 flex-1">
        <SettingsRail />
        <SidePanel />
        <main className="flex min-w-0 flex-1 flex-col px-5">
          <div data-editor-region className="flex h-10 shrink-0 items-center justify-center">
            <AspectMenu />
          </div>
          <PreviewArea isSuspended={isExporting} />
          <PreviewToolbar />
        </main>
      </div>
      <TimelineStrip />
    </div>
  )
}

/** The chosen settings; they scroll without moving sideways. */
function SidePanel() {
  const { session } = useEditor()
  const document = useSession((state) => state.document)
  const section = useSession((state) => state.activeSection)
  const showCursorOverride = useSession((state) => state.showCursorOverride)
  const isCursorUnavailable = useSession((state) => state.nativeCaptureUnavailable)
  const autoApply = useSession((state) => state.autoApplyFreshRecordingAutoZooms)
  return (
    <aside data-editor-region className="w-[332px] min-w-[280px] overflow-y-auto border-r bg-surface px-4 pt-3 pb-6 [scrollbar-gutter:stable]">
      <SettingsPanel
        section={section}
        document={document}
        onChange={(settings) => session.change(settings)}
        onEdit={(operation) => session.commit(operation)}
        cursor={{
          isShown: showCursorOverride ?? document.showCursor,
          isUnavailable: isCursorUnavailable,
          onShownChange: (isShown) => session.setShowCursor(isShown),
        }}
        autoZooms={{ isOn: autoApply, onChange: (isOn) => session.setAutoApplyFreshRecordingAutoZooms(isOn) }}
      />
    </aside>
  )
}

/** Nothing is said about a load that takes no longer than a glance. */
function LoadingView() {
  const { t } = useI18n()
  return (
    <Centred>
      <div role="status" className="flex animate-fade-in flex-col items-center gap-4 text-muted-foreground [animation-delay:0.25s] [animation-fill-mode:backwards]">
        <span className="size-7 animate-spin rounded-full border-2 border-border-strong border-t-accent-text [animation-duration:0.9s]" />
        {t('editor.loadingVideo', 'Loading video...')}
      </div>
    </Centred>
  )
}

function ErrorView({ text }: { text: string }) {
  const { t } = useI18n()
  return (
    <Centred>
      <div className="flex max-w-md flex-col items-center text-center">
        <FilmSlateIcon size={40} weight="light" className="text-faint-foreground" />
        <p role="alert" className="mt-4 mb-6 text-[15px] leading-relaxed text-pretty wrap-anywhere select-text">{text}</p>
        <div className="flex gap-2">
          <Button variant="outline" size="lg" onClick={() => void window.appApi?.openHome().catch(() => {})}>
            {t('editor.backToHome', 'Back to Home')}
          </Button>
          <ProjectsPopover align="center">
            <Button size="lg">Open Projects</Button>
          </ProjectsPopover>
        </div>
      </div>
    </Centred>
  )
}

const Centred = ({ children }: { children: ReactNode }) => (
  <main data-window-drag className="grid h-full place-items-center p-8">
    {children}
  </main>
)
