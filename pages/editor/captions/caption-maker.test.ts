import { expect, test, vi } from 'vitest'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { EditorSession } from '../session/editor-session'
import { CaptionMaker } from './caption-maker'

test('captions go to the recording that says them, if it is still open when they are ready, and come back once cleared', async () => {
  const heard = vi.fn<() => Promise<unknown>>()
  const appApi = { getAppSetting: () => null, setAppSetting: () => true, setCurrentVideoPath: async () => ({ success: true }), generateAutoCaptions: heard }
  vi.stubGlobal('window', { appApi, addEventListener() {} })
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
  const session = new EditorSession()
  const captions = new CaptionMaker(session)
  captions.store.setState({ modelPath: '/model.bin' })
  const open = (name: string) =>
    session.open({ work: { sourcePath: `/r/${name}.mp4`, projectPath: null, projectId: null, isStored: true }, videoUrl: name, state: normalizeEditorState({}) })
  const answer = { success: true, cues: [{ id: 'cue-1', startMs: 0, endMs: 900, text: 'Hello' }] }
  const shown = () => session.state.document.autoCaptions.map(({ text }) => text)

  open('a')
  heard.mockImplementationOnce(async () => {
    open('b')
    return answer
  })
  await captions.generate()
  expect(shown()).toEqual([])
  heard.mockResolvedValueOnce(answer)
  await captions.generate()
  expect(shown()).toEqual(['Hello'])

  captions.clear()
  expect([shown(), session.state.document.autoCaptionSettings.enabled]).toEqual([[], false])
  session.undo()
  expect([shown(), session.state.document.autoCaptionSettings.enabled]).toEqual([['Hello'], true])
})

test('a model that a closed window had asked for is waited for, and used', async () => {
  const following = () => () => {}
  const appApi = {
    getAppSetting: () => null, setAppSetting: () => true, onWhisperSmallModelDownloadProgress: following, onAutoCaptionsProgress: following,
    getWhisperSmallModelStatus: async () => ({ success: true, exists: false, path: null, isLoading: true }),
    downloadWhisperSmallModel: async () => ({ success: true, path: '/small.bin' }),
  }
  vi.stubGlobal('window', { appApi, addEventListener() {} })
  const captions = new CaptionMaker(new EditorSession())
  captions.start()
  await vi.waitFor(() => expect(captions.store.getState().modelPath).toBe('/small.bin'))
})
