/*
 * Checks the rules behind static layout exports without making a film: the tables and command
 * lines handed to the compositors and FFmpeg, the rounded mask, the reading of progress, the
 * checks on finished films, and the choice of a compositor. Most expectations are exact texts, so
 * a changed order, rounding or separator fails a test. The tests share one base request, which
 * they extend by spreading, and the platform and environment are put back after each of them.
 */
import { userDataDir } from '../../../testing/own-user-data'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { StaticLayoutExportRequest } from '../../../bridge/static-layout-records'
import type { Desktop } from '../../../desktop/desktop'
import { inputOf } from '../../media/ffmpeg'
import { useDesktop } from '../../running-desktop'
import { buildCudaCompositorArgs, buildWindowsGpuCompositorArgs, hexColorToYuv } from './compositor-args'
import { timelineMap, writeCudaCursorInputs, writeWindowsGpuInputs } from './compositor-inputs'
import { parseCompositorProgressLine } from './compositor-progress'
import { planStaticLayoutChunks } from './ffmpeg-layout'
import { buildCudaOverlayArgs, buildCudaScaleCpuPadArgs, concatListLine } from './ffmpeg-layout-args'
import { cudaStallLimitMs, getCudaCandidateSkipReason, isCudaVideoOnly, readNativeExportCapabilities, windowsStallLimitMs } from './gpu-compositors'
import { drawLayoutMask } from './layout-mask'
import { isH264, proxyBitrate } from './source-proxies'
import { validateCudaCompositorSummary, validateVideoStreamStats, validateWindowsGpuSummary } from './video-checks'

const realPlatform = process.platform
/**
 * process.platform cannot be assigned to, but it can be redefined. Giving only the value leaves it
 * configurable, so it can be set again and restored.
 */
const runOn = (platform: NodeJS.Platform) => Object.defineProperty(process, 'platform', { value: platform })
// Without this, a platform or switch set by one test would decide the outcome of the next.
afterEach(() => {
  runOn(realPlatform)
  vi.unstubAllEnvs()
})

/**
 * The values are picked to show rounding and tidying: 10/3 seconds has no finite decimal form, the
 * radius and frame rate are fractions, and the colour has spaces and capitals.
 */
const request: StaticLayoutExportRequest = {
  inputPath: '/in.mp4', width: 3840, height: 2160, frameRate: 29.97, bitrate: 8_000_000, encodingMode: 'balanced', durationSec: 10 / 3,
  contentWidth: 1600, contentHeight: 900, offsetX: 160, offsetY: 90, backgroundColor: ' #FFFFFF ', borderRadius: 12.25, shadowIntensity: 0.5,
}

test('compositors get the cursor, its pictures, the camera and the cuts as tables', async () => {
  // anchorY lies outside the range from 0 to 1 and comes out as 1 in both tables.
  const entry = { index: 0, x: 2, y: 2, width: 10, height: 20, anchorX: 0.1, anchorY: 2, aspectRatio: 0.5 }
  // Values out of range are pulled in: time -5 becomes 0, cx 1.2 becomes 1, type 9.6 becomes 8,
  // bounce 0 becomes 0.1 and zoom scale 0 becomes 0.01. Rows with NaN or Infinity are dropped, as
  // are atlas entries with a fractional index or no width. Zoom offsets such as -1.5 are kept as
  // they are.
  const samples: StaticLayoutExportRequest = {
    ...request,
    cursorTelemetry: [{ timeMs: -5, cx: 1.2, cy: 0.5, cursorTypeIndex: 9.6, bounceScale: 0 }, { timeMs: 100 / 3, cx: 0, cy: 0, visible: false }, { timeMs: 40, cx: NaN, cy: 0 }],
    cursorAtlasPngDataUrl: 'data:image/png;base64,QUJD',
    cursorAtlasEntries: [entry, { ...entry, index: 0.5 }, { ...entry, width: 0 }],
    zoomTelemetry: [{ timeMs: 0, scale: 0, x: -1.5, y: 2 }, { timeMs: 1, scale: 1, x: Infinity, y: 0 }],
  }
  const folder = join(userDataDir, 'inputs')
  mkdirSync(folder)
  // Swaps each path for the text of its file under the same key, so one comparison covers both the
  // names and the contents.
  const read = (files: object) => Object.fromEntries(Object.entries(files).map(([name, path]) => [name, readFileSync(path, 'utf8')]))
  // The Windows tables are comma-separated with at most six decimals, so 100/3 becomes 33.333333.
  // A cursor row ends in 1 or 0 for visible; a missing type becomes 0 and a missing bounce 1.
  expect(read(await writeWindowsGpuInputs(samples, folder))).toEqual({
    cursorTelemetryPath: '0,1,0.5,8,0.1,1\n33.333333,0,0,0,1,0', cursorAtlasPath: 'ABC', cursorAtlasMetadataPath: '0,2,2,10,20,0.1,1,0.5', zoomTelemetryPath: '0,0.01,-1.5,2',
  })
  // The same samples take another form for CUDA: JSON with unrounded times, and atlas rows split
  // by tabs with a line break at the end. No zoom file comes from this function.
  expect(read(await writeCudaCursorInputs(samples, folder))).toEqual({
    cursorTelemetryPath: `{"samples":[{"timeMs":0,"cx":1,"cy":0.5,"cursorTypeIndex":8,"bounceScale":0.1,"visible":true},{"timeMs":${100 / 3},"cx":0,"cy":0,"cursorTypeIndex":0,"bounceScale":1,"visible":false}]}`,
    cursorAtlasPath: 'ABC', cursorAtlasMetadataPath: '0\t2\t2\t10\t20\t0.1\t1\t0.5\n',
  })
  // A picture that is no PNG, base64 with a line break in it, or no picture at all leaves out both
  // the atlas and its metadata, while the other two tables are still written.
  for (const cursorAtlasPngDataUrl of ['data:image/webp;base64,QUJD', 'data:image/png;base64,QU\nJD', null]) {
    expect(Object.keys(await writeWindowsGpuInputs({ ...samples, cursorAtlasPngDataUrl }, folder))).toEqual(['zoomTelemetryPath', 'cursorTelemetryPath'])
  }
})

test('a wrong map of the cuts is refused', () => {
  const segment = (...[sourceStartMs, sourceEndMs, outputStartMs, outputEndMs, speed]: number[]) => ({ sourceStartMs, sourceEndMs, outputStartMs, outputEndMs, speed })
  // A valid start for the cases below: 1000 ms of source at speed 2 fill 500 ms of output.
  const first = segment(0, 1000, 0, 500, 2)
  // Small differences pass: the second segment starts 1 ms after the first ends, and the map ends
  // at 1501 ms for a film of 1500. The numbers are written as given, not closed up.
  expect(timelineMap({ timelineSegments: [first, segment(1000, 2000, 501, 1501, 1)], durationSec: 1.5 })).toBe('0,1000,0,500,2\n1000,2000,501,1501,1\n')
  expect(timelineMap({ durationSec: 1 })).toBeNull()
  // Each case breaks one rule after the valid first segment. A gap of 3 ms is too wide; 1000 ms at
  // speed 1.1 would last about 909 ms, not 1000; 0.4 ms of source is too short; NaN is no speed;
  // and an end at 1600 ms does not suit a film of 1500, although that segment agrees with itself.
  for (const [segments, refusal] of [
    [[segment(1000, 2000, 503, 1503, 1)], 'Native timeline map output ranges must be contiguous'],
    [[segment(1000, 2000, 500, 1500, 1.1)], 'Native timeline map segment speed does not match its output duration'],
    [[segment(1000, 1000.4, 500, 1500, 1)], 'Native timeline map contains an invalid segment'],
    [[segment(1000, 2000, 500, 1500, NaN)], 'Native timeline map contains an invalid segment'],
    [[segment(1000, 2100, 500, 1600, 1)], 'Native timeline map duration does not match the export duration'],
  ] as const) expect(() => timelineMap({ timelineSegments: [first, ...segments], durationSec: 1.5 })).toThrow(refusal)
})

test('the command lines of the compositors', () => {
  // Nearly every optional field is set, so that each optional group of arguments appears in both
  // command lines.
  const full: StaticLayoutExportRequest = {
    ...request, backgroundImagePath: '/bg.png', backgroundBlurPx: 4.5, sourceCropX: 10.4, sourceCropY: 0, sourceCropWidth: 800.5, sourceCropHeight: 450,
    webcamInputPath: '/cam.mp4', webcamLeft: 5, webcamTop: 6, webcamSize: 200, webcamRadius: 18, webcamShadowIntensity: 2, webcamTimeOffsetMs: -40.5,
    cursorTelemetryPath: '/cursor', cursorAtlasPath: '/atlas.png', cursorAtlasMetadataPath: '/atlas', cursorSize: 46.2, zoomTelemetryPath: '/zoom', timelineMapPath: '/map',
  }
  // Both programs get the crop in the same words and whole pixels: 10.4 becomes 10 and 800.5
  // becomes 801. The blur stays a fraction.
  const crop = '--source-crop-x 10 --source-crop-y 0 --source-crop-width 801 --source-crop-height 450 --background-blur 4.5'
  // Fractions such as 29.97, 12.25 and 46.2 are kept here. Shadow 0.5 becomes 32 and shadow 2
  // becomes 64, so the strength stops at 1. The colour is passed on untrimmed, hence the double
  // spaces. The webcam is mirrored although webcamMirror is not set.
  expect(buildWindowsGpuCompositorArgs(full, '/out.mp4').join(' ')).toBe([
    '--input /in.mp4 --output /out.mp4 --width 3840 --height 2160 --fps 29.97 --seconds 3.333333 --bitrate 8000000 --shader-composite --radius 12.25 --shadow 32',
    '--content-left 160 --content-top 90 --content-width 1600 --content-height 900 --background-color  #FFFFFF  --surface-pool-size 8 --background-image /bg.png', crop,
    '--webcam-input /cam.mp4 --webcam-left 5 --webcam-top 6 --webcam-size 200 --webcam-radius 18 --webcam-shadow 64 --webcam-time-offset-ms -40.5 --webcam-mirror',
    '--cursor-telemetry /cursor --cursor-size 46.2 --cursor-atlas /atlas.png --cursor-atlas-metadata /atlas --zoom-telemetry /zoom --timeline-map /map',
  ].join(' '))
  // CUDA gets whole numbers where Windows gets fractions: 30 frames, radius 12, cursor height 46,
  // and the bit rate in megabits. White turns into 235, 128, 128, the limited video range. The
  // last argument, true, is what adds --video-only.
  expect(buildCudaCompositorArgs({ ...full, webcamMirror: false }, '/out.mp4', '/work', true).join(' ')).toBe([
    `--input /in.mp4 --output /out.mp4 --work-dir ${join('/work', 'nvidia-cuda-work')} --width 3840 --height 2160 --fps 30 --bitrate-mbps 8 --encoding-mode balanced`,
    '--duration-sec 3.333333 --stream-sync --prewarm-ms 500 --content-x 160 --content-y 90 --content-width 1600 --content-height 900 --radius 12',
    '--background-y 235 --background-u 128 --background-v 128 --video-only --background-image /bg.png', crop, '--shadow-offset-y 26 --shadow-intensity-pct 50',
    '--webcam-input /cam.mp4 --webcam-x 5 --webcam-y 6 --webcam-size 200 --webcam-radius 18 --webcam-time-offset-ms -40.5 --webcam-stream',
    '--cursor-json /cursor --cursor-height 46 --cursor-style external --cursor-atlas-png /atlas.png --cursor-atlas-metadata /atlas --zoom-telemetry /zoom --timeline-map /map',
  ].join(' '))
  // A colour that is not hexadecimal falls back to the dark grey 101010, as in the FFmpeg test
  // below: 16 + 16 * 219 / 255 is 29.7, rounded to 30.
  expect(hexColorToYuv('red')).toEqual({ y: 30, u: 128, v: 128 })
})

test('FFmpeg\'s command lines for a graphics card', () => {
  // The colour has no leading # and is in capitals; the filter text shows that both are accepted.
  const job = { ...request, width: 1920, height: 1080, frameRate: 30, backgroundColor: 'AB12CD', colors: { matrix: 'bt709', range: 'tv' } }
  // Taken from inputOf itself, so these expectations do not depend on how it writes an input.
  const input = inputOf('/in.mp4').join(' ')
  // Shared by both command lines. The peak rate is 1.2 times the bit rate and the buffer 2.4
  // times: 8,000,000 gives 9,600,000 and 19,200,000.
  const encoding = '-an -r 30 -c:v h264_nvenc -preset p1 -tune ll -rc vbr -multipass disabled -rc-lookahead 0 -surfaces 32 -b:v 8000000 -maxrate 9600000 -bufsize 19200000'
  // Here the pictures stay on the card: the background is uploaded once converted, and
  // overlay_cuda joins the two. If the recording ends early its last picture is repeated, and trim
  // ends the chunk at 10 seconds.
  expect(buildCudaOverlayArgs(job, { startSec: 240, durationSec: 10 }, '/out.mp4').join(' ')).toBe([
    `-y -hide_banner -loglevel error -ss 240.000 -t 10.000 -hwaccel cuda -hwaccel_output_format cuda ${input} -filter_complex`,
    'color=c=0xab12cd:s=1920x1080:r=30:d=10.000,format=rgb24,scale=out_color_matrix=bt709:out_range=tv,format=nv12,hwupload_cuda[bg];' +
      '[0:v]scale_cuda=w=1600:h=900:format=nv12,fps=30[fg];' +
      '[bg][fg]overlay_cuda=160:90:shortest=0:repeatlast=1:eof_action=repeat,trim=duration=10.000,setpts=PTS-STARTPTS,setparams=colorspace=bt709:range=tv[out]',
    '-map [out]', encoding, '-movflags +faststart /out.mp4',
  ].join(' '))
  // In this variant the card only decodes and scales; hwdownload fetches the pictures, since the
  // plain overlay filter works in main memory. A start of 0 leaves out -ss.
  expect(buildCudaScaleCpuPadArgs({ ...job, backgroundColor: 'red' }, { startSec: 0, durationSec: 10 }, '/out.mp4').join(' ')).toBe([
    `-y -hide_banner -loglevel error -t 10.000 -hwaccel cuda -hwaccel_output_format cuda ${input} -filter_complex`,
    'color=c=0x101010:s=1920x1080:r=30:d=10.000,format=rgb24,scale=out_color_matrix=bt709:out_range=tv,format=nv12[bg];' +
      '[0:v]scale_cuda=w=1600:h=900:format=nv12:passthrough=0,hwdownload,format=nv12,fps=30[fg];' +
      '[bg][fg]overlay=x=160:y=90:format=yuv420,trim=duration=10.000,setpts=PTS-STARTPTS,setparams=colorspace=bt709:range=tv[out]',
    '-map [out]', encoding, '-pix_fmt yuv420p -movflags +faststart /out.mp4',
  ].join(' '))
  // Backslashes become slashes. A quote inside the name closes the quoted text, follows as an
  // escaped quote, and opens the text again.
  expect(concatListLine('C:\\Ann\'s\\chunk-0000.mp4')).toBe("file 'C:/Ann'\\''s/chunk-0000.mp4'")
  // The last chunk takes what is left over: 250 is 120, 120 and 10.
  expect(planStaticLayoutChunks(250)).toEqual([{ startSec: 0, durationSec: 120 }, { startSec: 120, durationSec: 120 }, { startSec: 240, durationSec: 10 }])
  // Chunks of 0.2 seconds would cut 2.5 seconds into 13 parts. Three parts show that too short a
  // length is raised.
  expect(planStaticLayoutChunks(2.5, 0.2)).toHaveLength(3)
})

test('the mask covers the rounded shape, with soft edges', () => {
  // Checks the header of the binary greyscale picture and returns only the bytes after it, one per
  // pixel, row by row.
  const mask = (width: number, height: number, radius: number) => {
    const file = drawLayoutMask(width, height, radius)
    const header = `P5\n${width} ${height}\n255\n`
    expect(file.subarray(0, header.length).toString()).toBe(header)
    return file.subarray(header.length)
  }
  // A radius of half a pixel rounds nothing away, so even the corner pixels are fully covered.
  expect(mask(4, 4, 0.5).equals(Buffer.alloc(16, 255))).toBe(true)
  const rounded = mask(200, 100, 20)
  // A pixel lies at row * width + column. Three corners are empty, while the centre and the middle
  // of the left edge are full, so only the corners are cut.
  expect([rounded[0], rounded[199], rounded[99 * 200], rounded[50 * 200 + 100], rounded[50 * 200]]).toEqual([0, 0, 0, 255, 255])
  // The soft edge has just three steps between empty and full, the quarters of 255 after rounding:
  // 64, 128 and 191.
  expect(new Set(rounded)).toEqual(new Set([0, 64, 128, 191, 255]))
  // A radius cannot exceed half the shorter side, so 80 on a height of 100 acts as 50.
  expect(mask(200, 100, 80).equals(mask(200, 100, 50))).toBe(true)
})

test('reports of progress are read for what is whole in them', () => {
  // Numbers may come as text, and values are pulled into range: 140 percent becomes 100, frame
  // -1.5 becomes 0 and a total of 0.5 becomes 1. An unknown stage or a negative speed is dropped
  // without losing the report. A total of 0, broken JSON or a line without the prefix gives null.
  for (const [line, progress] of [
    ['PROGRESS {"currentFrame":"12","totalFrames":"100","percentage":140,"stage":"encoding","instantFps":-1,"intervalMs":5}', { currentFrame: 12, totalFrames: 100, percentage: 100, intervalMs: 5 }],
    [' PROGRESS {"currentFrame":-1.5,"totalFrames":0.5,"percentage":0,"stage":"preparing"} ', { currentFrame: 0, totalFrames: 1, percentage: 0, stage: 'preparing' }],
    ['PROGRESS {"currentFrame":1,"totalFrames":0,"percentage":1}', null],
    ['PROGRESS {"currentFrame":1', null],
    ['frame 1 of 10', null],
  ] as const) expect(parseCompositorProgressLine(line), line).toEqual(progress)
})

test('films that lack frames or length are found out', () => {
  const tenSeconds = { durationSec: 10, targetFrames: 300 }
  // 284 frames fall one short of 95 percent of 300, and 9.4 seconds are too far from 10. Both
  // faults are listed, not just the first.
  expect(validateVideoStreamStats({ frameCount: 284, durationSec: 9.4 }, tenSeconds))
    .toEqual(['video frames 284 below expected minimum 285', 'video stream duration 9.400s differs from expected 10.000s'])
  expect(validateVideoStreamStats({ frameCount: null, durationSec: null }, tenSeconds)).toEqual(['missing video frame count', 'missing video stream duration'])
  // The allowed difference grows with the length: 2 seconds pass in a film of 200, while 0.6 was
  // too much in one of 10.
  expect(validateVideoStreamStats({ frameCount: 6000, durationSec: 198 }, { durationSec: 200, targetFrames: 6000 })).toEqual([])
  // A frame count given as text is accepted, and mediaMs serves as the length: 9.5 seconds still
  // pass for 10.
  expect(validateWindowsGpuSummary({ frames: '300', mediaMs: 9500 }, tenSeconds)).toEqual([])
  expect(validateWindowsGpuSummary({ seconds: 9, frames: '' }, tenSeconds)).toEqual(['missing Windows GPU frame count', 'Windows GPU duration 9.000s differs from expected 10.000s'])
  // The smallest summary that passes with sound expected: the native frame count, a selection by
  // timestamp, and probes of both the picture and the sound.
  const summary = { nativeSummary: { frames: '300', selectionStage: 'by-PTS' }, outputVideo: { nb_frames: '300', duration: '10.0' }, outputAudio: { duration: 10 } }
  expect(validateCudaCompositorSummary(summary, tenSeconds, true)).toEqual([])
  // With sound expected, the lack of timestamp alignment and of an audio stream count as faults
  // too, and all four are reported at once.
  expect(validateCudaCompositorSummary({ nativeSummary: {} }, tenSeconds, true)).toEqual([
    'missing output video probe', 'CUDA timeline mode is not timestamp-aligned for audio export', 'missing output audio stream', 'missing native frame count',
  ])
})

test('which recordings need a copy first, and how good it is', () => {
  // The name is found in several spellings but only as a word of its own, so xh264y does not
  // count.
  expect(['h264 (High) (avc1 / 0x31637661)', 'H.264', 'MPEG-4 AVC', 'hevc (Main)', 'vp8', 'xh264y'].map(isH264)).toEqual([true, true, true, false, false, false])
  // The copy gets a higher rate than the film's 10 megabits, which leaves room for the second
  // encoding.
  expect(proxyBitrate({ bitrate: 10_000_000, frameRate: 30 }, 1920, 1080)).toBe(24_000_000)
  // This has 32 times as many pixels per second as the line above, yet the rate grows only to 80
  // megabits and not in proportion.
  expect(proxyBitrate({ bitrate: 10_000_000, frameRate: 60 }, 7680, 4320)).toBe(80_000_000)
})

test('the CUDA compositor is offered and used where it can run and was asked for', async () => {
  const script = join(userDataDir, 'run-mp4-pipeline.mjs')
  // An empty file will do, because the test only needs the script to be found, not run.
  writeFileSync(script, '')
  const devices = (...list: object[]) => useDesktop({ describeGraphics: async () => ({ info: { devices: list } }) } as unknown as Desktop)
  const copied = { audioMode: 'copy-source' } as const
  const optedIn = { experimentalWindowsGpuCompositor: true, experimentalNvidiaCudaExport: true, audioOptions: copied }
  // Without the user's own choice, only the environment switch can turn CUDA on for this request.
  const forced = { ...optedIn, experimentalNvidiaCudaExport: false }
  const nvidia = { vendorId: ' 0x10DE ' }
  type Case = [platform: NodeJS.Platform, cudaSwitch: string, device: object | null, hasScript: boolean, capability: string | null, optedIn: string | null, forced: string | null]
  // The last three columns are the reasons for the general offer, for a user who opted in, and for
  // a request that relies on the switch; null means that nothing stands in the way. Switch 0
  // overrules the user. With switch 1, copied sound is refused even after opting in. NVIDIA is
  // recognised by vendor id or by name, but nvidiax is no match. A failed probe withdraws the
  // offer, yet does not stop a user who opted in.
  const cases: Case[] = [
    ['darwin', '1', nvidia, true, 'not-windows', 'not-windows', 'not-windows'],
    ['win32', '', nvidia, true, null, null, 'env-disabled'],
    ['win32', '0', nvidia, true, 'env-disabled', 'env-disabled', 'env-disabled'],
    ['win32', '1', { deviceString: 'NVIDIA GeForce' }, true, null, 'audio-mode:copy-source', 'audio-mode:copy-source'],
    ['win32', '', { vendorId: 0x8086, vendorString: 'nvidiax' }, true, 'nvidia-gpu-unavailable', 'nvidia-gpu-unavailable', 'env-disabled'],
    ['win32', '', null, true, 'nvidia-gpu-probe-unavailable', null, 'env-disabled'],
    ['win32', '', nvidia, false, 'cuda-wrapper-unavailable', 'cuda-wrapper-unavailable', 'env-disabled'],
  ]
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  for (const [platform, cudaSwitch, device, hasScript, capability, whenOptedIn, whenForced] of cases) {
    runOn(platform)
    vi.stubEnv('TAVRIX_EXPERIMENTAL_NVIDIA_CUDA_EXPORT', cudaSwitch)
    vi.stubEnv('TAVRIX_NVIDIA_CUDA_EXPORT_SCRIPT', hasScript ? script : '')
    // A probe that throws is a case of its own, kept apart from a probe that finds no NVIDIA card.
    if (device) devices(device)
    else useDesktop({ describeGraphics: async () => { throw new Error('No graphics') } } as unknown as Desktop)
    const { nvidiaCuda } = await readNativeExportCapabilities()
    const found = [nvidiaCuda.skipReason, await getCudaCandidateSkipReason(optedIn), await getCudaCandidateSkipReason(forced)]
    expect(found, `${platform} ${cudaSwitch} ${JSON.stringify(device)} ${hasScript}`).toEqual([capability, whenOptedIn, whenForced])
    expect(nvidiaCuda.available).toBe(capability === null)
  }
  // The last row is still in force: Windows, an NVIDIA card and no script.
  vi.stubEnv('TAVRIX_EXPERIMENTAL_NVIDIA_CUDA_EXPORT', '1')
  expect(isCudaVideoOnly(optedIn)).toBe(false)
  vi.stubEnv('TAVRIX_NVIDIA_CUDA_FORCE_VIDEO_ONLY', '1')
  // Forcing video only lifts the refusal of copied sound. The null does not mean that a script was
  // found; mayUseCuda looks for it separately.
  expect([isCudaVideoOnly(forced), await getCudaCandidateSkipReason(forced)]).toEqual([true, null])
})

// Small limits are raised to 10 seconds, so 5000 becomes 10,000, and fractions are rounded. Off
// and 0 switch the limit off, shown as null, while text that is no finite number gives the default
// of 120,000.
test.each([['5000', 10_000], ['Off', null], [' 0 ', null], ['abc', 120_000], ['', 120_000], ['30000.4', 30_000], ['Infinity', 120_000]])('a stall limit of "%s" is %s', (setting, limitMs) => {
  // Both variables get the same setting, because the two limits are read from different names but
  // must follow the same rules.
  vi.stubEnv('TAVRIX_NATIVE_GPU_STALL_TIMEOUT_MS', setting)
  vi.stubEnv('TAVRIX_NVIDIA_CUDA_AUTO_STALL_TIMEOUT_MS', setting)
  expect([windowsStallLimitMs(), cudaStallLimitMs()]).toEqual([limitMs, limitMs])
})
