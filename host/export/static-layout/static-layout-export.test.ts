import { userDataDir } from '../../../testing/own-user-data'
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join, resolve } from 'node:path'
import { PNG } from 'pngjs'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { appApiOperations as operations } from '../../../bridge/operations'
import type { StaticLayoutExportProgress, StaticLayoutExportRequest, StaticLayoutExportResult } from '../../../bridge/static-layout-records'
import type { Desktop, DesktopWindow, PageChannels } from '../../../desktop/desktop'
import { eventually } from '../../../testing/eventually'
import { NUMBER_BITS, readFrameNumber } from '../../../testing/frame-number'
import { makeNumberedVideo, makeTurnedVideo } from '../../../testing/numbered-video'
import { endOfWork, noteWork } from '../../../testing/work-under-way'
import { useChannels } from '../../bridge'
import { approveMediaPath } from '../../media/approved-media'
import { useDesktop } from '../../running-desktop'
import { createExportFolder, deleteExportTemp, registerExportTemp } from '../export-temps'
import { registerStaticLayoutIpc } from './static-layout-ipc'

/** How long a compositor may stand still, in milliseconds. */
const stallLimits = vi.hoisted(() => ({ cuda: 60_000, windows: 60_000 }))
// Vitest lifts this call above the imports, which is why the limits are made with vi.hoisted. The
// two functions read the object at each call, so a test can change a limit after the module is
// loaded.
vi.mock('./gpu-compositors', async (original) => ({
  ...await original<object>(), cudaStallLimitMs: () => stallLimits.cuda, windowsStallLimitMs: () => stallLimits.windows,
}))

const FPS = 30
const WIDTH = 400
const HEIGHT = 240
/**
 * Centred in the 400x240 picture, with 40 pixels of background at each side and 30 above and
 * below.
 */
const content = { contentWidth: 320, contentHeight: 180, offsetX: 40, offsetY: 30 }
/**
 * Read before beforeAll overwrites it, so that afterAll can put it back.
 */
const realPlatform = process.platform
const temporary = join(userDataDir, 'tmp')
const [standIn, cudaFfmpeg] = ['stand-in-compositor.mjs', 'stand-in-cuda-ffmpeg.mjs'].map((name) => resolve(import.meta.dirname, '../../../testing', name))
const handlers = new Map<string, (page: DesktopWindow, ...args: never[]) => unknown>()
const reports: StaticLayoutExportProgress[] = []
const pageEnds: (() => void)[] = []
/**
 * Counts the keepAwake calls not yet released; afterEach wants it back at 0.
 */
const awake = { count: 0 }
let recording: string

/**
 * Just the part of a window that the export needs. Listeners are gathered whatever their event,
 * and the function that should remove one does nothing, so pageEnds grows from test to test.
 */
const page = {
  isGone: () => false,
  on: (_event: string, listener: () => void) => (pageEnds.push(listener), () => {}),
  send: (_channel: string, progress: StaticLayoutExportProgress) => void reports.push(progress),
} as unknown as DesktopWindow

/**
 * Calls the handler directly, as the page's message would. The promise is noted, so that afterEach
 * can wait for work that a failed test left behind.
 */
const ask = <Answer>(operation: { channel: string }, ...args: unknown[]) =>
  noteWork(Promise.resolve(handlers.get(operation.channel)!(page, ...(args as never[])) as Answer))
const temporaryFiles = () => readdirSync(temporary)
/** Whether a program of these tests, not of another run beside them, has all of this in its command. */
const isRunning = (...words: string[]) => spawnSync('pgrep', ['-af', '--', temporary], { encoding: 'utf8' }).stdout
  .split('\n').some((command) => words.every((word) => command.includes(word)))

// The order matters: the recording is made while PATH still leads to the machine's own ffmpeg, and
// the platform changes last, when the files and links are in place.
beforeAll(async () => {
  recording = await makeNumberedVideo('static-layout.mp4', { seconds: 3 })
  mkdirSync(temporary)
  const tools = join(userDataDir, 'tools')
  mkdirSync(tools)
  symlinkSync(cudaFfmpeg, join(tools, 'ffmpeg'))
  // Windows' way to look a program up.
  writeFileSync(join(tools, 'where'), '#!/bin/sh\nexec which "$@"\n', { mode: 0o755 })
  vi.stubEnv('PATH', `${tools}${delimiter}${process.env.PATH}`)
  // On POSIX systems Node's tmpdir() reads this variable, so scratch folders made there land where
  // afterEach looks for leftovers.
  vi.stubEnv('TMPDIR', temporary)
  vi.stubEnv('TAVRIX_WINDOWS_GPU_EXPORT_EXE', standIn)
  vi.stubEnv('TAVRIX_NVIDIA_CUDA_EXPORT_SCRIPT', standIn)
  // Keeps the output quiet, and the spies also let the last test count log calls.
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // The vendor id makes detectNvidiaGpu answer true, so that an opted-in request gets as far as
  // the CUDA compositor. Each keepAwake hands back its own release.
  useDesktop({
    describeGraphics: async () => ({ features: {}, info: { devices: [{ vendorId: 0x10de }] } }),
    system: { keepAwake: () => (awake.count++, () => void awake.count--) },
  } as unknown as Desktop)
  const keep = (channel: string, handler: never) => (handlers.set(channel, handler), () => {})
  useChannels({ answer: keep, listen: keep, answerSync: keep } as unknown as PageChannels)
  registerStaticLayoutIpc()
  approveMediaPath(recording)
  // process.platform cannot be assigned to, so the property is defined anew.
  Object.defineProperty(process, 'platform', { value: 'win32' })
})
// Work is awaited first, as a running export may still own files. The leftovers are then removed
// before they are compared with an empty list, so that a test which leaves some fails alone and
// does not spoil the next.
afterEach(async () => {
  await endOfWork()
  reports.length = 0
  expect(awake.count).toBe(0)
  const left = temporaryFiles()
  for (const name of left) rmSync(join(temporary, name), { recursive: true })
  expect(left).toEqual([])
})
afterAll(() => {
  Object.defineProperty(process, 'platform', { value: realPlatform })
  vi.restoreAllMocks()
})

/**
 * By default one second at 30 frames, thus 30 frames, without sound, on a dark red background that
 * reads as "100". The values come last and override any of these, the session id included.
 */
const requestFor = (sessionId: string, values: Partial<StaticLayoutExportRequest> = {}): StaticLayoutExportRequest => ({
  sessionId, inputPath: recording, width: WIDTH, height: HEIGHT, frameRate: FPS, bitrate: 4_000_000, encodingMode: 'balanced', durationSec: 1,
  ...content, backgroundColor: '#AA0000', experimentalWindowsGpuCompositor: true, audioOptions: { audioMode: 'none' }, ...values,
})
const exportLayout = (...request: Parameters<typeof requestFor>) => ask<StaticLayoutExportResult>(operations.nativeStaticLayoutExport, requestFor(...request))

/**
 * With -count_frames FFprobe decodes the whole film, so nb_read_frames tells the frames that can
 * really be read and not what the header claims. Counts and durations come as text. The streams
 * are keyed by their type, "video" or "audio".
 */
function probe(path: string): Record<string, { width?: number; height?: number; duration: string; nb_read_frames: string }> {
  const args = ['-v', 'error', '-count_frames', '-show_entries', 'stream=codec_type,width,height,duration,nb_read_frames', '-of', 'json', path]
  const { streams } = JSON.parse(execFileSync('ffprobe', args, { encoding: 'utf8' }))
  return Object.fromEntries(streams.map((stream: { codec_type: string }) => [stream.codec_type, stream]))
}

interface Picture {
  red: (x: number, y: number) => number
  /** Red, green and blue, each on or off. */
  at: (x: number, y: number) => string
  /** The number that the recording shows, of as many squares as lie in the picture. */
  number: (area: { x: number; y: number; width: number; height: number }) => number
}

function pictures(path: string): Picture[] {
  // One frame takes 400 x 240 x 4 = 384000 bytes, so the buffer of 2 ** 28 bytes holds 699 frames,
  // far more than these films of at most 75.
  const pixels = execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-f', 'rawvideo', '-pix_fmt', 'rgba', '-'], { maxBuffer: 2 ** 28 })
  const size = WIDTH * HEIGHT * 4
  return Array.from({ length: pixels.length / size }, (_, index) => {
    // A view into the decoded bytes, not a copy.
    const frame = pixels.subarray(index * size, (index + 1) * size)
    return {
      red: (x, y) => frame[(y * WIDTH + x) * 4],
      // The threshold of 90 leaves room for the losses of compression: the background's red of
      // 0xAA is 170 and counts as on.
      at: (x, y) => [...frame.subarray((y * WIDTH + x) * 4, (y * WIDTH + x) * 4 + 3)].map((part) => (part > 90 ? '1' : '0')).join(''),
      // The area may reach beyond the right edge, as a zoomed picture does. The remainder keeps as
      // many low bits as there are whole squares between the area's left edge and the picture's
      // right one: for an area 640 wide at x 0, that is 400/640 of them.
      number: (area) => readFrameNumber(frame, WIDTH, HEIGHT, area) % 2 ** Math.floor((WIDTH - area.x) / (area.width / NUMBER_BITS)),
    }
  })
}

const [RED, BLUE, BLACK] = ['100', '001', '000']
/**
 * The same place as content, under the names that Picture.number takes.
 */
const contentArea = { x: 40, y: 30, width: 320, height: 180 }

/** A page of one cursor, all blue, whose hot spot is its middle. */
function blueCursor(): Pick<StaticLayoutExportRequest, 'cursorAtlasPngDataUrl' | 'cursorAtlasEntries' | 'cursorSize'> {
  const atlas = new PNG({ width: 16, height: 16 })
  // The four bytes are repeated over the whole page: opaque blue in each pixel.
  atlas.data.fill(Buffer.from([0, 0, 255, 255]))
  return {
    cursorAtlasPngDataUrl: `data:image/png;base64,${PNG.sync.write(atlas).toString('base64')}`,
    cursorAtlasEntries: [{ index: 0, x: 0, y: 0, width: 16, height: 16, anchorX: 0.5, anchorY: 0.5, aspectRatio: 1 }],
    cursorSize: 16,
  }
}

test.each([
  ['the Windows GPU exporter', 'windows-d3d11-compositor', {}],
  ['the CUDA compositor', 'nvidia-cuda-compositor', { experimentalNvidiaCudaExport: true }],
])('%s makes the film with its cuts, cursor and camera at the right moments', async (_name, backend, optIn) => {
  // Two seconds of film from three of recording: film frames 0 to 29 show recording frames 0 to
  // 29, and from 30 on they show 60 and up. The zoom sets in at film frame 45 and doubles the
  // picture, so the content's corner goes from 40, 30 to 40 x 2 - 80 = 0 and 30 x 2 - 60 = 0.
  const answer = await exportLayout('film', {
    ...optIn,
    durationSec: 2,
    // The second second is cut out, the third one plays.
    timelineSegments: [
      { sourceStartMs: 0, sourceEndMs: 1000, outputStartMs: 0, outputEndMs: 1000, speed: 1 },
      { sourceStartMs: 2000, sourceEndMs: 3000, outputStartMs: 1000, outputEndMs: 2000, speed: 1 },
    ],
    ...blueCursor(),
    // It rests, jumps to the other side at the cut, and goes.
    cursorTelemetry: [
      { timeMs: 966.667, cx: 0.25, cy: 0.1, cursorTypeIndex: 0 }, { timeMs: 1466.667, cx: 0.75, cy: 0.1, cursorTypeIndex: 0 },
      { timeMs: 2000, cx: 0.75, cy: 0.1, cursorTypeIndex: 0, visible: false },
    ],
    zoomTelemetry: Array.from({ length: 60 }, (_, index) => ({ timeMs: (index * 1000) / FPS, ...(index < 45 ? { scale: 1, x: 0, y: 0 } : { scale: 2, x: -80, y: -60 }) })),
    audioOptions: { audioMode: 'trim-source', audioSourcePath: recording, trimSegments: [{ startMs: 0, endMs: 1000 }, { startMs: 2000, endMs: 3000 }], outputDurationSec: 2 },
  })
  // One piece and no fallback: the named compositor made the film at the first try.
  expect(answer).toMatchObject({ success: true, encoderName: backend, metrics: { chunkCount: 1, fallbackChunkCount: 0, videoOnlyBytes: expect.any(Number) } })
  const { video, audio } = probe(answer.tempPath!)
  expect(video).toMatchObject({ width: WIDTH, height: HEIGHT, nb_read_frames: '60' })
  // One decimal place means less than 0.05 seconds away from 2.
  expect(Number(audio.duration)).toBeCloseTo(2, 1)

  const film = pictures(answer.tempPath!)
  // Film frames 29 and 30 lie on either side of the cut, where the number must leap from 29 to 60.
  expect([0, 29, 30, 44].map((index) => film[index].number(contentArea))).toEqual([0, 29, 60, 74])
  // The content is now 640x360 from the corner and runs out of the picture, so only the squares
  // that still show are read.
  expect(film[45].number({ x: 0, y: 0, width: 640, height: 360 })).toBe(75)
  // The telemetry counts in fractions of the content: 40 + 0.25 x 320 = 120 and 40 + 0.75 x 320 =
  // 280 across, 30 + 0.1 x 180 = 48 down.
  const cursorPlaces = [[120, 48], [280, 48]]
  expect([0, 29, 30, 44].map((index) => cursorPlaces.map(([x, y]) => film[index].at(x, y)))).toEqual([[BLUE, BLACK], [BLUE, BLACK], [BLACK, BLUE], [BLACK, BLUE]])
  // This point lies in the margin, and at frame 45 the zoomed content covers it.
  expect([film[44].at(10, 10), film[45].at(10, 10)]).toEqual([RED, BLACK])

  expect(reports.every(({ sessionId }) => sessionId === 'film')).toBe(true)
  // Progress may stand still but never fall: the list must equal its own sorted copy.
  expect(reports.map(({ percentage }) => percentage)).toEqual(reports.map(({ percentage }) => percentage).sort((a, b) => a - b))
  expect(reports.at(-1)).toMatchObject({ stage: 'finalizing', backend, percentage: 99 })
  // The finished film lies in the temporary folder and is the page's to delete; left there, it
  // would fail afterEach.
  await deleteExportTemp(answer.tempPath!)
})

/** Copies or makes a recording that compositors cannot read. */
function makeWebm(name: string, ...args: string[]): string {
  // The result is VP8 in WebM, which fails both the codec and the container test of the source
  // proxy. It needs its own approval, as the export declines a path that is not approved.
  const path = join(userDataDir, name)
  execFileSync('ffmpeg', ['-v', 'error', ...args, '-an', '-c:v', 'libvpx', '-deadline', 'realtime', '-b:v', '2M', path])
  approveMediaPath(path)
  return path
}
/**
 * Recording time 1500 to 2500 ms, thus frames 45 to 74 at 30 a second. A start other than 0 shows
 * whether a copy keeps its time.
 */
const lastSecond = [{ sourceStartMs: 1500, sourceEndMs: 2500, outputStartMs: 0, outputEndMs: 1000, speed: 1 }]

test('a crop fills the content, and a recording of another kind is copied first', async () => {
  const answer = await exportLayout('crop', {
    inputPath: makeWebm('other.webm', '-i', recording), sourceCropX: 0, sourceCropY: 0, sourceCropWidth: 160, sourceCropHeight: 180, timelineSegments: lastSecond,
  })
  expect(answer).toMatchObject({ success: true, metrics: { staticAssetExecMs: expect.any(Number) } })
  const film = pictures(answer.tempPath!)
  // Half of the squares are twice as wide.
  expect([0, 29].map((index) => film[index].number({ ...contentArea, width: 640 }))).toEqual([45, 74])
  await deleteExportTemp(answer.tempPath!)
})

test('so is a webcam of another kind, which keeps its time', async () => {
  // It turns from black to blue after two seconds.
  const webcamInputPath = makeWebm('webcam.webm', '-f', 'lavfi', '-i', 'color=black:s=64x48:r=30:d=2', '-f', 'lavfi', '-i', 'color=blue:s=64x48:r=30:d=1', '-filter_complex', 'concat')
  // The film lasts one second, but the copy must reach 2.5 seconds into the webcam's time. A copy
  // cut to the film's own length would never get to the blue part.
  const answer = await exportLayout('webcam', { webcamInputPath, webcamLeft: 360, webcamTop: 200, webcamSize: 40, timelineSegments: lastSecond })
  expect(answer).toMatchObject({ success: true, metrics: { staticAssetExecMs: expect.any(Number) } })
  const film = pictures(answer.tempPath!)
  // The middle of the webcam's square, which is 40 wide from 360, 200. Film frame 0 stands at 1.5
  // seconds of webcam time and frame 29 at about 2.47.
  expect([0, 29].map((index) => film[index].at(380, 220))).toEqual([BLACK, BLUE])
  await deleteExportTemp(answer.tempPath!)
})

test('a recording that players turn is turned before a compositor reads it', async () => {
  // It is an MP4 already, so neither its container nor a missing copy step would give it away;
  // only the turn calls for one. The numbers can be read at the usual place only if the picture
  // stands upright.
  const turned = await makeTurnedVideo('turned-1s.mp4', { seconds: 1, sound: false })
  approveMediaPath(turned)
  const answer = await exportLayout('turned', { inputPath: turned })
  expect(answer).toMatchObject({ success: true, metrics: { staticAssetExecMs: expect.any(Number) } })
  const film = pictures(answer.tempPath!)
  expect([0, 29].map((index) => film[index].number(contentArea))).toEqual([0, 29])
  await deleteExportTemp(answer.tempPath!)
})

/**
 * FFmpeg alone draws no cursor. With one in the request there is no further way after the Windows
 * exporter, so its failure reaches the page as an error.
 */
const seenCursor = { cursorTelemetry: [{ timeMs: 1000, cx: 0.5, cy: 0.1 }], ...blueCursor() }
/**
 * The one fallback is the step from the CUDA compositor to the Windows exporter.
 */
const byWindowsGpu = { success: true, encoderName: 'windows-d3d11-compositor', metrics: { fallbackChunkCount: 1 } }

/** Where what stopped compositors have said is kept, of the last runs only. */
function keptDiagnostics(): string[] {
  const kept = readdirSync(join(userDataDir, 'native-export-diagnostics'))
  // The files of one run share what stands before the first dash, so the set counts runs and not
  // files.
  expect(new Set(kept.map((name) => name.split('-')[0])).size).toBeLessThanOrEqual(20)
  return kept
}

// The session's id tells the stand-ins what goes wrong.
test.each<[sessionId: string, answer: object, values?: Partial<StaticLayoutExportRequest>, limits?: Partial<typeof stallLimits>]>([
  ['cuda-tears-lines', { success: true, encoderName: 'nvidia-cuda-compositor', metrics: { fallbackChunkCount: 0 } }],
  ['cuda-fails', byWindowsGpu],
  ['cuda-says-nothing', byWindowsGpu],
  ['cuda-makes-no-file', byWindowsGpu],
  ['cuda-truncates', byWindowsGpu],
  ['cuda-stops-early', byWindowsGpu],
  ['cuda-hangs', byWindowsGpu, {}, { cuda: 500 }],
  ['cuda-fails.windows-truncates', { success: true, encoderName: 'static-layout-h264-nvenc', metrics: { fallbackChunkCount: 2, chunks: [{ backend: 'cuda-overlay' }] } }],
  ['cuda-fails.windows-fails', { success: false, error: 'There is no such card' }, seenCursor],
  ['cuda-fails.windows-says-nothing', { success: false, error: 'Experimental Windows GPU exporter exited with code 0' }, seenCursor],
  ['cuda-fails.windows-stops-early', { success: false, error: 'Native video output is invalid: video frames 15 below expected minimum 28' }, seenCursor],
  ['cuda-fails.windows-hangs', { success: false, error: 'Experimental Windows GPU exporter stalled for 500ms without progress' }, seenCursor, { windows: 500 }],
])('whatever a compositor does wrong, the next way makes the whole film or the page is told: %s', async (sessionId, expected, values, limits) => {
  // The object is changed in place because the mocked functions hold on to it. A row without
  // limits gets the full minute, and one that hangs gets 500 ms, so that the test need not wait.
  Object.assign(stallLimits, { cuda: 60_000, windows: 60_000 }, limits)
  // Runs after a failed test as well, so a short limit cannot leak into the next one.
  onTestFinished(() => void Object.assign(stallLimits, { cuda: 60_000, windows: 60_000 }))
  const answer = await exportLayout(sessionId, { experimentalNvidiaCudaExport: true, ...values })
  expect(answer).toMatchObject(expected)
  if (answer.success) {
    // The whole second must be there, 30 frames, whichever way made it in the end.
    expect(probe(answer.tempPath!).video.nb_read_frames).toBe('30')
    await deleteExportTemp(answer.tempPath!)
  }
  const kept = keptDiagnostics()
  // The progress read from the compositor must get to the film's last frame, 30.
  if (sessionId === 'cuda-tears-lines') expect(Math.max(...reports.map(({ currentFrame }) => currentFrame))).toBe(30)
  if (sessionId === 'cuda-hangs') {
    // Found by its ending, as the first part of the name differs from run to run.
    const manifest = kept.find((name) => name.endsWith('-cuda-hangs.manifest.json'))!
    // The stall limit must end a silent compositor by force, and the manifest must tell so, with
    // no summary because none came.
    expect(JSON.parse(readFileSync(join(userDataDir, 'native-export-diagnostics', manifest), 'utf8'))).toMatchObject({ timedOut: true, signal: 'SIGKILL', summary: null })
  }
})

test.each([
  ['before anything has begun', 'early', null],
  ['while the recording is copied', 'slow-source', 'source-proxy.mp4'],
  ['while the webcam is copied', 'slow-webcam', 'webcam-proxy.mp4'],
  ['while the CUDA compositor works', 'cuda-hangs', '--duration-sec'],
  ['while the Windows GPU exporter works', 'cuda-fails.windows-hangs', '--seconds'],
  ['while the sound is added', 'slow-sound', 'slow-sound-final.mp4'],
])('a cancel %s ends at once and leaves nothing', async (_when, sessionId, sign) => {
  // Motion JPEG in AVI, which is neither MP4 nor MOV, so whichever of the two is used has to be
  // copied first.
  const webcam = join(userDataDir, 'webcam.avi')
  const raw = join(userDataDir, 'raw.avi')
  for (const path of [webcam, raw]) {
    // Both files lie outside the temporary folder and outlive a test, so only the first case makes
    // them.
    if (!existsSync(path)) execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=s=64x48:d=1', '-c:v', 'mjpeg', path])
    approveMediaPath(path)
  }
  // Not awaited yet: the cancel has to come while this is under way.
  const exporting = exportLayout(sessionId, {
    experimentalNvidiaCudaExport: true,
    ...(sessionId === 'slow-source' && { inputPath: raw }), ...(sessionId === 'slow-webcam' && { webcamInputPath: webcam, webcamSize: 20 }),
    audioOptions: { audioMode: 'copy-source', audioSourcePath: recording },
  })
  // Waits for a command that holds both the session id and the sign of the step, so the cancel
  // hits that very step. Without a sign it is sent straight after the request.
  if (sign) await eventually(() => expect(isRunning(sessionId, sign)).toBe(true))
  expect(await ask(operations.nativeStaticLayoutExportCancel, sessionId)).toEqual({ success: true })
  // The cancelled export answers with an error of its own and does not reject, and no compositor's
  // failure takes its place.
  expect(await exporting).toEqual({ success: false, error: 'Native static layout export was cancelled' })
  // Asked only after the export has answered: by then no program of this session may still run.
  expect(isRunning(sessionId)).toBe(false)
})

test('a page that closes ends its export, and its background goes', async () => {
  // Earlier exports left their listeners here, so without this the first entry would belong to an
  // export long finished.
  pageEnds.length = 0
  const backgroundImagePath = join(await createExportFolder(), 'background.png')
  writeFileSync(backgroundImagePath, PNG.sync.write(new PNG({ width: 16, height: 16 })))
  // Registered as a temporary file of the export, besides being approved for reading, so that it
  // goes together with its folder.
  registerExportTemp(backgroundImagePath)
  approveMediaPath(backgroundImagePath)
  const exporting = exportLayout('windows-hangs', { backgroundImagePath })
  await eventually(() => expect(isRunning('windows-hangs', '--seconds')).toBe(true))
  // Stands for the page closing; the compositor hangs, so nothing else would end the export so
  // soon.
  pageEnds[0]()
  expect(await exporting).toMatchObject({ success: false })
  // The folder may go a little after the answer, hence the repeated look.
  await eventually(() => expect(temporaryFiles()).toEqual([]))
})

test('FFmpeg alone lays a plain layout over its background, in pieces where the card has too little memory', async () => {
  // Switches off both compositors, since the CUDA one is skipped too when this flag is not true.
  const plain = { experimentalWindowsGpuCompositor: false }
  const rounded = await exportLayout('rounded', { ...plain, borderRadius: 40, shadowIntensity: 0.2 })
  expect(rounded).toMatchObject({ success: true, encoderName: 'static-layout-h264-nvenc', metrics: { chunks: [{ backend: 'cuda-static-composite' }] } })
  const film = pictures(rounded.tempPath!)
  expect(film).toHaveLength(30)
  // The last frame's number, the background in the corner, and the black of the recording 5 pixels
  // below the content's top edge.
  expect([film[29].number(contentArea), film[0].at(2, 2), film[0].at(200, 35)]).toEqual([29, RED, BLACK])
  // The shadow fades out, and no box shows around it.
  const [far, near, nearest] = [4, 22, 39].map((x) => film[0].red(x, 120))
  // All three points lie left of the content at half its height. At 4 and at 22 pixels the red
  // must still be about 170, so the shadow has no visible border; at 39, next to the content's
  // edge, it must be darker by more than 10.
  expect([Math.abs(far - 0xaa) < 5, Math.abs(near - far) < 5, nearest < far - 10]).toEqual([true, true, true])
  await deleteExportTemp(rounded.tempPath!)

  const pieces = await exportLayout('lacks-memory', { ...plain, durationSec: 2.5, chunkDurationSec: 1 })
  // 2.5 seconds in pieces of 1 make three. One fallback is counted, though all three pieces name
  // the overlay as their backend.
  expect(pieces).toMatchObject({ success: true, encoderName: 'chunked-h264-nvenc', metrics: { chunkCount: 3, fallbackChunkCount: 1 } })
  expect(pieces.metrics!.chunks.map(({ startSec, durationSec, backend }) => [startSec, durationSec, backend])).toEqual([[0, 1, 'cuda-overlay'], [1, 1, 'cuda-overlay'], [2, 0.5, 'cuda-overlay']])
  const joined = pictures(pieces.tempPath!)
  // Frames 29 and 30, and 59 and 60, lie on either side of a join, where a lost or doubled frame
  // would shift the number. The last of 75 frames is 74.
  expect([0, 29, 30, 59, 60, 74].map((index) => joined[index].number(contentArea))).toEqual([0, 29, 30, 59, 60, 74])
  expect(joined[0].at(2, 2)).toBe(RED)
  await deleteExportTemp(pieces.tempPath!)
})

// That nothing is written is checked by afterEach, which finds the temporary folder empty. This
// test has to stay the last one: it changes PATH and the platform, and nothing puts them back
// before afterAll.
test('what cannot be made is declined before anything is written', async () => {
  const without = { experimentalWindowsGpuCompositor: false }
  // The message must match exactly, so the order of the checks counts too: a missing file with an
  // odd width is told as a file that is not approved.
  for (const [values, error] of [
    [{ width: 401 }, 'Native static layout export requires even output dimensions'],
    [{ durationSec: 0 }, 'Native static layout export requires a positive duration'],
    [{ durationSec: NaN }, 'Native static layout export requires a positive duration'],
    [{ inputPath: join(userDataDir, 'missing.mp4'), width: 401 }, 'Native input is not an approved readable media file'],
    [{ inputPath: ' ' }, 'Native input requires a file path'],
    [{ cursorTelemetryPath: '/etc/passwd' }, 'Native cursor telemetry is not approved for local reads'],
    [{ sessionId: '../film' }, 'The session id is no plain file name: ../film'],
    [{ ...without, webcamInputPath: recording }, 'Native webcam overlay requires the Windows GPU compositor'],
    [{ ...without, zoomTelemetry: [{ timeMs: 0, scale: 1, x: 0, y: 0 }] }, 'Native zoom telemetry requires the Windows GPU compositor'],
    [{ ...without, timelineSegments: [{ sourceStartMs: 0, sourceEndMs: 1000, outputStartMs: 0, outputEndMs: 1000, speed: 1 }] }, 'Native timeline-map export requires the Windows GPU compositor'],
    [{ ...without, sourceCropX: 0, sourceCropY: 0, sourceCropWidth: 100, sourceCropHeight: 100 }, 'Native crop export requires a GPU compositor backend'],
    [{ ...without, ...seenCursor }, 'Native cursor overlay requires a GPU compositor backend'],
  ] as const) expect(await exportLayout('declined', values as Partial<StaticLayoutExportRequest>)).toEqual({ success: false, error })

  // The real FFmpeg finds no card here.
  vi.stubEnv('PATH', process.env.PATH!.split(delimiter).slice(1).join(delimiter))
  // Off Windows firstOf finds no compositor, so only FFmpeg with a CUDA device would be left.
  Object.defineProperty(process, 'platform', { value: 'linux' })
  // The spy has counted since beforeAll, so only a count taken just before the request can be
  // compared; the same count afterwards means that the declined export logged nothing.
  const spawned = vi.mocked(console.log).mock.calls.length
  expect(await exportLayout('nowhere')).toEqual({ success: false, error: 'This machine has neither a GPU compositor nor a CUDA device' })
  expect(vi.mocked(console.log).mock.calls).toHaveLength(spawned)
})
