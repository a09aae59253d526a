/*
 * Checks that addSound fixes its position before the file picker opens, by moving the playhead
 * while the picker is pending.
 */
import { expect, test } from 'vitest'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { sourceMs } from '../../model/time'
import { Editor } from '../editor'
import { addSound } from './add-sound'

test('a sound begins where the playhead stood when it was asked for, however far the film has played on', async () => {
  const editor = new Editor({ automated: true, projectPath: null, videoPath: null, webcamPath: null })
  const { session, transport } = editor
  const playheadAt = (seconds: number) => transport.store.setState({ sourceMs: sourceMs(seconds * 1000) })
  const path = new URL('/.cache/media/numbered-6s.mp4', location.href).href
  // This picker moves the playhead to 10 seconds before it answers. A position read after the
  // answer would give 10000 instead of the expected 2000.
  const openAudioFilePicker = async () => {
    playheadAt(10)
    return { success: true, path }
  }
  Object.assign(window, { appApi: { openAudioFilePicker } })
  session.open({ work: { sourcePath: '/r/film.mp4', projectPath: null, projectId: null, isStored: false }, videoUrl: '', state: normalizeEditorState({}) })
  // Without a length above 0 addSound would return early and place nothing.
  session.setDuration(10)
  playheadAt(2)
  await addSound(editor)
  expect(session.state.document.audioRegions).toMatchObject([{ startMs: 2000 }])
})
