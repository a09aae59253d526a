/*
 * Lays out the editor's top bar in three columns: commands on the left, the project's name in the
 * middle, account, presets and export on the right. Undo and redo act on the session, whose
 * history also decides whether they can be pressed. Opening home or the recorder goes through the
 * host, and a failure there is swallowed without a message, while the next part is left to
 * recordNextPart, which shows a toast if it cannot start.
 */
import { ArrowUUpLeftIcon, ArrowUUpRightIcon, FilmSlateIcon, HouseIcon, QueueIcon, RecordIcon } from '@phosphor-icons/react'
import { Toolbar } from 'radix-ui'
import { AccountMenu } from '../../account/account-menu'
import { useI18n } from '../../shell/i18n'
import { pageObjects } from '../../shell/page-objects'
import { classes } from '../../shell/ui/classes'
import { useEditor, useSession } from '../editor'
import { ExportButton } from '../export/export-button'
import { PresetsPopover } from '../presets/presets-popover'
import { ProjectsPopover } from '../projects/projects-popover'
import { ToolButton } from '../toolbar/tool-button'
import { recordNextPart } from './next-part'
import { useFullScreen } from './use-full-screen'
import { ReportBugButton } from './report-bug-button'
import { ProjectNameField } from './project-name-field'

/** The window's upper edge: where to go, what to take back, and what is open. */
export function EditorHeader() {
  const { session } = useEditor()
  const { t } = useI18n()
  // Only whether there is a step counts here, not how many: with three past steps and no future
  // ones, undo is enabled and redo is disabled.
  const canUndo = useSession((state) => state.history.past.length > 0)
  const canRedo = useSession((state) => state.history.future.length > 0)
  // On macOS the toolbar keeps 76 pixels free at the left for the window's own buttons. In full
  // screen that space is given up.
  const isFullScreen = useFullScreen()

  // The header drags the window, so each of its three columns opts out to keep its controls
  // clickable. The region mark "walked" makes it a part that KeyboardWalk reaches and keeps Tab
  // within. The equal outer columns hold the name in the centre. A click with a detail of 0 came
  // from the keyboard, and the recorder buttons pass that on to the host.
  return (
    <header
      data-window-drag
      data-editor-region="walked"
      className="grid h-13 shrink-0 grid-cols-[1fr_minmax(0,auto)_1fr] items-center gap-4 border-b bg-surface px-3"
    >
      <Toolbar.Root
        aria-label="Project"
        data-no-window-drag
        className={classes('flex items-center gap-0.5 justify-self-start', !isFullScreen && 'in-data-[platform=macos]:pl-[76px]')}
      >
        <ToolButton
          name={t('editor.backToHome')}
          icon={<HouseIcon size={17} />}
          label={t('editor.home')}
          onClick={() => void pageObjects.appApi?.openHome().catch(() => {})}
        />
        <ToolButton
          name="New recording"
          tip="Start a new recording"
          icon={<RecordIcon size={17} weight="fill" className="text-record" />}
          label="New Recording"
          onClick={({ detail }) => void pageObjects.appApi?.openRecorder(detail === 0).catch(() => {})}
        />
        <ToolButton
          name="Record next part"
          tip="Record the next part of this walkthrough. Its script carries on from this one instead of introducing the product again."
          icon={<QueueIcon size={17} />}
          label="Next part"
          data-testid="wl-editor-next-part"
          onClick={({ detail }) => void recordNextPart(detail === 0)}
        />
        <ProjectsPopover>
          <ToolButton name={t('editor.project.projects')} icon={<FilmSlateIcon size={17} />} />
        </ProjectsPopover>
        <ReportBugButton />
        <Toolbar.Separator className="mx-1.5 h-5 w-px bg-border" />
        <ToolButton name={t('common.actions.undo')} icon={<ArrowUUpLeftIcon size={17} />} disabled={!canUndo} onClick={() => session.undo()} />
        <ToolButton name={t('common.actions.redo')} icon={<ArrowUUpRightIcon size={17} />} disabled={!canRedo} onClick={() => session.redo()} />
      </Toolbar.Root>

      <div data-no-window-drag className="flex min-w-0 justify-center">
        <ProjectNameField />
      </div>

      <div data-no-window-drag className="flex items-center justify-end gap-1.5">
        <AccountMenu size="sm" />
        <PresetsPopover />
        <ExportButton />
      </div>
    </header>
  )
}
