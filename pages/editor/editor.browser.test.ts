/*
 * Checks in a started editor how the timeline follows what is committed to the session: its
 * length, and which mark Delete may take.
 */
import { expect, onTestFinished, test } from 'vitest'
import { deleteClip, splitClip } from '../model/clip-edits'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { sourceMs, timelineMs } from '../model/time'
import { Editor } from './editor'

/**
 * The editor is started first because its timeline learns of the recording and its duration by
 * listening to the session.
 */
function openedEditor(state: object) {
  const editor = new Editor({ automated: true, projectPath: null, videoPath: null, webcamPath: null })
  onTestFinished(editor.start())
  editor.session.open({ work: { sourcePath: '/r/film.mp4', projectPath: null, projectId: null, isStored: true }, videoUrl: '', state: normalizeEditorState(state) })
  editor.session.setDuration(20)
  return editor
}

test('a sound that an earlier version left behind the end is in view', () => {
  const audioRegions = [{ id: 'audio-1', startMs: 15_000, endMs: 18_000 }, { id: 'audio-2', startMs: 5000, endMs: 30_000, trackIndex: 1 }]
  const { timeline, session } = openedEditor({ clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 10_000, speed: 2 }], audioRegions })
  // The clip ends at 10,000 ms. The first sound begins after that and stretches the timeline to
  // 18,000; the second begins at 5000, before the end, and doesn't count although it lasts until
  // 30,000.
  expect([timeline.state.range.endMs, timeline.endMs]).toEqual([18_000, 18_000])
  session.commit((document) => ({ ...document, audioRegions: document.audioRegions.slice(1) }))
  expect(timeline.endMs).toBe(10_000)
})

test('a selected mark whose picture is cut out is not what Delete takes', () => {
  const { timeline, session } = openedEditor({})
  timeline.addKeyframe(sourceMs(5000))
  timeline.selectKeyframe(timeline.state.keyframes[0]!.id)
  // The mark at 5000 ms lies in the first half, so the split alone leaves it selected.
  session.commit((document) => splitClip(document, timelineMs(10_000)))
  expect(timeline.state.selectedKeyframeId).not.toBeNull()
  session.commit((document) => deleteClip(document, document.clipRegions[0]!.id))
  expect(timeline.deleteSelectedKeyframe()).toBe(false)
})
