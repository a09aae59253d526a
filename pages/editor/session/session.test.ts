/*
 * Drives an editor session, its saver, its project library and the parts that feed them through
 * whole user stories, from opening through edits to what ends up stored. The host behind
 * `window.appApi` is faked by `slowHost`, which keeps projects in a plain object, so a test edits
 * through the session and then reads `host.files` to see what was written. Opening goes through
 * `loadInitialEditorContent` or `ProjectLibrary`, edits through `commit`, `change`, `select` or
 * `complete`, and saving through `ProjectSaver`. Host and globals are set up afresh for each test,
 * and the session has to be created after them. Whoever starts a saver stops it at the end of the
 * test, since it also writes by timers.
 */
import fc from 'fast-check'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { ProjectOpenResult, ProjectSaveResult } from '../../../bridge/records'
import { eventually } from '../../../testing/eventually'
import { addAnnotation, deleteAnnotation } from '../../model/annotation-edits'
import { removeAvatar } from '../../model/avatar-edits'
import { splitClip, setClipSpeed, deleteClip } from '../../model/clip-edits'
import type { Operation } from '../../model/editor-document'
import { defaultCropRegion } from '../../model/framing'
import type { ProjectFile } from '../../model/project-file'
import { clearSelection, selectRegion, selectZoom } from '../../model/selection-edits'
import { timelineMs } from '../../model/time'
import { addZoom, setZoomFocus, setZoomMode } from '../../model/zoom-edits'
import type { NarrationEditor } from '../../narration/narration-editor'
import { unstoredWork } from '../../shell/unstored-work'
import { narrationEditor } from '../narration/narration-editor'
import { editedScene } from '../scene/edited-scene'
import { Transport } from '../transport/transport'
import { followAvatar, takeReadyAvatar } from './avatar-memory'
import { BackgroundShelf } from './background-shelf'
import { EditorSession } from './editor-session'
import { loadInitialEditorContent, takeRecordingSession } from './open-content'
import { ProjectLibrary } from './saved-projects'
import { ProjectSaver } from './project-saver'
import { linkWebcamFootage } from './webcam-footage'

/**
 * `vi.mock` is moved above the imports, so its factory can only use a variable that is hoisted
 * with it. The answer is true unless a test overrides it for one call.
 */
const canShowPictures = vi.hoisted(() => vi.fn(async () => true))
vi.mock('../../media/film-pictures', () => ({ canShowPictures }))

/** The host's files, answering late and out of step as a busy disk does. */
function slowHost(files: Record<string, ProjectFile>) {
  // The answer is worked out when the timer fires, not when the call is made, so a read sees the
  // files as they are up to 4 ms later. As the delay is random, the second of two calls may well
  // be answered first.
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
    // A failure with neither path nor message means that no project is current. Opening then goes
    // on to the recording `/r/take.mp4` instead of reporting an error.
    loadCurrentProjectFile: (): Promise<ProjectOpenResult> => later(() => ({ success: false })),
    getArrivingParts: () => later(() => ({ success: true, parts: [] })),
    getCurrentVideoPath: () => later(() => ({ success: true, path: '/r/take.mp4' })),
    /** As the host does it: without a file of its own the user would be asked where to. */
    saveProjectFile: (project: ProjectFile, _name: string, path: string | undefined) =>
      later((): ProjectSaveResult => {
        if (!path) return { success: false, canceled: true }
        // A project keeps the id it brings; one without gets an id derived from the path, such as
        // `id of a`. The switching test reads this back to see that the two files did not swap
        // identities.
        const projectId = project.projectId ?? `id of ${path}`
        // The copy cuts the stored file off from the objects of the session. Without it a later
        // change to a shared object would look as if it had been saved.
        files[path] = structuredClone({ ...project, projectId })
        return { success: true, path, projectId }
      }),
    openProjectFileAtPath: (path: string) =>
      later(() => {
        // An unknown path gives `structuredClone(undefined)`, which is undefined, and so the
        // answer "Not found". The copy keeps an opened project from sharing objects with its file.
        const project = structuredClone(files[path])
        return project ? { success: true, path, project } : { success: false, message: 'Not found' }
      }),
    saveProjectFileNamed: () => later(() => ({ success: false, message: 'Failed to save project file', error: 'The disk is full' })),
    listProjectFiles: () => later(() => ({ success: true, entries: [] })),
    // The comma expression stores first and then answers. The key is the video's path plus a
    // suffix, so the default recording lands in `/r/take.mp4.project.json`.
    saveRecordingProject: (video: string, project: ProjectFile) =>
      later((): ProjectSaveResult => ((files[`${video}.project.json`] = structuredClone(project)), { success: true })),
  }
}

/**
 * Replaced before each test, so neither files nor spies carry over. Tests change this very object,
 * by `Object.assign` or `vi.spyOn`, because `window.appApi` refers to it.
 */
let host: ReturnType<typeof slowHost>
beforeEach(() => {
  // The editor part is empty, so a file that was never saved has no `annotationRegions` at all.
  // That is why the tests read the list with a fallback.
  const file = (name: string): ProjectFile => ({ version: 1, videoPath: `/r/${name}.mp4`, editor: {} })
  host = slowHost({ a: file('a'), b: file('b') })
  vi.stubGlobal('window', { appApi: host, addEventListener() {} })
  // This storage forgets whatever is put in. Tests that need settings to outlast an opening call
  // `keepPageSettings`, which stubs it once more.
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
})
// Also takes away what single tests stub for themselves, such as `requestAnimationFrame`.
afterEach(() => vi.unstubAllGlobals())

/**
 * No player runs here to report a length, so it is set by hand. It is given in seconds while
 * regions count in milliseconds: 60 makes one clip from 0 to 60,000. The duration has to come
 * after the content, which it belongs to.
 */
const opened = async (durationSec = 60) => {
  const session = new EditorSession()
  await loadInitialEditorContent(session, { automated: false, projectPath: null, videoPath: null, webcamPath: null })
  session.setDuration(durationSec)
  return session
}

/**
 * The saver is started only once the recording is open and has its length. `stop` is what `start`
 * returned, and the caller has to call it.
 */
async function openedWithSaver() {
  const session = await opened()
  const saver = new ProjectSaver(session)
  const library = new ProjectLibrary(session, saver)
  return { session, saver, library, stop: saver.start() }
}

// Remembers the document after each recorded step and then walks that list backwards with undo and
// forwards with redo, comparing whole documents.
test('of 120 mixed edits the last hundred come back one by one, and go forward again, each document exactly', async () => {
  const session = await opened()
  // The index wraps around the list, so any number picks something. For an empty list `Math.max`
  // avoids a remainder by zero; the lookup then finds nothing and the result is null.
  const pick = (ids: readonly { id: string }[], at: number) => ids[at % Math.max(1, ids.length)]?.id ?? null
  // Spreads starts over the first 50 seconds: 100 gives 53,100, which wraps to 3,100, so a length
  // of 1,500 ends at 4,600. With the lengths used here a span ends well inside the 60 seconds of
  // the video.
  const span = (at: number, lengthMs: number) => ({ startMs: timelineMs((at * 531) % 50_000), endMs: timelineMs(((at * 531) % 50_000) + lengthMs) })
  // Each entry takes a number and returns an operation, and the operation picks its target from
  // the document it is handed. Targets are thus chosen among the regions that exist at the moment
  // of the commit.
  const operations: ((at: number) => Operation)[] = [
    (at) => (document) => splitClip(document, timelineMs((at * 777) % 59_000)),
    (at) => (document) => addAnnotation(document, span(at, 1500)),
    (at) => (document) => addZoom(document, span(at, 900)),
    (at) => (document) => setClipSpeed(document, pick(document.clipRegions, at), 1 + (at % 4) / 2),
    (at) => (document) => deleteAnnotation(document, pick(document.annotationRegions, at) ?? 'none'),
    (at) => (document) => (document.clipRegions.length > 3 ? deleteClip(document, pick(document.clipRegions, at)!) : document),
    (at) => (document) => selectRegion(document, 'clip', pick(document.clipRegions, at)!),
    (at) => (document) => (document.zoomRegions.length > 0 ? selectZoom(document, pick(document.zoomRegions, at)!, { shift: at % 2 === 0 }) : clearSelection(document)),
  ]
  fc.assert(
    fc.property(fc.array(fc.tuple(fc.nat(operations.length - 1), fc.nat(500)), { minLength: 120, maxLength: 120 }), (edits) => {
      // The session is shared by all ten runs, so a run starts from the document the one before
      // left, with its history still there. The list therefore begins with the present document,
      // not with an empty one.
      const documents = [session.state.document]
      for (const [operation, at] of edits) {
        // `past` is compared by identity. An edit that adds no step leaves the same array in
        // place, and its document must not be expected back from undo.
        const { past } = session.state.history
        session.commit(operations[operation]!(at))
        if (session.state.history.past !== past) documents.push(session.state.document)
      }
      // One document more than steps is kept, as the first is the state before any edit. With 115
      // documents there are 114 steps, of which 100 can be taken back; the hundredth undo then has
      // to show `documents.at(-101)`.
      const steps = Math.min(100, documents.length - 1)
      for (let step = 1; step <= steps; step += 1) {
        session.undo()
        expect(session.state.document).toEqual(documents.at(-1 - step)!)
      }
      // After 100 undos the first redo leads to `documents.at(-100)`, and step 0 to `at(-1)`, the
      // newest.
      for (let step = steps - 1; step >= 0; step -= 1) {
        session.redo()
        expect(session.state.document).toEqual(documents.at(-1 - step)!)
      }
    }),
    { numRuns: 10 },
  )
})

test('a drag is one step to take back, however often it changes the document; the next one is another', async () => {
  const session = await opened()
  session.commit((document) => addZoom(document, { startMs: timelineMs(1000), endMs: timelineMs(2000) }))
  const { id, focus } = session.state.document.zoomRegions[0]!
  const dragTo = (cx: number) => {
    // Called once before the moves, this is what makes them one step. The 150 commits are more
    // than the hundred steps that history holds, so if each counted, the state before the drag
    // would be out of reach.
    session.startAction()
    for (let step = 1; step <= 150; step += 1) session.commit((document) => setZoomFocus(document, id, { cx: (cx * step) / 150, cy: 0.5 }))
  }
  // Reads the state anew on each call, since a commit puts another document in its place.
  const shownFocus = () => session.state.document.zoomRegions[0]!.focus
  dragTo(0.3)
  dragTo(0.6)
  session.undo()
  // Two drags were made, so one undo has to land at the end of the first, not at some move within
  // the second. The comparison is approximate because the last move is computed as 0.3 * 150 /
  // 150.
  expect(shownFocus().cx).toBeCloseTo(0.3)
  session.undo()
  expect(shownFocus()).toEqual(focus)
  session.redo()
  expect(shownFocus().cx).toBeCloseTo(0.3)
})

test('a manual zoom looks where it did after a crop, however often a side goes back and forth, and so after undo', async () => {
  const session = await opened()
  session.commit((document) => addZoom(document, { startMs: timelineMs(1000), endMs: timelineMs(2000) }))
  // The callback supplies the place that the zoom has on turning manual. The commit after it moves
  // the focus to 0.8, which leaves two places, 0.3 and 0.8, one undo apart.
  session.commit((document) => setZoomMode(document, 'manual', () => ({ cx: 0.3, cy: 0.5 })))
  const { id } = session.state.document.zoomRegions[0]!
  session.commit((document) => setZoomFocus(document, id, { cx: 0.8, cy: 0.5 }))
  /** In the whole picture. */
  const place = () => {
    // The focus is a share of the cropped picture, so it is scaled by the crop's width and shifted
    // by its left side. With x at 0.2 and a width of 0.8, a focus of 0.75 lies at 0.8 of the
    // whole.
    const { zoomRegions: [zoom], cropRegion: { x, width } } = session.state.document
    return x + zoom!.focus.cx * width
  }
  session.startAction()
  // Over both places, and back.
  for (const x of [0.1, 0.5, 0.9, 0.2]) session.change({ cropRegion: { x, y: 0, width: 1 - x, height: 1 } })
  expect(place()).toBeCloseTo(0.8)
  // `change` makes no step of its own: this undo takes back the move from 0.3 to 0.8, not the
  // crop. The place it returns to was set before the crop and has to hold all the same.
  session.undo()
  expect(place()).toBeCloseTo(0.3)
  session.change({ cropRegion: defaultCropRegion })
  session.redo()
  expect(place()).toBeCloseTo(0.8)
})

test('a video whose length comes late, or grows, has clips only then, and undo never shortens it', async () => {
  // An infinite duration stands for a length that is not known yet. There are no clips then, but
  // an annotation can already be made and is a step.
  const session = await opened(Infinity)
  const clips = () => session.state.document.clipRegions.map(({ startMs, endMs }) => [startMs, endMs])
  expect(clips()).toEqual([])
  session.commit((document) => addAnnotation(document, { startMs: timelineMs(0), endMs: timelineMs(500) }))
  session.setDuration(8)
  session.commit((document) => splitClip(document, timelineMs(5000)))
  session.setDuration(12)
  // Takes back the split, which was made when the video was 8 seconds long. The single clip must
  // nevertheless reach to 12,000, the length known since.
  session.undo()
  expect(clips()).toEqual([[0, 12_000]])
  // The document before the annotation had no clips at all. Undo removes the annotation but has to
  // keep the clip, because the length is not something the user did.
  session.undo()
  expect([clips(), session.state.document.annotationRegions]).toEqual([[[0, 12_000]], []])
})

test('a project that cannot be opened is told, and not shown as if it were its bare recording', async () => {
  Object.assign(host, {
    // Unlike the fake's usual failure this one has a path and a message: there is a project, but
    // it cannot be read. The answers after it offer the bare recording, and `work` must stay null
    // instead of falling back to that.
    loadCurrentProjectFile: async () => ({ success: false, path: '/p/Offer.tavrix', message: 'The project is damaged.' }),
    getCurrentRecordingSession: async () => ({ success: true, session: { videoPath: '/r/take.mp4' } }),
    loadRecordingProject: async () => ({ success: true }),
  })
  const { loadError, work } = (await opened()).state
  expect([loadError, work]).toEqual(['The project is damaged.', null])
})

function keepPageSettings() {
  // Lives as long as the stub, so what is written on one opening can be read on the next within
  // the same test.
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, value: string) => kept.set(key, value), removeItem: (key: string) => kept.delete(key) })
}

describe('the avatar of a recording', () => {
  const clip = (name: string, lookId: string) => ({ sourcePath: `/avatars/${name}.mp4`, takePath: '/n/1.wav', lookId, previewUrl: `/${lookId}.jpg`, shape: 'circle' as const })
  const look = (id: string) => ({ id, previewUrl: `/${id}.jpg` })
  let session: EditorSession
  let library: ProjectLibrary
  let editor: NarrationEditor
  // Does nothing until the setup has got far enough to replace it, so the cleanup can run even
  // after a setup that failed early.
  let end = () => {}
  const shown = () => [session.state.document.avatar.enabled, session.state.document.avatar.sourcePath]
  /** The user presses something. */
  const press = (act: () => void) => (session.startAction(), act())

  // The settings are stubbed before the session exists, and following starts before project `a` is
  // opened, so that opening is already seen by it. The tests then begin with `a` open and 60
  // seconds long.
  beforeEach(async () => {
    keepPageSettings()
    Object.assign(host, { avatarClipCreatedAt: async () => ({ createdMs: 1 }) })
    const { stop, ...opened } = await openedWithSaver()
    ;({ session, library } = opened)
    editor = narrationEditor(session, new Transport(session))
    const stopFollowing = followAvatar(session)
    // Ends the following before the saver.
    end = () => (stopFollowing(), stop())
    await library.open('a')
    session.setDuration(60)
  })
  afterEach(() => end())

  test('goes to it also when another one is open by now, and is there when that opens', async () => {
    // The recording path is that of `b` while `a` is open. The clip must be kept for `b` and must
    // not show up in `a`, neither now nor after coming back.
    takeReadyAvatar(session, { recordingPath: '/r/b.mp4', clip: clip('1', 'office') })
    expect(shown()).toEqual([false, null])
    await library.open('b')
    expect(shown()).toEqual([true, '/avatars/1.mp4'])
    await library.open('a')
    expect(shown()).toEqual([false, null])
  })

  test('is paid for, and no press loses its clip', async () => {
    press(() => session.commit((document) => splitClip(document, timelineMs(5000))))
    takeReadyAvatar(session, { recordingPath: '/r/a.mp4', clip: clip('1', 'office') })
    // The look asked for is the one already shown, so the press has to leave the clip in place.
    press(() => editor.showAvatarLook(look('office')))
    expect(shown()).toEqual([true, '/avatars/1.mp4'])

    // Two ways to lose the clip: choosing a look that has none yet, and removing the avatar. Both
    // have to leave `sourcePath` null and the clip within reach.
    for (const lose of [() => editor.showAvatarLook(look('red')), () => session.commit(removeAvatar)]) {
      session.placeAvatar({ positionPreset: 'top-left' })
      press(lose)
      expect(session.state.document.avatar.sourcePath).toBe(null)
      // Placing the avatar after the loss is no step. One undo therefore takes back the loss
      // itself, and with it this placement: the position is again `top-left`, as it was before the
      // press.
      session.placeAvatar({ positionPreset: 'center' })
      session.undo()
      expect([shown(), session.state.document.avatar.positionPreset]).toEqual([[true, '/avatars/1.mp4'], 'top-left'])
      press(lose)
      // The second way back, without undo: choosing the look again finds the clip that was made
      // for it.
      press(() => editor.showAvatarLook(look('office')))
      expect(shown()).toEqual([true, '/avatars/1.mp4'])
    }

    // Also after the next opening, which has no steps to take back.
    press(() => session.commit(removeAvatar))
    await library.open('b')
    await library.open('a')
    // Opening leaves an empty history and the avatar still removed, so the clip can only be
    // reached through `avatarClips`.
    expect([shown(), session.state.history.past]).toEqual([[false, null], []])
    press(() => editor.showAvatarClip(editor.avatarClips[0]!))
    expect(shown()).toEqual([true, '/avatars/1.mp4'])

    // Nor does a clip of another look, and of several with the same look the newest is shown.
    for (const [name, id] of [['2', 'red'], ['3', 'red']] as const) takeReadyAvatar(session, { recordingPath: '/r/a.mp4', clip: clip(name, id) })
    await library.open('b')
    await library.open('a')
    expect([shown(), editor.avatarClips.map(({ sourcePath }) => sourcePath)]).toEqual([[true, '/avatars/3.mp4'], ['/avatars/1.mp4', '/avatars/2.mp4', '/avatars/3.mp4']])
    for (const [id, name] of [['office', '1'], ['red', '3']] as const) {
      press(() => editor.showAvatarLook(look(id)))
      expect(shown()).toEqual([true, `/avatars/${name}.mp4`])
    }
    // The project files say nothing of the avatar, so what came back on each opening was
    // remembered elsewhere.
    expect(JSON.stringify(host.files)).not.toContain('avatar')
  })

  test('arrives as a step of its own, and its full-screen moments are steps that go with their picture', () => {
    press(() => session.commit((document) => splitClip(document, timelineMs(5000))))
    takeReadyAvatar(session, { recordingPath: '/r/a.mp4', clip: clip('1', 'office') })
    // The moment lasts three seconds, from 20,000 to 23,000. Deleting the first clip, which is
    // 5,000 long after the split, moves it to 15,000 to 18,000 along with the picture it belongs
    // to.
    press(() => editor.addSpotlight(20_000))
    press(() => session.commit((document) => deleteClip(document, document.clipRegions[0]!.id)))
    const moments = () => session.state.document.avatarRegions.map(({ startMs, endMs }) => [startMs, endMs])
    expect(moments()).toEqual([[15_000, 18_000]])
    // Four steps were made: split, arrival of the avatar, moment, deletion. The three undos take
    // them back from the end, so the split and its two clips are left.
    session.undo()
    expect(moments()).toEqual([[20_000, 23_000]])
    session.undo()
    expect([moments(), shown()]).toEqual([[], [true, '/avatars/1.mp4']])
    session.undo()
    expect([shown(), session.state.document.clipRegions.length]).toEqual([[false, null], 2])
  })
})

test('switching 50 times between projects against a slow host: each file holds its own edits only', async () => {
  const { session, saver, library, stop } = await openedWithSaver()
  const added = { a: 0, b: 0 }
  for (let round = 0; round < 50; round += 1) {
    const name = round % 2 === 0 ? 'a' : 'b'
    // Deliberately not awaited, so that the next commit falls into the middle of the switch.
    const switching = library.open(name)
    // Comes too late for the one that goes, and must not land in the one that comes.
    session.commit((document) => addAnnotation(document, { startMs: timelineMs(55_000), endMs: timelineMs(56_000) }))
    expect(await switching).toEqual({ opened: true, path: name })
    session.setDuration(60)
    // The start tells the round: round 7 belongs to `b` and gives 700. Even hundreds can thus only
    // come from `a` and odd ones from `b`, and the largest start is 4,900.
    session.commit((document) => addAnnotation(document, { startMs: timelineMs(round * 100), endMs: timelineMs(round * 100 + 50) }))
    added[name] += 1
  }
  // Stores the edit of the last round, which no further switch would write.
  await saver.flush()
  stop()
  for (const name of ['a', 'b'] as const) {
    const { projectId, videoPath, editor: { annotationRegions = [] } } = host.files[name]!
    expect([projectId, videoPath, annotationRegions.length]).toEqual([`id of ${name}`, `/r/${name}.mp4`, added[name]])
    // Below 5,000 rules out the late annotations at 55,000; the parity rules out those of the
    // other project.
    expect(annotationRegions.every(({ startMs }) => startMs < 5000 && (startMs / 100) % 2 === (name === 'a' ? 0 : 1))).toBe(true)
  }
})

test('a project that cannot be saved stays open, and so does one whose successor is no project', async () => {
  const { session, library, stop } = await openedWithSaver()
  await library.open('a')
  session.setDuration(60)
  const edit = () => session.commit((document) => addAnnotation(document, { startMs: timelineMs(0), endMs: timelineMs(500) }))

  edit()
  // Only one save is refused. Later calls reach the fake host again, which is what lets the switch
  // further down succeed.
  const save = vi.spyOn(host, 'saveProjectFile').mockRejectedValueOnce(new Error('No space left'))
  expect(await library.open('b')).toEqual({ opened: false, message: expect.stringContaining('could not be saved') })
  expect(session.state.projectPath).toBe('a')

  // Has neither a video nor an editor part, so it can be read but is no project. Project `a` has
  // to stay open and editable after it.
  host.files.broken = { version: 1 } as ProjectFile
  expect(await library.open('broken')).toEqual({ opened: false, message: 'Invalid project file format' })
  edit()
  expect(await library.open('b')).toMatchObject({ opened: true })
  // Both edits are there, also the one whose first save was refused.
  expect(host.files.a!.editor.annotationRegions).toHaveLength(2)
  save.mockRestore()
  stop()
})

test('the open project can still be undone after it was chosen once more, unless somebody else has changed it', async () => {
  const { session, library, stop } = await openedWithSaver()
  let revision = 'first'
  Object.assign(host, {
    openProjectFileAtPath: async (path: string) => ({ success: true, path, project: structuredClone(host.files[path]), revision }),
    // Saving moves the revision from `first` to `second` and answers with the new one. The session
    // can thereby tell its own write from a change by somebody else, which is played below by
    // setting `revision` directly.
    saveProjectFile: async (project: ProjectFile, _name: string, path: string) => {
      host.files[path] = structuredClone(project)
      revision = 'second'
      return { success: true, path, revision }
    },
  })
  await library.open('a')
  session.setDuration(60)
  session.commit((document) => splitClip(document, timelineMs(5000)))
  const steps = () => session.state.history.past.length
  // The array is evaluated from left to right, so the steps are counted after the project has been
  // opened again.
  expect([await library.open('a'), steps()]).toEqual([{ opened: true, path: 'a' }, 1])
  revision = 'of somebody else'
  expect([await library.open('a'), steps()]).toEqual([{ opened: true, path: 'a' }, 0])
  stop()
})

test('an opened recording has nothing to lose; an edit has, until it is written beside the video', async () => {
  const { session, saver, stop } = await openedWithSaver()
  expect(host.setHasUnsavedChanges).toHaveBeenLastCalledWith(false)
  session.commit((document) => splitClip(document, timelineMs(5000)))
  expect(host.setHasUnsavedChanges).toHaveBeenLastCalledWith(true)
  expect(await saver.flush()).toBe(true)
  expect(host.setHasUnsavedChanges).toHaveBeenLastCalledWith(false)
  // Without a project path the edits go to the file beside the video. The split at 5,000 makes two
  // clips of one.
  expect(host.files['/r/take.mp4.project.json']!.editor.clipRegions).toHaveLength(2)
  stop()
})

test('edits reach the file also after a refused name, an undo during a slow save, and the end of the view', async () => {
  const { session, saver, library, stop } = await openedWithSaver()
  await library.open('a')
  session.setDuration(60)
  const edit = () => session.commit((document) => addAnnotation(document, { startMs: timelineMs(0), endMs: timelineMs(500) }))
  const stored = () => host.files.a!.editor.annotationRegions?.length ?? 0

  edit()
  // The message and the error of the host are joined into one text. The refused name must not
  // swallow the edit before it, which still has to reach the file of `a` with no further call.
  expect(await saver.rename('Full')).toMatchObject({ saved: false, message: 'Failed to save project file. The disk is full' })
  await eventually(() => expect(stored()).toBe(1))

  edit()
  // The undo comes while two annotations are being written. The second flush may not be content
  // with the save under way: it has to write the one that remains.
  const saving = saver.flush()
  session.undo()
  expect(await saver.flush()).toBe(true)
  await saving
  expect(stored()).toBe(1)

  edit()
  // Stopping does not wait for the disk, but what is still unsaved has to be written, hence the
  // repeated check afterwards.
  stop()
  await eventually(() => expect(stored()).toBe(2))
})

test('what is edited while the window waits for a slow disk to close is stored, too', async () => {
  const { session, saver, library, stop } = await openedWithSaver()
  await library.open('a')
  session.setDuration(60)
  const edit = () => session.commit((document) => addAnnotation(document, { startMs: timelineMs(0), endMs: timelineMs(500) }))
  edit()
  // The second edit is made after this call has begun. Its promise may be fulfilled only when that
  // edit is stored too, so the file holds two annotations by then.
  const closing = saver.flushAll()
  edit()
  expect([await closing, host.files.a!.editor.annotationRegions?.length]).toEqual([true, 2])
  stop()
})

test('nothing is written by itself while the user decides whether to keep it', async () => {
  // The fake clock has to be in place before the opening, as the host answers by `setTimeout`.
  // From here on nothing moves until the clock is advanced.
  vi.useFakeTimers()
  const opening = openedWithSaver()
  await vi.runAllTimersAsync()
  const { session, saver, stop } = await opening
  session.commit((document) => splitClip(document, timelineMs(5000)))
  // While held, ten seconds pass without a write. After the release two seconds are enough, so the
  // edit was put off and not forgotten.
  saver.hold(true)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(host.files['/r/take.mp4.project.json']?.editor.clipRegions ?? []).toHaveLength(0)
  saver.hold(false)
  await vi.advanceTimersByTimeAsync(2000)
  expect(host.files['/r/take.mp4.project.json']!.editor.clipRegions).toHaveLength(2)
  stop()
  vi.useRealTimers()
})

test('a window opened by a script leaves the edits of its recording as they were', async () => {
  // This saver is never started. Its flush reports success and leaves no file, whereas a started
  // one writes the file beside the recording even before the first edit.
  const saver = new ProjectSaver(await opened())
  expect(await saver.flush()).toBe(true)
  expect(host.files['/r/take.mp4.project.json']).toBeUndefined()
})

test('a camera that is stored late is shown, unless the user has hidden it or chosen other footage, and is no edit', async () => {
  const session = await opened()
  const webcamOf = () => session.state.document.webcam
  // The path of the video decides whether the camera belongs to what is open. The offset of 80
  // shows later whether it came from the recording or from the user's own choice, which has 0.
  const link = (webcamPath: string | null, videoPath = '/r/take.mp4') => takeRecordingSession(session, { videoPath, webcamPath, timeOffsetMs: 80 })
  link('/r/face.webm', '/r/another.mp4')
  expect(webcamOf().enabled).toBe(false)
  link('/r/face.webm')
  expect(webcamOf()).toMatchObject({ enabled: true, sourcePath: '/r/face.webm', timeOffsetMs: 80 })
  // Linking the recording's own camera must not ask the user to save something they did not do.
  expect(session.hasUnsavedChanges()).toBe(false)
  session.change({ webcam: { ...webcamOf(), enabled: false } })
  link('/r/face.webm')
  expect(webcamOf().enabled).toBe(false)
  session.change({ webcam: { ...webcamOf(), enabled: true, sourcePath: '/elsewhere/me.mp4', timeOffsetMs: 0 } })
  // Neither the recording's camera nor word that it has none may replace the footage the user
  // chose.
  for (const camera of ['/r/face.webm', null]) link(camera)
  expect(webcamOf()).toMatchObject({ enabled: true, sourcePath: '/elsewhere/me.mp4', timeOffsetMs: 0 })
})

test('a camera that was taken out of a project stays out of it, though others of the same recording show it', async () => {
  const { session, library, stop } = await openedWithSaver()
  // The video is the one of project `a`, so the path alone would let this camera in. What keeps it
  // out is that the opened project has no webcam of its own.
  const recording = { videoPath: '/r/a.mp4', webcamPath: '/r/a-webcam.webm' }
  vi.spyOn(host, 'getCurrentRecordingSession').mockResolvedValue({ success: true, session: recording } as never)
  await library.open('a')
  // The host tells it again whenever the recording becomes the current one, as before captions are made.
  takeRecordingSession(session, recording)
  expect(session.state.document.webcam).toMatchObject({ enabled: false, sourcePath: null })
  stop()
})

test('the settings follow the selection: a press on what is selected already brings them back, and another project begins without', async () => {
  const { session, library, stop } = await openedWithSaver()
  const shown = () => session.state.activeSection
  session.commit((document) => addZoom(document, { startMs: timelineMs(1000), endMs: timelineMs(2000) }))
  const press = () => session.select((document) => selectZoom(document, document.zoomRegions[0]!.id))
  const pressClip = () => session.select((document) => selectRegion(document, 'clip', document.clipRegions[0]!.id))
  expect(shown()).toBe('zoom')
  // Moves the settings away without touching the selection. The press that follows selects what is
  // already selected, so a change of selection alone cannot be what brings the section back.
  session.store.setState({ activeSection: 'cursor' })
  press()
  expect(shown()).toBe('zoom')
  pressClip()
  expect(shown()).toBe('clip')
  session.store.setState({ activeSection: 'effects' })
  pressClip()
  // A clip differs from a zoom here: when it is already selected, pressing it leaves the `effects`
  // section open.
  expect(shown()).toBe('effects')
  press()
  await library.open('b')
  expect(shown()).toBe('scene')
  stop()
})

test('muted zooms are in no picture, but stay in the project; the next one begins with all that it has, and the same one as it was left', async () => {
  keepPageSettings()
  const { session, library, stop } = await openedWithSaver()
  await library.open('a')
  session.commit((document) => addZoom(document, { startMs: timelineMs(1000), endMs: timelineMs(2000) }))
  // Counts the zooms of the scene that is drawn, not those of the document. Muting has to change
  // the first number and leave the second.
  const drawn = () => editedScene(session.state.document, session.state, []).zoomRegions.length
  expect(drawn()).toBe(1)
  session.toggleZooms()
  expect([drawn(), session.state.document.zoomRegions.length]).toEqual([0, 1])
  // Zooms first, narration second. Project `a` ends as true and false, `b` as false and true, so
  // each keeps its own pair across the switches.
  const muted = () => [session.state.areZoomsMuted, session.state.isNarrationMuted]
  await library.open('b')
  expect(muted()).toEqual([false, false])
  session.toggleNarration()
  await library.open('a')
  expect(muted()).toEqual([true, false])
  await library.open('b')
  expect(muted()).toEqual([false, true])
  stop()
})

describe('storing by itself', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  // Each wait on the host needs the clock to be run in between, or it would never end. The last
  // five seconds let saves caused by the opening pass, so that a test counts only those of its own
  // edits.
  async function edited() {
    const opening = openedWithSaver()
    await vi.runAllTimersAsync()
    const { session, library, ...rest } = await opening
    const switching = library.open('a')
    await vi.runAllTimersAsync()
    await switching
    session.setDuration(60)
    await vi.advanceTimersByTimeAsync(5000)
    const edit = () => session.commit((document) => addAnnotation(document, { startMs: timelineMs(0), endMs: timelineMs(500) }))
    const stored = () => host.files.a!.editor.annotationRegions?.length ?? 0
    return { edit, stored, ...rest }
  }

  test('who edits without a pause loses three seconds at most; a few edits in a row are one save', async () => {
    const { edit, stored, stop } = await edited()
    const save = vi.spyOn(host, 'saveProjectFile')
    // The edits are 300 ms apart, too close for a save in between. The pause of 1,500 ms after
    // them is long enough for the one save that holds all five.
    for (let count = 1; count <= 5; count += 1) {
      edit()
      await vi.advanceTimersByTimeAsync(300)
    }
    await vi.advanceTimersByTimeAsync(1500)
    expect([stored(), save.mock.calls.length]).toEqual([5, 1])
    for (let count = 1; count <= 60; count += 1) {
      edit()
      await vi.advanceTimersByTimeAsync(400)
      // One edit is made per 400 ms, so three seconds are 7.5 edits. After the twentieth, more
      // than 17.5 of them must be in the file besides the first five, although there was never a
      // pause.
      expect(stored()).toBeGreaterThan(5 + count - 3000 / 400)
    }
    stop()
  })

  test('what cannot be stored is told until it can, and tried again', async () => {
    const { edit, stored, stop } = await edited()
    const save = vi.spyOn(host, 'saveProjectFile').mockResolvedValue({ success: false, message: 'Failed to save project file', error: 'The disk is full.' })
    edit()
    // Within twenty seconds more than three attempts have to be made without a new edit to prompt
    // them.
    await vi.advanceTimersByTimeAsync(20_000)
    expect(unstoredWork.getState().project).toBe('Failed to save project file. The disk is full.')
    expect(save.mock.calls.length).toBeGreaterThan(3)
    save.mockRestore()
    await vi.advanceTimersByTimeAsync(5000)
    // As soon as a save succeeds the notice has to be gone entirely, not merely emptied of its
    // text.
    expect([stored(), unstoredWork.getState()]).toEqual([1, {}])
    stop()
  })
})

test('a recording that could not be saved stays, and is saved where the user says, whatever project was chosen meanwhile', async () => {
  const { session, saver, library, stop } = await openedWithSaver()
  session.commit((document) => splitClip(document, timelineMs(5000)))
  const announce = vi.spyOn(host, 'setCurrentVideoPath')
  vi.spyOn(host, 'saveRecordingProject').mockResolvedValue({ success: false, error: 'The disk is full.' })
  // The host already regards `b` as the current project, but the recording cannot be saved and so
  // has to stay open.
  vi.spyOn(host, 'loadCurrentProjectFile').mockResolvedValue({ success: true, path: 'b', project: host.files.b })
  expect(await library.showChosen()).toEqual({ opened: false, message: expect.stringContaining('could not be saved') })
  // The host knows again what is open.
  expect(announce).toHaveBeenLastCalledWith('/r/take.mp4', { preserveProjectPath: false })
  const before = structuredClone(host.files.b)
  // The save carries no path, which the fake answers as cancelled. Had it taken over the path of
  // the chosen project, the recording would have overwritten `b`.
  expect(await saver.save()).toMatchObject({ canceled: true })
  expect(host.files.b).toEqual(before)
  stop()
})

test('what is chosen while the window still loads is what it shows then, however slow its first content was', async () => {
  let chosen = 'a'
  Object.assign(host, {
    loadCurrentProjectFile: async () => ({ success: true, path: chosen, project: structuredClone(host.files[chosen]) }),
    // `setTimeout` hands its third argument to `resolve`. The video of `a` takes 100 ms and that
    // of `b` none, so the first loading is done last and must not put `a` back.
    getLocalMediaUrl: (url: string) => new Promise((resolve) => setTimeout(resolve, url === '/r/a.mp4' ? 100 : 0, { success: true, url })),
  })
  const session = new EditorSession()
  const loading = loadInitialEditorContent(session, { automated: false, projectPath: null, videoPath: null, webcamPath: null })
  chosen = 'b'
  await Promise.all([loading, new ProjectLibrary(session, new ProjectSaver(session)).showChosen()])
  expect(session.state.projectPath).toBe('b')
})

test('a film that could not be played, as its disk was out, is opened anew when it is chosen again', async () => {
  // The callbacks are never run; the opening only needs the functions to exist.
  for (const name of ['requestAnimationFrame', 'cancelAnimationFrame']) vi.stubGlobal(name, () => 0)
  const { session, library, stop } = await openedWithSaver()
  Object.assign(host, {
    getCurrentRecordingSession: async () => ({ success: true, session: { videoPath: '/r/take.mp4' } }),
    loadRecordingProject: async () => ({ success: false }),
  })
  // The recording is already open and in order, so choosing it again does nothing. With an error
  // standing, the same choice has to load it anew and clear the error.
  expect(await library.showChosen()).toEqual({ opened: false })
  session.store.setState({ loadError: 'Failed to load video (network error)' })
  expect(await library.showChosen()).toMatchObject({ opened: true })
  expect(session.state.loadError).toBeNull()
  stop()
})

test.each([
  ['EIO', 'EIO'],
  ['ENAMETOOLONG: name too long, open', 'shorter name'],
])('edits that cannot be read now are neither shown as none nor written over: %s', async (error, told) => {
  const recording = { videoPath: '/r/take.mp4' }
  // Here the failure carries an error: edits may exist but could not be read. A failure without
  // one, as in the test above, lets the recording open.
  const answers = { getCurrentRecordingSession: async () => ({ success: true, session: recording }), loadRecordingProject: async () => ({ success: false, error }) }
  Object.assign(host, answers)
  vi.stubGlobal('requestAnimationFrame', () => 0)
  vi.stubGlobal('cancelAnimationFrame', () => {})
  const { session, saver, stop } = await openedWithSaver()
  expect([session.state.loadError, session.state.work]).toEqual([expect.stringContaining(told), null])
  // A write at this point would replace edits that were merely unreadable, so flush has to leave
  // the file alone.
  await saver.flush()
  expect(host.files['/r/take.mp4.project.json']).toBeUndefined()
  stop()
})

test('a recording opens with the footage that its edits name; its own camera fills in where they know of none', async () => {
  for (const name of ['requestAnimationFrame', 'cancelAnimationFrame']) vi.stubGlobal(name, () => 0)
  const own = { videoPath: '/r/take.mp4', webcamPath: '/r/take-webcam.webm', timeOffsetMs: 80 }
  const fromOwn = { enabled: true, sourcePath: own.webcamPath, timeOffsetMs: 80 }
  const chosen = { enabled: true, sourcePath: '/elsewhere/me.mp4', timeOffsetMs: 0 }
  const none = { enabled: false, sourcePath: null }
  // Each row holds the webcam in the edits, whether it was taken out, and what must be shown. An
  // empty webcam gives way to the recording's camera unless it was taken out; the recording's own
  // camera gets the offset 80 even where the edits say 0.
  for (const [edits, isWebcamRemoved, shown] of [
    [chosen, false, chosen], [none, false, fromOwn], [none, true, none], [undefined, false, fromOwn], [{ ...fromOwn, timeOffsetMs: 0 }, false, fromOwn],
  ] as const) {
    const project = { version: 1, videoPath: own.videoPath, editor: { webcam: edits } }
    Object.assign(host, {
      getCurrentRecordingSession: async () => ({ success: true, session: own }),
      loadRecordingProject: async () => ({ success: true, project, isWebcamRemoved }),
    })
    const { loadError, document } = (await opened()).state
    expect(loadError).toBeNull()
    expect(document.webcam).toMatchObject(shown)
  }
})

test('the project beside a recording says whether the user has ever changed anything', async () => {
  const { session, saver, stop } = await openedWithSaver()
  const stored = () => host.files['/r/take.mp4.project.json']!
  // Flushes first and reads then, so the mark is that of the state just written.
  const edited = async () => ((await saver.flush()), stored().edited)
  expect(await edited()).toBe(false)
  // The application adds its own to what is just being written.
  const complete = () => session.complete((document) => addZoom(document, { startMs: timelineMs(1000), endMs: timelineMs(2000) }))
  complete()
  // The second zoom is added while this write is under way. The next flush must store it too, and
  // still without marking the project as edited by the user.
  const writing = saver.flush()
  complete()
  await writing
  expect([await edited(), stored().editor.zoomRegions!.length, session.hasUnsavedChanges()]).toEqual([false, session.state.document.zoomRegions.length, false])
  session.commit((document) => splitClip(document, timelineMs(5000)))
  expect(await edited()).toBe(true)
  // The document is back where it was, but the mark stays: it says that something was once
  // changed, not that something differs now.
  session.undo()
  expect(await edited()).toBe(true)
  stop()
})

test.each([
  ['the webcam', linkWebcamFootage],
  ['the background', (session: EditorSession) => new BackgroundShelf(session).pickVideo()],
])('a film that is chosen for %s is dropped once another project is open, and when it cannot be shown', async (_name, choose) => {
  const { session, library, stop } = await openedWithSaver()
  const films = () => [session.state.document.webcam.sourcePath, session.state.document.wallpaper]
  // `meanwhile` runs before the picker answers, as if the user switched projects with the dialog
  // still open. The picker stays in place for the calls after it.
  const pick = (meanwhile: () => Promise<unknown>) => Object.assign(host, {
    openVideoFilePicker: async () => ((await meanwhile()), { success: true, path: '/r/me.mp4' }),
    saveEditorPreset: async () => {},
  })
  pick(() => library.open('b'))
  await choose(session)
  expect([session.state.projectPath, films().includes('/r/me.mp4')]).toEqual(['b', false])
  pick(async () => {})
  // Applies to a single call: the first film is refused as having no pictures, and the same choice
  // made once more goes through.
  canShowPictures.mockResolvedValueOnce(false)
  await choose(session)
  expect(films()).not.toContain('/r/me.mp4')
  await choose(session)
  expect(films()).toContain('/r/me.mp4')
  stop()
})

test('a film behind a project’s recording joins the user’s own backgrounds, unless it lies on the web', async () => {
  const kept: unknown[] = []
  Object.assign(host, {
    extensionsDiscover: async () => [],
    // The kept backgrounds include one from the web, which must not be offered either.
    listEditorPresets: async () => [{ background: 'https://example.test/earlier.mp4', place: 1 }, { background: '/r/woods.mp4', place: 2 }],
    saveEditorPreset: async (_id: string, { background }: { background: string }) => void kept.push(background),
  })
  const session = await opened()
  const shelf = new BackgroundShelf(session)
  const stop = shelf.start()
  for (const wallpaper of ['http://example.test/clouds.mp4', '/r/sea.mp4']) session.change({ wallpaper })
  // The shelf takes up the film some time after the change, so this waits for it, and `whenStored`
  // then waits for the saving. The new film comes first, and it alone is saved.
  await eventually(() => expect(shelf.store.getState()).toContain('/r/sea.mp4'))
  await shelf.whenStored()
  expect([shelf.store.getState(), kept]).toEqual([['/r/sea.mp4', '/r/woods.mp4'], ['/r/sea.mp4']])
  stop()
})

test('who opens settings lets go of what has its own, but not of a clip, whose look is among them', async () => {
  const session = await opened()
  session.select((document) => addZoom(document, { startMs: timelineMs(1000), endMs: timelineMs(2000) }))
  // A zoom has settings of its own, so opening another section drops its selection. The clip below
  // stays selected, as `effects` holds settings that apply to it.
  session.show('scene')
  expect([session.state.activeSection, session.state.document.selection]).toEqual(['scene', null])
  const clip = session.state.document.clipRegions[0]!.id
  session.select((document) => selectRegion(document, 'clip', clip))
  session.show('effects')
  expect([session.state.activeSection, session.state.document.selection?.id]).toEqual(['effects', clip])
})
