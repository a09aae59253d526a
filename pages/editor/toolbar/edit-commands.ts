// What the toolbar and its keys do to the recording at the playhead.

import { toast } from 'sonner'
import { addAnnotation } from '../../model/annotation-edits'
import { addSpeedPoint, restoreTrimmedTail, setClipSound, splitClip, trimToEnd } from '../../model/clip-edits'
import type { ClipRegion } from '../../model/clip'
import { shownMomentAt, timelineEndMs } from '../../model/clip-map'
import { deepEqual } from '../../model/deep-equal'
import type { Operation } from '../../model/editor-document'
import { roomForAnnotation, roomForZoom } from '../../model/placement'
import { newTrackIndex } from '../../model/region'
import { selectedId } from '../../model/selection'
import { deleteSelected } from '../../model/selection-edits'
import { clockLabel } from '../../model/wording'
import { addZoom } from '../../model/zoom-edits'
import { pageObjects } from '../../shell/page-objects'
import type { ShortcutAction } from '../../shell/shortcuts'
import { choiceIsTheSystems } from '../../shell/system-picker'
import type { Editor } from '../editor'
import type { SuggestionOutcome } from '../session/cursor-tracking'
import { addSound } from './add-sound'

/** A key that is pressed again and again needs one answer, which must not hide what an earlier one has taken away. */
function sayNothingToDo(title: string, description: string, say: typeof toast.info = toast.info): void {
  // The shared id makes a repeated call update one toast instead of stacking several. While the
  // trim notice is up nothing is said at all, so its Undo button stays within reach.
  if (toast.getToasts().every(({ id }) => id !== trimNotice)) say(title, { id: 'nothing-to-do', description })
}

function addZoomAtPlayhead({ session, transport }: Editor): void {
  // The session counts the length in seconds and placement works in milliseconds, so 12.5 becomes
  // 12500.
  const span = roomForZoom(session.state.document, transport.timelineMs, session.state.durationSec * 1000)
  if (span) return session.select((document) => addZoom(document, span))
  sayNothingToDo('Cannot place zoom here', 'Zoom already exists here or there is not enough room before the next zoom or clip end.', toast.error)
}

/**
 * Leaving out 'ok' makes the type demand a text for each outcome that adds nothing, so a new
 * outcome can't be forgotten here.
 */
const suggestionNotices: Readonly<Record<Exclude<SuggestionOutcome, 'ok'>, [title: string, description?: string]>> = {
  looped: ['Suggested zooms are unavailable while cursor looping is enabled.'],
  'no-telemetry': ['No usable cursor telemetry', 'The recording does not include enough cursor movement data.'],
  'no-interactions': ['No clear interaction moments found', 'Try a recording with pauses or clicks around important actions.'],
  'no-slots': ['No auto-zoom slots available', 'Detected dwell points overlap existing zoom regions.'],
}

async function suggestZooms({ session, tracking }: Editor): Promise<void> {
  // Counted before the wait, because the outcome tells only that zooms were added, not how many.
  // With 2 before and 5 after, the message speaks of 3 suggestions.
  const before = session.state.document.zoomRegions.length
  const outcome = await tracking.suggestZooms()
  // Fewer than two samples can't show any movement, so the advice is to record first. With two or
  // more, the same outcome falls through to the table's text about too little movement.
  if (outcome === 'no-telemetry' && session.state.cursorTelemetry.length < 2) {
    toast.info('No cursor telemetry available', { description: 'Record a screencast first to generate cursor-based suggestions.' })
    return
  }
  if (outcome === 'ok') {
    const added = session.state.document.zoomRegions.length - before
    toast.success(`Added ${added} interaction-based zoom suggestion${added === 1 ? '' : 's'}`)
    return
  }
  // The return for 'ok' above is what narrows the outcome to the keys of this table.
  const [title, advice] = suggestionNotices[outcome]
  // Where the system picks what is recorded, it keeps the clicks to itself too.
  const host = pageObjects.appApi
  // The host is asked only after 'no-interactions' and only where there is one. In the other cases
  // the table's own advice is shown.
  const hasNoClicks = outcome === 'no-interactions' && host && await choiceIsTheSystems(host)
  toast.info(title, { description: hasNoClicks ? 'Wayland desktops tell no program where you click. Add zooms by hand where you want them.' : advice })
}

/**
 * With a track given, the text goes onto that row; without one, a new row index is worked out from
 * the document being edited.
 */
function addAnnotationAtPlayhead({ session, transport }: Editor, track?: number): void {
  const span = roomForAnnotation(transport.pictureMs, transport.endMs)
  if (!span) return
  // The selection has to come before the write call: the id of the new text is read back from the
  // document as the selected annotation, and the non-null assertion relies on addAnnotation having
  // selected it.
  session.select((document) => addAnnotation(document, span, track ?? newTrackIndex(document.annotationRegions)))
  session.write(selectedId(session.state.document, 'annotation')!)
}

/** Where an operation can do nothing, the user hears why. */
function commitOrSay({ session }: Editor, operation: Operation, title: string, description: string): void {
  // Both are read before the commit. An operation that has nothing to do must return the very
  // document it was given, since the comparison is by identity: an equal copy would pass for a
  // change and no notice would appear. While the session is switching, an unchanged document is
  // not reported.
  const { document, isSwitching } = session.state
  session.commit(operation)
  if (session.state.document === document && !isSwitching) sayNothingToDo(title, description)
}

const trimNotice = 'trimmed'

/** One key cuts off minutes: whoever pressed it in passing hears of it, and has them back at a click. */
function trimAtPlayhead(editor: Editor): void {
  const { session, transport } = editor
  // Kept for three uses: to tell whether anything was cut, to measure how much, and to recognise
  // the state that Undo should return to.
  const { clipRegions: before } = session.state.document
  const lengthOf = (clips: readonly ClipRegion[]) => timelineEndMs(clips, 0) / 1000
  commitOrSay(editor, (document) => trimToEnd(document, transport.cutMs), 'Nothing to trim here', 'Move the playhead to where the video should end.')
  const after = session.state.document.clipRegions
  // When the clips are the same array, nothing was cut, and commitOrSay has already dealt with
  // telling the user.
  if (after === before) return
  // Rounded up to whole seconds, so that a cut of 0.3 seconds is announced as 1 and not as 0.
  toast.info(`The last ${clockLabel(Math.ceil(lengthOf(before) - lengthOf(after)))} of the film is cut off`, {
    id: trimNotice, action: { label: 'Undo', onClick: () => takeBack(editor, before) },
  })
  // Once the end is back, the notice is wrong, and its button would take back something else.
  const stop = editor.session.store.subscribe(({ document }) => {
    // Once the notice is gone, the next change of the store ends the subscription. That also
    // covers a notice dismissed by the branch below.
    if (toast.getToasts().every(({ id }) => id !== trimNotice)) stop()
    else if (deepEqual(document.clipRegions, before)) toast.dismiss(trimNotice)
  })
}

/** Takes back the step that has changed these clips, and what was done after it. */
function takeBack({ session }: Editor, clips: readonly ClipRegion[]): void {
  const { history: { past }, document } = session.state
  // When the clips already match, -1 makes the button do nothing. Otherwise the latest matching
  // step is taken, so no more is undone than needed.
  const place = deepEqual(document.clipRegions, clips) ? -1 : past.findLastIndex(({ clipRegions }) => deepEqual(clipRegions, clips))
  // With 5 past steps and a match at index 3, two undos run: the first returns to index 4, the
  // second to index 3.
  if (place >= 0) for (let steps = past.length - place; steps > 0; steps -= 1) session.undo()
}

function deleteRegion(editor: Editor): void {
  // With nothing selected the key is ignored without a notice, so the text about the last footage
  // appears only when a selected item could not be deleted.
  if (editor.session.state.document.selection === null) return
  commitOrSay(editor, deleteSelected, 'The last footage stays', 'A video needs something to show. To cut out a part, split the clip first.')
}

function deleteChosen(editor: Editor): void {
  // A selected keyframe goes first, and the region is deleted only if there was no keyframe to
  // delete. One key press therefore never removes both.
  if (!editor.timeline.deleteSelectedKeyframe()) deleteRegion(editor)
}

function toggleClipMute(editor: Editor): void {
  commitOrSay(editor, (document) => {
    const clip = document.clipRegions.find(({ id }) => id === selectedId(document, 'clip'))
    // Returning the document untouched is how commitOrSay learns that no clip was selected.
    return clip ? setClipSound(document, clip.id, { muted: !clip.muted }) : document
  }, 'No clip is selected', 'Click the clip on the timeline that is to be muted.')
}

export const editCommands = {
  addZoom: addZoomAtPlayhead,
  // The key puts texts on row 0, while the layer menu's command below passes no track and so gets
  // a new row.
  addAnnotation: (editor: Editor) => addAnnotationAtPlayhead(editor, 0),
  addAnnotationLayer: (editor: Editor) => addAnnotationAtPlayhead(editor),
  // Only the editor is passed on, so addSound takes its default position, the playhead at the
  // moment of the call.
  addSoundLayer: (editor: Editor) => void addSound(editor),
  addKeyframe: ({ timeline, transport, session }: Editor) => timeline.addKeyframe(shownMomentAt(transport.pictureMs, session.state.document.clipRegions)),
  suggestZooms: (editor: Editor) => void suggestZooms(editor),
  splitClip: (editor: Editor) => commitOrSay(
    editor, (document) => splitClip(document, editor.transport.cutMs), 'Nothing to split here', 'Move the playhead to the middle of a clip.',
  ),
  trimToEnd: trimAtPlayhead,
  addSpeedPoint: (editor: Editor) => commitOrSay(
    editor, (document) => addSpeedPoint(document, editor.transport.cutMs), 'No speed point can be added here', 'Move the playhead to the middle of a clip that has none.',
  ),
  // Commits without a notice, unlike its neighbours. The recording's full length, in milliseconds,
  // is the limit up to which the tail can come back.
  restoreTail: ({ session }: Editor) => session.commit((document) => restoreTrimmedTail(document, session.state.durationSec * 1000)),
  deleteRegion,
  deleteSelected: deleteChosen,
  muteClip: toggleClipMute,
}

/** The commands that have keys of their own, which the user may change. Deleting works in more places. */
export const commandKeys = ['addKeyframe', 'addZoom', 'splitClip', 'trimToEnd', 'addAnnotation', 'muteClip'] as const satisfies readonly (ShortcutAction & keyof typeof editCommands)[]
