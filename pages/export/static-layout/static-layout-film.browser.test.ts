/*
 * Runs whole exports in a browser against a stubbed host, to see when the host makes the film,
 * when the page does, and what a cancel leaves behind. `hostThat` puts the host in the global
 * `appApi` and must come before the export starts; `films` builds an exporter that can go either
 * way. The sample film has 180 frames at 30 a second, and the expected figures follow from that.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { StaticLayoutExportProgress, StaticLayoutExportRequest, StaticLayoutExportResult } from '../../../bridge/static-layout-records'
import { eventually } from '../../../testing/eventually'
import { madeMedia } from '../../../testing/made-media'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { sceneProjectOf } from '../../render/scene/project'
import type { ExportProgress } from '../export-progress'
import { SegmentedPictures } from '../segments/segmented-pictures'
import { silentFilm } from '../silent-film'
import { VideoExporter, type VideoExportConfig } from '../video-exporter'

const size = { width: 320, height: 180 }
/**
 * Without cursor samples no cursor counts as shown, so neither an atlas nor a cursor rule comes
 * into play.
 */
const projectWith = (wallpaper: string) => sceneProjectOf(normalizeEditorState({ wallpaper }), { cursorTelemetry: [] })

/**
 * The values of a test are spread last, so they replace the defaults, `staticLayout` and
 * `createAudio` among them.
 */
const films = (wallpaper: string, values: Partial<VideoExportConfig> = {}) => new VideoExporter({
  videoUrl: '/takes/numbered.mp4', ...size, frameRate: 30, bitrate: 2_000_000, backendPreference: 'webcodecs',
  staticLayout: { project: projectWith(wallpaper), experimentalNativeExport: true, experimentalNvidiaCudaExport: false },
  // Used when the host does not make the film, with the same wallpaper, so that either way shows
  // the same scene.
  createPictures: () => new SegmentedPictures({ ...size, project: projectWith(wallpaper) }),
  createAudio: () => silentFilm,
  ...values,
})

/** A host whose compositor does as the test says. */
function hostThat(compose: (request: StaticLayoutExportRequest, report: (progress: StaticLayoutExportProgress) => void) => Promise<StaticLayoutExportResult>) {
  // Does nothing until the exporter listens. `compose` gets whatever stands here when the host is
  // asked, so the exporter has to subscribe before it asks.
  let report = (_progress: StaticLayoutExportProgress) => {}
  const host = {
    // Whatever path is asked for, the answer is the six-second sample.
    getLocalMediaUrl: async () => ({ success: true, url: madeMedia('numbered-6s.mp4') }),
    discardExportedTemp: vi.fn(async (_path: string) => ({ success: true })),
    nativeStaticLayoutExport: vi.fn((request: StaticLayoutExportRequest) => compose(request, report)),
    nativeStaticLayoutExportCancel: vi.fn(async (_sessionId: string) => ({ success: true })),
    onNativeStaticLayoutExportProgress(listener: typeof report) {
      report = listener
      return () => (report = () => {})
    },
  }
  // The same object is returned, so methods that a test assigns to it later are seen by the
  // exporter too.
  vi.stubGlobal('appApi', host)
  return host
}

afterEach(() => vi.unstubAllGlobals())

const finished: StaticLayoutExportResult = { success: true, tempPath: '/temp/film.mp4', encoderName: 'windows-d3d11-compositor' }

test('what the host tells of its work never runs back, and leaves room for the end', async () => {
  const shown: ExportProgress[] = []
  hostThat(async ({ sessionId }, report) => {
    // Frame 0 at 2 percent still counts as preparing. Frame 72 at 40 percent comes after 90 and
    // must not pull the bar back.
    const tell = (currentFrame: number, percentage: number, stage?: 'finalizing') => report({ sessionId, currentFrame, totalFrames: 180, percentage, stage, instantFps: 44 })
    tell(0, 2)
    tell(90, 50)
    tell(72, 40)
    // Belongs to another session, so it must leave no entry in the list below.
    report({ sessionId: 'another', currentFrame: 10, totalFrames: 20, percentage: 50 })
    tell(179, 99)
    tell(180, 98.5, 'finalizing')
    return finished
  })
  const result = await films('#102030', { onProgress: (progress) => shown.push(progress) }).export()
  expect(result).toMatchObject({ success: true, tempFilePath: '/temp/film.mp4', metrics: { encodeBackend: 'ffmpeg', encoderName: 'windows-d3d11-compositor', frameCount: 180, effectiveDurationSec: 6 } })
  // Frame 179 is shown as 171, which is 95 percent of 180. The last entry, 99, comes from the
  // host's answer and not from a progress message.
  expect(shown.map(({ phase, currentFrame, percentage }) => [phase, currentFrame, percentage])).toEqual([
    ['preparing', 0, 0], ['preparing', 0, 0], ['preparing', 0, 0],
    ['extracting', 90, 50], ['extracting', 90, 50], ['extracting', 171, 95], ['finalizing', 180, 98.5], ['finalizing', 180, 99],
  ])
  expect(shown[3]!.renderFps).toBe(44)
})

test('a film names the softness that it lacks', async () => {
  hostThat(async () => finished)
  // One sample is enough for a cursor to count as shown, so `showCursor` alone decides between the
  // two runs.
  const project = { ...projectWith('#102030'), cursorTelemetry: [{ timeMs: 0, cx: 0.5, cy: 0.5 }] as never }
  const staticLayout = { experimentalNativeExport: true, experimentalNvidiaCudaExport: false }
  const lacks = async (showCursor: boolean) => (await films('#102030', { staticLayout: { ...staticLayout, project: { ...project, showCursor } } }).export()).isWithoutSoftness
  expect([await lacks(false), await lacks(true)]).toEqual([undefined, true])
})

// An answer without success carries no reason code, so none is reported. A rejected call gets the
// general one.
test.each([
  ['declines', async () => ({ success: false, error: 'There is no such card' }), undefined],
  ['breaks off', async () => Promise.reject(new Error('The host has gone')), 'native-static-runtime-failed'],
])('where the host %s, the page makes the film', async (_what, answer, reason) => {
  const host = hostThat(answer)
  const result = await films('#102030').export()
  expect(host.nativeStaticLayoutExport).toHaveBeenCalledOnce()
  expect(result).toMatchObject({ success: true, metrics: { encodeBackend: 'webcodecs', frameCount: 180 } })
  expect(result.metrics.nativeStaticLayoutSkipReason).toBe(reason)
  expect(result.blob!.size).toBeGreaterThan(1000)
})

// Null means that the sound never finishes mixing, so the host is not asked at all.
test.each([
  ['while the sound is mixed', null],
  ['while the host works', { success: false, error: 'Native static layout export was cancelled' }],
  ['when the host has just finished', finished],
])('a cancel %s ends at once and leaves nothing', async (_when, answer) => {
  // Called at the point where the cancel is to strike, so the test does not depend on timing.
  let working = () => {}
  const isWorking = new Promise<void>((resolve) => (working = resolve))
  let answerNow = (_answer: StaticLayoutExportResult) => {}
  // A gradient is no plain colour and is painted into a file, which needs the stream calls added
  // here.
  const host = Object.assign(hostThat(() => {
    working()
    return new Promise((resolve) => (answerNow = resolve))
  }), {
    openExportStream: async () => ({ success: true, streamId: 'background', tempPath: '/temp/background.png' }),
    writeExportStreamChunk: async () => ({ success: true }),
    closeExportStream: async () => ({ success: true, tempPath: '/temp/background.png', bytesWritten: 1 }),
  })
  const cancelAudio = vi.fn()
  const mix = async () => {
    if (answer) return { audioMode: 'none' as const }
    working()
    return new Promise<never>(() => {})
  }
  const exporter = films('linear-gradient(90deg, red, blue)', { createAudio: () => ({ ...silentFilm, hostOptions: mix, cancel: cancelAudio }) })
  const exporting = exporter.export()
  await isWorking
  exporter.cancel()
  expect(await exporting).toMatchObject({ success: false, cancelled: true, error: 'Export cancelled' })
  expect(cancelAudio).toHaveBeenCalled()
  // The host hears of a cancel only while it has a request to answer.
  expect(host.nativeStaticLayoutExportCancel).toHaveBeenCalledTimes(answer ? 1 : 0)

  const discarded = () => host.discardExportedTemp.mock.calls.map(([path]) => path).sort()
  // The host may still read the background.
  if (answer) expect(discarded()).toEqual([])
  // Where the host was not asked this does nothing, and the background goes without waiting for an
  // answer.
  answerNow(answer ?? finished)
  // The files are discarded in later promise callbacks, so the list fills some time after the
  // export has ended. A film that arrives after the cancel is discarded as well.
  await eventually(() => expect(discarded()).toEqual(['/temp/background.png', ...(answer === finished ? ['/temp/film.mp4'] : [])]))
})
