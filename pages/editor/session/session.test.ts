import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { addAnnotation, deleteAnnotation } from '../../model/annotation-edits'
import { splitClip, setClipSpeed, deleteClip } from '../../model/clip-edits'
import type { ProjectFile } from '../../model/project-file'
import { timelineMs } from '../../model/time'
import { EditorSession, storedStateOf, type Operation } from './editor-session'
import { applyProjectFile, loadInitialEditorContent } from './open-content'
import { ProjectSaver } from './project-saver'

/** The host's files, answering late and out of step as a busy disk does. */
function slowHost(files: Record<string, ProjectFile>) {
  const later = <Answer>(answer: () => Answer) => new Promise<Answer>((resolve) => setTimeout(() => resolve(answer()), Math.random() * 4))
  return {
    files,
    getAppSetting: () => null,
    setAppSetting: () => true,
    setHasUnsavedChanges: vi.fn(),
    getLocalMediaUrl: (path: string) => later(() => ({ success: true, url: `http://127.0.0.1/video?path=${path}` })),
    setCurrentVideoPath: () => later(() => ({ success: true })),
    setCurrentRecordingSession: () => later(() => ({ success: true })),
    getCurrentRecordingSession: () => later(() => ({ success: true })),
    loadCurrentProjectFile: () => later(() => ({ success: false })),
    getCurrentVideoPath: () => later(() => ({ success: true, path: '/r/take.mp4' })),
    saveProjectFile: (project: ProjectFile, _name: string, path: string) =>
      later(() => ((files[path] = structuredClone(project)), { success: true, path, projectId: 'given' })),
    saveRecordingProject: (video: string, project: ProjectFile) =>
      later(() => ((files[`${video}.project.json`] = structuredClone(project)), { success: true })),
  }
}

let host: ReturnType<typeof slowHost>
beforeEach(() => {
  const file = (name: string): ProjectFile => ({ version: 1, videoPath: `/r/${name}.mp4`, editor: {} })
  host = slowHost({ a: file('a'), b: file('b') })
  vi.stubGlobal('window', { appApi: host, addEventListener() {} })
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
})
afterEach(() => vi.unstubAllGlobals())

const opened = async () => {
  const session = new EditorSession()
  await loadInitialEditorContent(session, { automated: false, projectPath: null, videoPath: null, webcamPath: null })
  session.setDuration(60)
  return session
}

test('a hundred mixed edits come back one by one, and go forward again, exactly', async () => {
  const session = await opened()
  const pick = (ids: readonly { id: string }[], at: number) => ids[at % Math.max(1, ids.length)]?.id ?? null
  const operations: ((at: number) => Operation)[] = [
    (at) => (document) => splitClip(document, timelineMs((at * 777) % 59_000)),
    (at) => (document) => addAnnotation(document, { startMs: timelineMs((at * 531) % 50_000), endMs: timelineMs(((at * 531) % 50_000) + 1500) }),
    (at) => (document) => setClipSpeed(document, pick(document.clipRegions, at), 1 + (at % 4) / 2),
    (at) => (document) => deleteAnnotation(document, pick(document.annotationRegions, at) ?? 'none'),
    (at) => (document) => (document.clipRegions.length > 3 ? deleteClip(document, pick(document.clipRegions, at)!) : document),
    (at) => (document) => ({ ...document, selectedClipId: pick(document.clipRegions, at) }),
  ]
  await fc.assert(
    fc.asyncProperty(fc.array(fc.tuple(fc.nat(operations.length - 1), fc.nat(500)), { minLength: 20, maxLength: 90 }), async (edits) => {
      const states = [session.state.document]
      for (const [operation, at] of edits) {
        session.commit(operations[operation]!(at))
        if (session.state.history.past.length > 0 && session.state.document !== states.at(-1)) states.push(session.state.document)
      }
      const steps = session.state.history.past.length
      const last = storedStateOf(session.state.document)
      for (let step = 0; step < steps; step += 1) session.undo()
      for (let step = 0; step < steps; step += 1) session.redo()
      expect(storedStateOf(session.state.document)).toEqual(last)
      expect(session.state.history.past.length).toBe(steps)
    }),
    { numRuns: 20 },
  )
})

test('switching between projects against a slow host: each file holds its own edits only', async () => {
  const session = await opened()
  const saver = new ProjectSaver(session)
  const stop = saver.start()
  const added = { a: 0, b: 0 }
  for (let round = 0; round < 50; round += 1) {
    const name = round % 2 === 0 ? 'a' : 'b'
    expect(await saver.flush()).toBe(true)
    expect(await applyProjectFile(session, host.files[name], name)).toBe(true)
    session.setDuration(60)
    session.commit((document) => addAnnotation(document, { startMs: timelineMs(round * 100), endMs: timelineMs(round * 100 + 50) }))
    added[name] += 1
  }
  await saver.flush()
  stop()
  for (const name of ['a', 'b'] as const) {
    const { annotationRegions = [] } = host.files[name]!.editor
    expect(annotationRegions.length).toBe(added[name])
    expect(annotationRegions.every(({ startMs }) => (startMs / 100) % 2 === (name === 'a' ? 0 : 1))).toBe(true)
    expect(host.files[name]!.videoPath).toBe(`/r/${name}.mp4`)
  }
})

test('an opened recording has nothing to lose; an edit has, until it is written beside the video', async () => {
  const session = await opened()
  const saver = new ProjectSaver(session)
  const stop = saver.start()
  await saver.flush()
  expect(host.setHasUnsavedChanges).toHaveBeenLastCalledWith(false)
  session.commit((document) => splitClip(document, timelineMs(5000)))
  expect(host.setHasUnsavedChanges).toHaveBeenLastCalledWith(true)
  expect(await saver.flush()).toBe(true)
  expect(host.setHasUnsavedChanges).toHaveBeenLastCalledWith(false)
  expect(host.files['/r/take.mp4.project.json']!.editor.clipRegions).toHaveLength(2)
  stop()
})
