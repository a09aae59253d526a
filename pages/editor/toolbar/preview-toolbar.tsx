/*
 * Draws the bar under the preview, with editing tools, playback controls and the volume, and a
 * hint about cutting below it. The buttons hold no editing logic: they call editCommands with the
 * editor or move the transport. Session state decides which buttons are enabled and what their
 * tips say. The time display follows the transport directly, apart from the session.
 */
import {
  ArrowCounterClockwiseIcon, GaugeIcon, MagicWandIcon, MagnifyingGlassPlusIcon, PauseIcon, PlayIcon, ScissorsIcon, SelectionSlashIcon, SkipBackIcon,
  SkipForwardIcon, TrashIcon,
} from '@phosphor-icons/react'
import { Toolbar } from 'radix-ui'
import { useCallback, useSyncExternalStore } from 'react'
import { trimmedTailMs } from '../../model/clip-list'
import { CutPartHint } from '../../shell/cut-hint'
import { useI18n } from '../../shell/i18n'
import { formatShortcut, type ShortcutAction } from '../../shell/shortcuts'
import { useShortcuts } from '../../shell/shortcuts-provider'
import { useEditor, useSession, useTransport } from '../editor'
import { cardLengthsOf } from '../session/card-lengths'
import { playedTimelineOf } from '../session/editor-session'
import { timeLabel } from '../transport/time-label'
import { isFilmPlaying } from '../transport/transport'
import { AddLayerMenu } from './add-layer-menu'
import { editCommands } from './edit-commands'
import { ToolButton } from './tool-button'
import { VolumeControl } from './volume-control'

/** Under the preview: what can be done at the playhead, the way to play and move it, and the sound's level. */
export function PreviewToolbar() {
  // The two outer columns share the free width equally, which keeps the playback controls in the
  // middle. In a narrow container the grid falls to two columns and the editing tools take a row
  // of their own.
  return (
    <>
      <Toolbar.Root
        aria-label="Playback and editing"
        data-testid="editor-preview-toolbar"
        data-editor-region
        className="mt-1 grid h-13 shrink-0 grid-cols-[1fr_auto_1fr] items-center gap-2 @max-[560px]/main:gap-1 @max-[440px]/main:h-auto @max-[440px]/main:grid-cols-[auto_auto] @max-[440px]/main:justify-center"
      >
        <EditTools />
        <PlaybackTools />
        <VolumeControl />
      </Toolbar.Root>
      <CutTip />
    </>
  )
}

/** For those who have never cut anything out. What is trimmed from the end alone teaches nobody. */
function CutTip() {
  // A trim that ends within 1 ms of the recording's end counts as trimming the tail. In a film of
  // 60 seconds, a region ending at 20000 ms is a cut, while one ending at 59999.5 ms is not.
  const hasCut = useSession(({ document, durationSec }) => document.trimRegions.some(({ endMs }) => endMs < durationSec * 1000 - 1))
  // The wrapper hides itself when the hint draws nothing, so its padding leaves no gap.
  return (
    <div className="flex shrink-0 justify-center pb-2 empty:hidden @max-[560px]/main:hidden">
      <CutPartHint hasCut={hasCut} />
    </div>
  )
}

function EditTools() {
  const editor = useEditor()
  const { t } = useI18n()
  // These feed withKey below, which swaps a single character in brackets at the end of a text,
  // such as "(Z)", for the user's present shortcut. A text without that ending stays as it is. The
  // replacement is a function so that a dollar sign in a shortcut is taken literally.
  const { shortcuts, isMac } = useShortcuts()
  // Before the length is known there is nothing to measure against, so 0 is used and the restore
  // button stays disabled.
  const trimmedMs = useSession(({ document, durationSec }) => (durationSec > 0 ? trimmedTailMs(document.clipRegions, durationSec * 1000) : 0))
  // The delete button is enabled for clips only, although the command behind it checks just that
  // something is selected.
  const hasClip = useSession(({ document }) => document.selection?.kind === 'clip')
  /** The texts end with the key that an action has at first; the user may have chosen another. */
  const withKey = (text: string, action: ShortcutAction) => text.replace(/\(\w\)$/, () => `(${formatShortcut(shortcuts[action], isMac)})`)
  // A remainder below 1 ms counts as nothing trimmed. At 2500 ms the button is enabled and its tip
  // offers 2.5s.
  const canRestore = trimmedMs >= 1
  // The delete button calls deleteRegion and not deleteSelected, so a click on it acts on the clip
  // even while a keyframe is selected.
  return (
    <div className="flex items-center gap-0.5 @max-[560px]/main:gap-0 @max-[440px]/main:col-span-2">
      <AddLayerMenu />
      <ToolButton
        name={withKey(t('timeline.zoom.addZoom'), 'addZoom')}
        icon={<MagnifyingGlassPlusIcon size={17} />}
        onClick={() => editCommands.addZoom(editor)}
      />
      <ToolButton
        name="Auto-zoom"
        tip={t('timeline.zoom.suggestZooms')}
        icon={<MagicWandIcon size={17} />}
        label="Auto-zoom"
        onClick={() => editCommands.suggestZooms(editor)}
      />
      <Toolbar.Separator className="mx-1.5 h-5 w-px bg-border @max-[480px]/main:hidden" />
      <ToolButton
        name={withKey(t('editor.toolbar.splitClip'), 'splitClip')}
        icon={<ScissorsIcon size={17} />}
        onClick={() => editCommands.splitClip(editor)}
      />
      <ToolButton
        name="Trim to End"
        tip={`Trim to End — delete everything after the playhead (${formatShortcut(shortcuts.trimToEnd, isMac)})`}
        icon={<SelectionSlashIcon size={17} />}
        onClick={() => editCommands.trimToEnd(editor)}
      />
      <ToolButton
        name="Restore trimmed footage"
        tip={`Restore trimmed footage ${canRestore ? `— re-add the ${(trimmedMs / 1000).toFixed(1)}s cut from the end` : '(none trimmed)'}`}
        icon={<ArrowCounterClockwiseIcon size={17} />}
        disabled={!canRestore}
        onClick={() => editCommands.restoreTail(editor)}
      />
      <ToolButton
        name={t('editor.toolbar.addSpeedPoint')}
        icon={<GaugeIcon size={17} />}
        onClick={() => editCommands.addSpeedPoint(editor)}
      />
      <ToolButton
        name={t('editor.toolbar.deleteClipName')}
        tip={t('editor.toolbar.deleteClip')}
        icon={<TrashIcon size={17} />}
        disabled={!hasClip}
        onClick={() => editCommands.deleteRegion(editor)}
      />
    </div>
  )
}

function PlaybackTools() {
  const { transport } = useEditor()
  const { t } = useI18n()
  // Decides the name and the icon of the middle button, while the click itself just calls toggle
  // and leaves the choice to the transport.
  const isPlaying = useTransport(isFilmPlaying)
  // All three buttons wait for this, so neither playing nor skipping can be started from here
  // before the preview is ready.
  const isReady = useSession((state) => state.isPreviewReady)
  return (
    <div className="flex items-center gap-1 @max-[560px]/main:gap-0.5">
      <ToolButton name={t('editor.playback.skipBack')} icon={<SkipBackIcon size={17} weight="fill" />} disabled={!isReady} onClick={() => transport.skip(-1)} />
      <ToolButton
        name={isPlaying ? t('editor.playback.pause') : t('editor.playback.play')}
        data-testid="editor-play"
        icon={isPlaying ? <PauseIcon size={18} weight="fill" /> : <PlayIcon size={18} weight="fill" className="ml-0.5" />}
        disabled={!isReady}
        className="size-9 @max-[560px]/main:w-9 rounded-full bg-foreground text-background hover:bg-foreground/85 hover:text-background active:scale-95"
        onClick={() => transport.toggle()}
      />
      <ToolButton name={t('editor.playback.skipForward')} icon={<SkipForwardIcon size={17} weight="fill" />} disabled={!isReady} onClick={() => transport.skip(1)} />
      <TimeDisplay />
    </div>
  )
}

function TimeDisplay() {
  // The subscribing function below is memoised on the transport, because useSyncExternalStore
  // subscribes anew whenever it is given a different function.
  const { transport } = useEditor()
  const total = useSession((state) => {
    // The total covers the cards as well as the edited film: an intro of 2000 ms, a film of 60000
    // and an outro of 3000 are labelled as 65000 ms. The selector returns the finished text, which
    // compares by value, so an edit that leaves the label alike changes nothing here.
    const { introMs, outroMs } = cardLengthsOf(state)
    return timeLabel(introMs + playedTimelineOf(state).endMs + outroMs)
  })
  // Only whole seconds are shown, so most presented frames leave it alone. An edit before the playhead moves it, too.
  const now = useSyncExternalStore(useCallback((listener) => transport.onMove(listener), [transport]), () => timeLabel(transport.filmMs))
  return (
    <span data-testid="editor-playback-time" className="ml-2 min-w-24 text-[13px] tabular @max-[480px]/main:min-w-0">
      <span className="font-medium">{now}</span>
      <span className="text-faint-foreground @max-[480px]/main:hidden"> / {total}</span>
    </span>
  )
}
