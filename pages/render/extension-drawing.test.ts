/*
 * Runs made-up clicks through the real scene code and ExtensionDrawing, and checks which of them
 * reach a cursor effect at each frame. The effect registered before each test collects them in
 * drawn, which startRun empties for every frame.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { extensionHost } from '../extensions/extension-host'
import type { CursorEffectContext } from '../extensions/render-hook'
import type { CursorTelemetrySample } from '../model/cursor'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { ExtensionDrawing, renderHookFrame } from './extension-drawing'
import { sceneProjectOf } from './scene/project'
import { composeScene, createSceneState, layoutScene } from './scene/scene'

/**
 * Equal sizes and no padding let the video fill the canvas, so a click recorded at 0.25 also lies
 * at 0.25 there.
 */
const sizes = { canvas: { width: 320, height: 180 }, video: { width: 320, height: 180 } }
const context = { save() {}, restore() {}, translate() {}, scale() {} } as unknown as CanvasRenderingContext2D
let drawn: CursorEffectContext[] = []

// push returns the new length, so the effect always answers true.
beforeEach(() => void extensionHost.cursorEffects.push({ extensionId: 'test', effect: (click) => drawn.push(click) > 0 }))
afterEach(() => void extensionHost.cursorEffects.splice(0))

/** One run through a video, with clicks at these times. */
function startRun(clicksMs: number[], state: object = {}) {
  const cursorTelemetry = clicksMs.map((timeMs) => ({ timeMs, cx: 0.25, cy: 0.5, interactionType: 'click' })) as CursorTelemetrySample[]
  const projectWith = (changes: object) =>
    sceneProjectOf(normalizeEditorState({ padding: { top: 0, right: 0, bottom: 0, left: 0, linked: true }, ...state, ...changes }), { cursorTelemetry })
  const drawing = new ExtensionDrawing()
  // Carried from frame to frame, as in one continuous run.
  const moving = createSceneState()
  /** The times of the clicks that are drawn at a frame. */
  return (timeMs: number, { isPlaying = true, ...changes }: { isPlaying?: boolean; cropRegion?: object } = {}) => {
    drawn = []
    const project = projectWith(changes)
    const frame = composeScene(project, sizes, layoutScene(project, sizes)!, moving, { timeMs, playedMs: timeMs })
    if (isPlaying) drawing.follow(frame, project)
    else drawing.restAt(frame, project)
    drawing.draw(context, renderHookFrame(frame, project, 0))
    // The frame's time less the elapsed time is the time of the click. Effects run with the newest
    // first, so the list is turned round.
    return drawn.map(({ elapsedMs }) => Math.round(timeMs - elapsedMs)).reverse()
  }
}

test('clicks that lie close together or between frames far apart are all drawn, each once', () => {
  const at = startRun([1010, 1020, 1400, 1500])
  expect([at(1000), at(1033), at(1533), at(1566)]).toEqual([[], [1010, 1020], [1010, 1020, 1400, 1500], [1010, 1020, 1400, 1500]])
})

test('behind a cut, only clicks of the last moments are new; what was being drawn goes on', () => {
  // From 995 to 2005 the run crosses the cut, so only clicks after 2005 - 100 = 1905 are new: 1950
  // is, 1500 is not.
  const at = startRun([990, 1500, 1950], { trimRegions: [{ id: 'trim-gap-1000', startMs: 1000, endMs: 2000 }] })
  expect([at(995), at(2005), at(2040)]).toEqual([[990], [990, 1950], [990, 1950]])
})

test('a pause keeps what is drawn, a jump leaves it behind', () => {
  const at = startRun([1000])
  // Resting only keeps or forgets clicks and never adds any, so going back to 1012 while paused
  // does not bring the click back.
  expect([at(1010), at(1012, { isPlaying: false }), at(500, { isPlaying: false }), at(1012, { isPlaying: false })]).toEqual([[1000], [1000], [], []])
  // Playing backwards forgets everything; playing on from 800 to 1020 passes the click again.
  expect([at(1012), at(800), at(1020)]).toEqual([[1000], [], [1000]])
})

// The left half puts the click at 0.25 / 0.5 = 0.5; the right half starts at 0.5 and leaves it
// outside.
test('a click stands where a crop has its place, or nowhere', () => {
  const crop = (x: number) => startRun([1000], { cropRegion: { x, y: 0, width: 0.5, height: 1 } })
  expect(crop(0)(1000)).toEqual([1000])
  expect(drawn[0]!.cx).toBeCloseTo(0.5)
  expect(crop(0.5)(1000)).toEqual([])
})

test('a click keeps its place in a picture that is laid out anew during a pause', () => {
  const at = startRun([1000])
  at(1000)
  expect(drawn[0]!.cx).toBeCloseTo(0.25)
  // No click is added here; the pause moves the one already being drawn to its place in the new
  // crop.
  at(1000, { isPlaying: false, cropRegion: { x: 0, y: 0, width: 0.5, height: 1 } })
  expect(drawn[0]!.cx).toBeCloseTo(0.5)
})
