/*
 * Runs the real EditorSession and EditorExport against a fake host and a fake exporter, and checks
 * what becomes of a film that is cancelled, saved, saved again, outdated or left behind. Each test
 * opens a project, begins an export and decides by calling finish when the drawing ends. What the
 * host was asked, which notices came and which stage the store shows are then compared. The mocks,
 * finish and choosePlace are shared by the whole module, so the tests have to run one after
 * another.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { FinalizeExportRequest } from '../../../bridge/export-records'
import { eventually } from '../../../testing/eventually'
import { showAvatarLook } from '../../model/avatar-edits'
import { defaultIntroOutroConfig, defaultIntroOutroSide } from '../../model/cards'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { translate } from '../../shell/translate'
import { EditorSession, type OpenedWork } from '../session/editor-session'
import { runAutomatedExport } from '../automated/automated-export'
import { EditorExport } from './editor-export'
import { silentExport } from './export-notices'
import { whatFilmLacks } from './film-lacks'
import { parseSmokeExportConfig } from '../automated/smoke-export'

/** Ends when the test says so. */
let finish: (film: { success: boolean; tempFilePath: string }) => void
// Each export() puts its own resolver into finish, so calling finish ends the latest export only.
// The size reaches the film's format, which is used when cards are drawn.
vi.mock('./export-job', () => ({
  isEarlierExport: () => false,
  createExport: async () => ({ exporter: { cancel() {}, export: () => new Promise((resolve) => { finish = resolve }) }, size: { width: 640, height: 360 } }),
}))

// A clip counts as lacking its end when its path contains "broken"; other paths pass. This lets a
// test choose the outcome by the name alone.
vi.mock('../../export/missing-media', () => ({ withoutTheirEnd: async (videos: string[]) => videos.filter((path) => path.includes('broken')) }))

vi.mock('../../shell/agent-acting', () => ({ isAgentActing: () => false }))

/** In the save dialog. */
let choosePlace: () => void

/**
 * Answers with success: false make the editor go on with less: without fallback paths, for
 * instance, the content is gathered with an empty list of companions.
 */
const host = {
  getAppSetting: () => null,
  getVideoAudioFallbackPaths: async () => ({ success: false }),
  getCursorTelemetry: async () => ({ success: true, samples: [] }),
  discardExportedTemp: vi.fn(async () => ({ success: true })),
  finalizeExportedVideo: vi.fn(async (_request: FinalizeExportRequest): Promise<object> => ({ success: false, canceled: true })),
  // The editor listens anew for each save, so choosePlace belongs to the latest one. Calling it
  // stands for the user having picked a place.
  onExportPlaced: (listener: () => void) => {
    choosePlace = listener
    return () => {}
  },
  getNativeExportCapabilities: async () => ({ success: false }),
  writeExportedVideoToPath: vi.fn(async (_report: Uint8Array) => ({ success: true })),
}
beforeEach(() => {
  // Clears recorded calls but keeps implementations: what one test gives finalizeExportedVideo
  // with mockImplementation or mockResolvedValue stays for the next until that sets its own.
  vi.clearAllMocks()
  vi.stubGlobal('window', { appApi: host, addEventListener() {}, close() {} })
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
})

const work = (name: string): OpenedWork => ({ sourcePath: `/r/${name}.mp4`, projectPath: `/p/${name}.tavrix`, projectId: name, isStored: true })

function openEditor() {
  const session = new EditorSession({ keepsPreferences: false })
  const transport = { plays: true, play: () => { transport.plays = true }, pause: () => { transport.plays = false } }
  const filmExport = new EditorExport(session, transport, silentExport)
  // Runs after a failed test too, so no exporter or waiting film is left over.
  onTestFinished(() => filmExport.end())
  const open = (name: string) => {
    session.open({ work: work(name), videoUrl: `/r/${name}.mp4`, state: normalizeEditorState({}) })
    // Without a video size and a duration above zero takeExportContent answers null, and start()
    // would stop at notReady.
    session.store.setState({ videoSize: { width: 640, height: 360 }, durationSec: 3 })
  }
  open('Offer')
  /** Until its pictures are drawn. */
  const begin = async () => {
    // finish outlives the tests, so being set proves nothing; only a changed value shows that this
    // run has reached export().
    const before = finish
    const ended = filmExport.start({ format: 'mp4', pipelineModel: 'modern', quality: 'good', encodingMode: 'balanced', frameRate: 30 })
    await eventually(() => expect(finish).not.toBe(before))
    // Wrapped in an object, because an async function that returned the bare promise would wait
    // for it, and begin() would hang until a film that nobody has finished yet.
    return { ended }
  }
  return { session, transport, filmExport, open, begin }
}

const film = { success: true, tempFilePath: '/tmp/film.mp4' }

test('a film that is finished in the moment of its cancel is not left behind', async () => {
  const { filmExport, begin } = openEditor()
  const { ended } = await begin()
  // There is no file to discard yet. The cancel only raises the run number, by which make() later
  // sees that the film arriving belongs to nobody.
  filmExport.cancel()
  finish(film)
  expect(await ended).toBeNull()
  expect(host.discardExportedTemp.mock.calls).toEqual([['/tmp/film.mp4']])
  expect(host.finalizeExportedVideo).not.toHaveBeenCalled()
})

test('a film that is on its way to its place arrives there although the window closes; one that waits for a place goes', async () => {
  for (const { hasPlace, discarded } of [{ hasPlace: true, discarded: [] }, { hasPlace: false, discarded: [['/tmp/film.mp4']] }]) {
    const { filmExport, begin } = openEditor()
    // A promise that never settles keeps the film with the host. A cancelled dialog hands it back
    // to the editor, where it waits to be saved.
    host.finalizeExportedVideo.mockImplementation(() => (hasPlace ? new Promise(() => {}) : Promise.resolve({ success: false, canceled: true })))
    const { ended } = await begin()
    finish(film)
    // With a place, ended never settles here, so the call to the host is the signal to go on.
    await (hasPlace ? eventually(() => expect(host.finalizeExportedVideo).toHaveBeenCalled()) : ended)
    filmExport.end()
    expect(host.discardExportedTemp.mock.calls).toEqual(discarded)
  }
})

test('who has cancelled a film while its place was asked for is told nothing of that place any more', async () => {
  const told = [vi.spyOn(silentExport, 'saved'), vi.spyOn(silentExport, 'info')]
  const { filmExport, begin } = openEditor()
  let closeDialog = (_answer: object) => {}
  host.finalizeExportedVideo.mockImplementation(() => new Promise((answer) => { closeDialog = answer }))
  const { ended } = await begin()
  finish(film)
  // Until the host is asked, closeDialog is still the empty function; calling it earlier would
  // leave the dialog open and ended pending.
  await eventually(() => expect(host.finalizeExportedVideo).toHaveBeenCalled())
  filmExport.cancel()
  closeDialog({ success: false, canceled: true })
  await ended
  // A second info, "Save canceled…", would appear here if save() did not notice that its film is
  // gone.
  expect(told.map(({ mock }) => mock.calls)).toEqual([[], [['Export canceled']]])
})

test('whoever chose a person and had no clip made yet is told that the film has nobody', async () => {
  const saved = vi.spyOn(silentExport, 'saved')
  const { session, begin } = openEditor()
  session.commit((document) => showAvatarLook(document, { id: 'office', previewUrl: 'https://example.com/office.jpg' }, []))
  host.finalizeExportedVideo.mockResolvedValueOnce({ success: true, path: '/films/Offer.mp4' })
  const { ended } = await begin()
  finish(film)
  await ended
  expect(saved.mock.calls.map(([, lacks]) => whatFilmLacks(lacks, (key, _fallback, values) => translate('en', key, undefined, values)))).toEqual([['Saved without the avatar: its clip has not been made yet.']])
})

const clipped = (videoPath: string) => ({ ...defaultIntroOutroConfig, outro: { ...defaultIntroOutroSide, enabled: true, mode: 'video' as const, videoPath } })

test('a film is saved again with the cards and the name of now, unless another project is open by then', async () => {
  const { session, filmExport, open, begin } = openEditor()
  const whileSaving: string[] = []
  const see = () => {
    const { stage, hasCards, isPlaced } = filmExport.store.getState()
    whileSaving.push(`${stage}${hasCards ? ' with cards' : ''}${isPlaced ? ', placed' : ''}`)
  }
  host.finalizeExportedVideo.mockImplementation(async () => {
    see()
    choosePlace()
    see()
    return { success: false, canceled: true }
  })
  const { ended } = await begin()
  finish(film)
  await ended
  session.change({ introOutro: clipped('/r/bye.mp4') })
  // Changed in place on purpose: saveAgain() compares the work by identity, and a new object would
  // count as another project.
  session.state.work!.projectPath = '/p/Offer 9:30.tavrix'
  await filmExport.saveAgain()
  open('Other')
  session.change({ introOutro: clipped('/r/other.mp4') })
  await filmExport.saveAgain()
  const asked = host.finalizeExportedVideo.mock.calls.map(([{ fileName, introOutro }]) => [fileName, (introOutro as typeof defaultIntroOutroConfig | undefined)?.outro.videoPath])
  // Nothing is drawn of clips, and nobody reads so.
  expect(whileSaving).toEqual(['saving', 'saving-again with cards', 'saving-again with cards'].flatMap((seen) => [seen, `${seen}, placed`]))
  // The first film had no cards, so none were sent. The second save takes the new outro and name,
  // with the colon turned into a dot. The third keeps both, since the open project is no longer
  // the filmed one.
  expect(asked).toEqual([['Offer.mp4', undefined], ['Offer 9.30.mp4', '/r/bye.mp4'], ['Offer 9.30.mp4', '/r/bye.mp4']])
})

test('a film that waits to be saved is offered beside a new one once the project has changed or another is open, and goes with the next export', async () => {
  const { session, filmExport, open, begin } = openEditor()
  host.finalizeExportedVideo.mockResolvedValue({ success: false, canceled: true })
  const { ended } = await begin()
  finish(film)
  await ended
  const seenWhenOpened = () => {
    filmExport.open()
    const { stage, earlierProject } = filmExport.store.getState()
    return [stage, earlierProject]
  }
  const { borderRadius } = session.state.document
  // Cards are joined as the film is saved.
  session.change({ introOutro: clipped('/r/bye.mp4') })
  // While the film waits, open() leaves the cards out of the comparison, so a new outro does not
  // outdate it.
  expect(seenWhenOpened()).toEqual(['unsaved', ''])
  session.change({ borderRadius: borderRadius + 3 })
  expect(seenWhenOpened()).toEqual(['outdated', ''])
  session.change({ borderRadius })
  // Projects are compared by value, so undoing the change makes the film current again.
  expect(seenWhenOpened()).toEqual(['unsaved', ''])
  open('Other')
  expect(seenWhenOpened()).toEqual(['outdated', 'Offer'])
  await filmExport.saveAgain()
  expect(host.finalizeExportedVideo.mock.lastCall![0].fileName).toBe('Offer.mp4')
  expect(seenWhenOpened()).toEqual(['outdated', 'Offer'])
  expect(host.discardExportedTemp).not.toHaveBeenCalled()
  // Starting discards the waiting film at once, before the new one is drawn.
  await begin()
  expect(host.discardExportedTemp.mock.calls).toEqual([['/tmp/film.mp4']])
})

test.each([{ opened: null, playsOn: true }, { opened: 'Other', playsOn: false }])('after an export the recording that played plays on, and no other: $opened', async ({ opened, playsOn }) => {
  const { transport, open, begin } = openEditor()
  const { ended } = await begin()
  expect(transport.plays).toBe(false)
  // By now begin() is past the gathering of content, which would throw if another recording were
  // opened during it. The raised count of openings is what keeps start() from playing on.
  if (opened) open(opened)
  finish(film)
  await ended
  expect(transport.plays).toBe(playsOn)
})

test('a saved film is told of only as long as the next one would be the same', async () => {
  const { session, filmExport, begin } = openEditor()
  host.finalizeExportedVideo.mockResolvedValue({ success: true, path: '/r/film.mp4' })
  const stageWhenOpened = () => {
    filmExport.open()
    return filmExport.store.getState().stage
  }
  // Each round films the project as the previous change left it, so every change is measured
  // against a fresh saved film.
  for (const change of [() => session.change({ borderRadius: 3 }), () => session.toggleNarration(), () => session.toggleZooms()]) {
    const { ended } = await begin()
    finish(film)
    await ended
    expect(stageWhenOpened()).toBe('saved')
    change()
    expect(stageWhenOpened(), String(change)).toBe('settings')
  }
})

test('an export that runs by itself reports what its film had to go without', async () => {
  const { session, filmExport } = openEditor()
  session.change({ introOutro: clipped('/r/broken.mp4') })
  session.store.setState({ isPreviewReady: true, loading: false })
  const leftOutCards = [{ card: 'intro', reason: 'The disk is full' }]
  host.finalizeExportedVideo.mockResolvedValue({ success: true, path: '/r/film.mp4', leftOutCards })
  // begin() cannot be used here, since the automated run starts the export itself.
  const before = finish
  const ended = runAutomatedExport({ session, filmExport }, { ...parseSmokeExportConfig(''), outputPath: '/r/film.mp4' })
  await eventually(() => expect(finish).not.toBe(before))
  finish(film)
  await ended
  const [[report]] = host.writeExportedVideoToPath.mock.calls
  // The broken outro is found while saving, not by the exporter, and still has to reach
  // missingMedia; the left-out intro comes from the host's answer.
  expect(JSON.parse(new TextDecoder().decode(report))).toMatchObject({ success: true, outputPath: '/r/film.mp4', leftOutCards, missingMedia: ['/r/broken.mp4'] })
})
