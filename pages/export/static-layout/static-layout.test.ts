/*
 * Pins down by hand-reckoned numbers what a static-layout export tells a compositor: whether it
 * can show the film at all, where each stretch plays, which even size the video gets, and where
 * camera and cursor stand. Edits travel the same road in these tests: computeSegments takes out
 * the cuts, splitBySpeed adds the speeds, and the resulting pieces go to the function under test.
 * The extension host is shared by the tests, so a change to it has to be undone.
 */
import { afterAll, expect, test, vi } from 'vitest'
import type { StaticLayoutCursorSample } from '../../../bridge/static-layout-records'
import { extensionHost } from '../../extensions/extension-host'
import { defaultAvatarOverlay, defaultWebcamSettings } from '../../model/bubble'
import type { EditorState } from '../../model/editor-state'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import type { SourceMs } from '../../model/time'
import { sceneProjectOf } from '../../render/scene/project'
import { layoutScene, type SceneProject } from '../../render/scene/scene'
import { computeSegments, splitBySpeed } from '../output-grid'
import { evenContentBox, fitEvenContentSize } from './content-box'
import { followMoves, pushCursorFrame } from './filmed-moves'
import { getNativeStaticLayoutSkipReasons, type LayoutToCheck } from './skip-reasons'
import { buildTimelineMap, needsTimelineMap } from './timeline-map'

// Imports are evaluated before this line, so the stub serves what reads window later, when
// projects are made and tests run.
vi.stubGlobal('window', { appApi: {} })
afterAll(() => vi.unstubAllGlobals())

const cursorTelemetry = [{ timeMs: 0 as SourceMs, cx: 0.2, cy: 0.2 }]
/**
 * Normalizing fills in whatever a case leaves out, so a case names just the settings that it is
 * about.
 */
const projectOf = (state: Partial<EditorState> = {}): SceneProject => sceneProjectOf(normalizeEditorState(state), { cursorTelemetry })
/**
 * Thirty seconds without cuts or speeds: one piece from 0 at speed 1, which needs no timeline map.
 */
const whole = splitBySpeed(computeSegments(30))

test('a film that a compositor cannot show in full names each reason', () => {
  // The film that has no reason against it. Each case is spread over it one level deep, so a case
  // that changes the project has to bring a whole one.
  const plain: LayoutToCheck = { project: projectOf(), videoUrl: '/tmp/take.mp4', width: 1920, height: 1080, pieces: whole, tailSec: 0, firstStampSec: 0, experimentalNativeExport: true }
  const zoomed = projectOf({ zoomRegions: [{ id: 'zoom-1', startMs: 1000, endMs: 3000, depth: 2, focus: { cx: 0.5, cy: 0.5 } }] as never })
  const webcam = { ...defaultWebcamSettings, enabled: true, sourcePath: '/tmp/face.mp4' }
  // Leaves 0 to 1 s and 2 to 30 s. Two pieces can't be played without a timeline map, which is
  // what the case without the experimental export trips over.
  const cut = splitBySpeed(computeSegments(30, [{ startMs: 1000, endMs: 2000 }]))
  // Pairs of a change and the reasons expected for it. Neighbours show where a limit lies: a
  // ripple counts only while the cursor is shown, and a webcam passes beside a zoom once it
  // doesn't react to it. The speed of 0.2 is below the 0.25 that a timeline map accepts.
  const cases: [Partial<LayoutToCheck>, string[]][] = [
    [{}, []],
    [{ project: { ...zoomed, webcam: { ...webcam, reactToZoom: false } }, pieces: cut }, []],
    [{ width: 1001, tailSec: 3 }, ['odd-output-dimensions', 'audio-runs-past-video']],
    [{ firstStampSec: 10 }, ['recording-begins-late']],
    [{ videoUrl: 'blob:take' }, ['missing-source-path']],
    [{ project: projectOf({ wallpaper: '/wallpapers/waves.mp4' }) }, ['unsupported-background-video']],
    [{ project: projectOf({ cursorClickEffect: 'ripple' }) }, ['unsupported-cursor-click-effect']],
    [{ project: projectOf({ cursorClickEffect: 'ripple', showCursor: false }) }, []],
    [{ project: zoomed, pieces: cut, experimentalNativeExport: false }, ['native-timeline-requires-windows-gpu', 'native-zoom-requires-windows-gpu']],
    [{ pieces: splitBySpeed(computeSegments(30), [{ startMs: 0, endMs: 1000, speed: 0.2 }]) }, ['unsupported-native-speed-timeline']],
    [{ project: { ...projectOf(), annotationRegions: [{}] as never, autoCaptions: [{}] as never, autoCaptionSettings: { enabled: true } as never } }, ['unsupported-annotation-overlay', 'unsupported-caption-overlay']],
    [{ project: { ...zoomed, webcam: { ...webcam, cropRegion: { x: 0, y: 0, width: 0.5, height: 1 } } } }, ['unsupported-webcam-crop', 'unsupported-webcam-zoom']],
    [{ project: { ...projectOf(), webcam: { ...webcam, sourcePath: 'blob:face' } } }, ['unsupported-webcam-source']],
    [{ project: { ...projectOf({ frame: 'macbook' }), avatar: { ...defaultAvatarOverlay, enabled: true } } }, ['unsupported-avatar-overlay', 'unsupported-frame-overlay']],
    [{ project: { ...projectOf(), clipLooks: { ...projectOf().clipLooks, isEmpty: false } } }, ['unsupported-clip-looks']],
  ]
  // toEqual compares arrays in order, so the order of the reasons is fixed here too.
  for (const [values, reasons] of cases) expect(getNativeStaticLayoutSkipReasons({ ...plain, ...values })).toEqual(reasons)
  // An effect counts even though it draws nothing and returns false: being registered is enough.
  // It is popped afterwards, because the plain film would otherwise keep this reason.
  extensionHost.cursorEffects.push({ extensionId: 'ripples', effect: () => false })
  expect(getNativeStaticLayoutSkipReasons(plain)).toEqual(['unsupported-extension-drawing'])
  extensionHost.cursorEffects.pop()
})

test('cuts and speeds become a map without gaps; a recording that only ends early needs none', () => {
  // The ten seconds at double speed fill five seconds of film, so the last stretch plays from 15
  // 000 to 25 000 ms.
  const map = buildTimelineMap(splitBySpeed(computeSegments(30), [{ startMs: 10_000, endMs: 20_000, speed: 2 }]))
  // Object.values follows the order in which buildTimelineMap writes its fields: source start and
  // end, output start and end, speed.
  expect(map?.map((segment) => Object.values(segment))).toEqual([[0, 10_000, 0, 10_000, 1], [10_000, 20_000, 10_000, 15_000, 2], [20_000, 30_000, 15_000, 25_000, 1]])
  // Cutting 25 to 30 s leaves one piece that starts at 0. Cutting the first second moves the
  // start, and cutting 5 to 6 s makes two pieces.
  const isNeeded = (...trim: [number, number]) => needsTimelineMap(splitBySpeed(computeSegments(30, [{ startMs: trim[0], endMs: trim[1] }])))
  expect([isNeeded(25_000, 30_000), isNeeded(0, 1000), isNeeded(5000, 6000)]).toEqual([false, true, true])
  // A stretch of 0.4 ms is under the limit of 0.5 ms, and one such stretch makes the whole map
  // null.
  expect(buildTimelineMap([{ startSec: 0, endSec: 0.0004, speed: 1 }])).toBeNull()
})

test('the video keeps its shape on an even size, in the middle of its place', () => {
  // 563 goes down to 562, and the width that belongs to it is 998.2, so 998 rather than 1000 keeps
  // the shape.
  expect(fitEvenContentSize({ width: 1000, height: 563 })).toEqual({ width: 998, height: 562 })
  expect(fitEvenContentSize({ width: 640, height: 481 })).toEqual({ width: 638, height: 480 })
  // A box that sticks out of its canvas by a fraction on both sides ends up exactly on the canvas.
  expect(evenContentBox({ x: -0.9, y: 0, width: 1367.8, height: 768 }, { width: 1366, height: 768 })).toEqual({ x: 0, y: 0, width: 1366, height: 768 })
})

test('a cursor at rest is one sample, stamped with the end of its rest', () => {
  const samples: StaticLayoutCursorSample[] = []
  // The third place differs by a millionth and still counts as rest. The sample keeps the place of
  // the first frame and takes the time of the last, 67.
  for (const [timeMs, cx] of [[0, 0.2], [33, 0.2], [67, 0.200001], [100, 0.3]] as const) pushCursorFrame(samples, { timeMs, cx, cy: 0.5, visible: true })
  expect(samples.map(({ timeMs, cx }) => [timeMs, cx])).toEqual([[67, 0.2], [100, 0.3]])
})

test('camera and cursor of each frame are those of the moment that it shows, stamped with the time at which it does', async () => {
  // The cut from 1 to 5 s swallows the start of the zoom and the wait before the click, so film
  // time and source time differ by four seconds after the first second.
  const project = {
    ...projectOf({ zoomClassicMode: true, zoomRegions: [{ id: 'zoom-1', startMs: 3000, endMs: 9000, depth: 2, mode: 'manual', focus: { cx: 0.3, cy: 0.4 } }] as never }),
    cursorTelemetry: [{ timeMs: 0, cx: 0, cy: 0.5 }, { timeMs: 4999, cx: 0, cy: 0.5 }, { timeMs: 5000, cx: 1, cy: 0.5, interactionType: 'click' }] as never,
    trimRegions: [{ id: 'trim-1', startMs: 1000, endMs: 5000 }] as never,
  }
  const sizes = { canvas: { width: 640, height: 360 }, video: { width: 1280, height: 720 } }
  const pieces = splitBySpeed(computeSegments(7, project.trimRegions))
  const { zoomTelemetry, cursorTelemetry: cursor, cursorSize } = await followMoves({ project, sizes, layout: layoutScene(project, sizes)!, pieces, frameRate: 10 }, async () => {})
  // One second before the cut and two after it make 30 frames at 10 per second, stamped in film
  // time.
  expect(zoomTelemetry.map(({ timeMs }) => timeMs)).toEqual(Array.from({ length: 30 }, (_, frame) => frame * 100))
  // Frame 9 shows source 900 ms, before the zoom. Frame 10 shows 5000 ms, where the zoom is
  // already at its full 1.5, so the camera must jump and not ease in.
  expect([zoomTelemetry[9], zoomTelemetry[10]]).toEqual([expect.objectContaining({ scale: 1 }), expect.objectContaining({ scale: expect.closeTo(1.5, 5) })])
  // Frames 0 to 9 are one rest, stamped with its end. The next sample is the first frame after the
  // cut.
  expect(cursor[0]).toMatchObject({ timeMs: 900, cx: 0, visible: true })
  expect(cursor[1]).toMatchObject({ timeMs: 1000, cx: 1 })
  // The click at source 5000 ms has to make the cursor shrink for a moment.
  expect(Math.min(...cursor.map(({ bounceScale }) => bounceScale!))).toBeLessThan(0.95)
  expect(cursorSize).toBeGreaterThan(10)
})
