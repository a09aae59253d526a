/*
 * Runs the caption maker against a real editor session, with the host's speech recognition and the
 * browser's storage replaced by stubs. The first test follows captions through a change of
 * recording, a reopening, a failure and a clearing, and each step builds on the state the one
 * before it left. The second covers the start of a window while a model is already being loaded.
 */
import { toast } from 'sonner'
import { expect, test, vi } from 'vitest'
import { addNarrationRegion } from '../../model/audio-edits'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { EditorSession } from '../session/editor-session'
import { CaptionMaker } from './caption-maker'

/**
 * Stands in for the host's subscriptions: it never reports anything and returns a function that
 * stops nothing.
 */
const following = () => () => {}

test('captions go to the recording that says them, also when another one is open by then, and come back once cleared', async () => {
  const heard = vi.fn<() => Promise<unknown>>()
  const appApi = {
    getAppSetting: () => null, setAppSetting: () => true, setCurrentVideoPath: async () => ({ success: true }), generateAutoCaptions: heard, resumeAutoCaptions: async () => null,
    onWhisperSmallModelDownloadProgress: following, onAutoCaptionsProgress: following, getWhisperSmallModelStatus: async () => ({ success: false }),
  }
  // One map serves the whole test, so what is stored while one recording is open can be found
  // after another has been opened.
  const kept = new Map<string, string>()
  vi.stubGlobal('window', { appApi, addEventListener() {} })
  vi.stubGlobal('localStorage', { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, value: string) => kept.set(key, value), removeItem: (key: string) => kept.delete(key) })
  const session = new EditorSession()
  const captions = new CaptionMaker(session)
  captions.start()
  // Without a model `generate` would stop at its error message and never ask the host.
  captions.store.setState({ modelPath: '/model.bin' })
  const open = (name: string) =>
    session.open({ work: { sourcePath: `/r/${name}.mp4`, projectPath: null, projectId: null, isStored: true }, videoUrl: name, state: normalizeEditorState({}) })
  const answer = { success: true, cues: [{ id: 'cue-1', startMs: 0, endMs: 900, text: 'Hello' }] }
  const shown = () => session.state.document.autoCaptions.map(({ text }) => text)

  open('a')
  // The other recording opens while the answer is still pending, so the answer arrives for one
  // that is no longer open.
  heard.mockImplementationOnce(async () => {
    open('b')
    return answer
  })
  await captions.generate()
  expect(shown()).toEqual([])
  open('a')
  // No waiting is needed: a kept note is read and applied before `resume` reaches its first await.
  expect(shown()).toEqual(['Hello'])
  // The note was used up by the previous opening, and each opening starts from an empty document,
  // so nothing comes back.
  open('a')
  expect(shown()).toEqual([])
  heard.mockResolvedValueOnce(answer)
  await captions.generate()
  expect(shown()).toEqual(['Hello'])

  // A film may have a voice although its recording has none.
  const told = vi.spyOn(toast, 'error')
  session.commit((document) => addNarrationRegion(document, '/n/1.wav', 0, 5))
  heard.mockResolvedValueOnce({ success: false, error: 'No audio was found', hasNoSpeech: true })
  await captions.generate()
  // The narration in the open document makes the maker replace the host's own error text with this
  // explanation.
  expect(told.mock.calls[0]![1]!.description).toContain('the narration that was added to it is not listened to')
  session.undo()

  captions.clear()
  expect([shown(), session.state.document.autoCaptionSettings.enabled]).toEqual([[], false])
  // One undo must bring back both the captions and the enabled setting, which shows that clearing
  // is a single step.
  session.undo()
  expect([shown(), session.state.document.autoCaptionSettings.enabled]).toEqual([['Hello'], true])
})

test('a model that a closed window had asked for is waited for, and used', async () => {
  const appApi = {
    getAppSetting: () => null, setAppSetting: () => true, onWhisperSmallModelDownloadProgress: following, onAutoCaptionsProgress: following,
    // Loading with no path yet is what makes `start` call `downloadModel`, whose answer then
    // supplies the model.
    getWhisperSmallModelStatus: async () => ({ success: true, exists: false, path: null, isLoading: true }),
    downloadWhisperSmallModel: async () => ({ success: true, path: '/small.bin' }),
  }
  vi.stubGlobal('window', { appApi, addEventListener() {} })
  const captions = new CaptionMaker(new EditorSession())
  captions.start()
  // `start` does not hand out the promise of its status request, so the test has to poll for the
  // result.
  await vi.waitFor(() => expect(captions.store.getState().modelPath).toBe('/small.bin'))
})
