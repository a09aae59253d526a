/*
 * Mixes the editor's looks at random with fast-check and holds the two painters against each other
 * on each mix. `scene` generates plain settings, `projectOf` turns them into a project, and the
 * test paints that project at the same times by the processor and by the library. For each scene
 * only the picture with the worst square counts. Scenes beyond `MOST` are gathered as text and
 * reported together at the end.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { paintByLibrary, paintByProcessor, pointerPath, worstSquare, type Recording } from '../../../testing/both-painters'
import { bubblePlaces, defaultWebcamSettings } from '../../model/bubble'
import { clipEffectPresets } from '../../model/clip-look'
import { clipTransitionKinds } from '../../model/clip-transition'
import { cursorClickEffects } from '../../model/cursor'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { sceneProjectOf } from '../scene/project'

const SCENES = 40
/** Pictures in a row, as a film has them: blurs go by how far things have moved since the one before. */
const PICTURES = 10
/** Strong colours and blurs are rounded in other ways: 300 scenes lay up to 10 of 255 apart. A missing or misplaced part makes 20 and more. */
const MOST = 14

/** The editor's looks as people mix them, in two seconds of film. Texts are left out: machines have other fonts. */
const share = (most = 1) => fc.integer({ min: 0, max: 100 }).map((percent) => (most * percent) / 100)
const side = fc.integer({ min: 0, max: 60 })
const zoom = fc.record({
  startMs: fc.integer({ min: 0, max: 1200 }), lengthMs: fc.integer({ min: 400, max: 1200 }), depth: fc.integer({ min: 1, max: 6 }),
  focus: fc.record({ cx: share(), cy: share() }), mode: fc.constantFrom('manual', 'auto'),
})
/**
 * With 0 listed twice, about two effects in three have no blur, so sharp clips are compared more
 * often than blurred ones.
 */
const effect = fc.record({ preset: fc.constantFrom(...clipEffectPresets), brightness: share(0.5), contrast: share(0.5), saturation: share(0.5), blur: fc.constantFrom(0, 0, 0.4) })
const scene = fc.record({
  fromMs: fc.integer({ min: 0, max: 1500 }),
  padding: fc.record({ top: side, bottom: side, left: side, right: side, linked: fc.boolean() }),
  borderRadius: fc.integer({ min: 0, max: 60 }),
  shadowIntensity: share(),
  wallpaper: fc.constantFrom('#204060', 'linear-gradient(135deg, #1E3A8A, #F59E0B)', '#FFFFFF'),
  cropRegion: fc.constantFrom({ x: 0, y: 0, width: 1, height: 1 }, { x: 0.1, y: 0.2, width: 0.6, height: 0.7 }),
  zooms: fc.array(zoom, { maxLength: 2 }),
  zoomMotionBlur: fc.constantFrom(0, 0.4, 2),
  showCursor: fc.boolean(),
  cursorSize: fc.integer({ min: 1, max: 5 }),
  cursorMotionBlur: fc.constantFrom(0, 0.4, 2),
  cursorSmoothing: share(2),
  cursorClickEffect: fc.constantFrom(...cursorClickEffects),
  effects: fc.tuple(effect, effect),
  transition: fc.option(fc.record({ kind: fc.constantFrom(...clipTransitionKinds), durationMs: fc.integer({ min: 200, max: 1400 }) })),
  webcam: fc.option(fc.record({
    positionPreset: fc.constantFrom(...bubblePlaces), size: fc.integer({ min: 10, max: 100 }), mirror: fc.boolean(), reactToZoom: fc.boolean(),
    cornerRadius: fc.integer({ min: 0, max: 160 }), shadow: share(), sourcePath: fc.constantFrom('webcam', 'webcam.webm'),
  })),
  cover: fc.option(fc.record({ x: share(60), y: share(60), width: fc.integer({ min: 10, max: 40 }), height: fc.integer({ min: 10, max: 40 }) })),
})

/**
 * Taken from the generator, so a setting added to `scene` is typed in `projectOf` too and reaches
 * the project through `...state`.
 */
type MadeScene = typeof scene extends fc.Arbitrary<infer Made> ? Made : never

const recording: Recording = { width: 640, height: 360 }

/**
 * `fromMs` is left out because it is no setting of the project: it only tells the test where in
 * the film to begin.
 */
function projectOf({ fromMs: _, zooms, effects: [first, second], transition, webcam, cover, ...state }: MadeScene) {
  // Zoom times are halved and the second zoom is moved on by 1000 ms. The first lies within 0 to
  // 1200 ms and the second within 1000 to 2200, so they may overlap by up to 200 ms. A cover
  // starts at 60 at most and is at most 40 wide, which keeps it within 100.
  return sceneProjectOf(normalizeEditorState({
    ...state,
    zoomRegions: zooms.map(({ startMs, lengthMs, ...each }, index) => ({ ...each, id: `zoom-${index}`, startMs: startMs / 2 + index * 1000, endMs: startMs / 2 + index * 1000 + lengthMs / 2 })),
    clipRegions: [{ id: 'first', startMs: 0, endMs: 1000, speed: 1, effect: first }, { id: 'second', startMs: 1000, endMs: 3000, speed: 1, effect: second }],
    clipTransitions: transition ? [{ ...transition, id: 'cut', atClipId: 'second' }] : [],
    webcam: { ...defaultWebcamSettings, ...webcam, enabled: webcam !== null },
    annotationRegions: cover ? [{
      id: 'cover', type: 'blur', startMs: 0, endMs: 2000, content: '', position: { x: cover.x, y: cover.y }, size: { width: cover.width, height: cover.height },
      style: {}, zIndex: 1, blurIntensity: 20, blurColor: 'transparent',
    }] : [],
  }), { cursorTelemetry: pointerPath as never })
}

test('whatever looks are mixed, both painters paint the same film', async () => {
  const apart: string[] = []
  // The fixed seed makes the same scenes on each run, so an index in a failure leads back to the
  // same mix.
  for (const [index, made] of fc.sample(scene, { seed: 20270103, numRuns: SCENES }).entries()) {
    const project = projectOf(made)
    // Thirty pictures a second: 0, 33, 67 and so on to 300 ms after `fromMs`. The latest possible
    // picture is at 1800 ms, before the cover ends at 2000.
    const times = Array.from({ length: PICTURES }, (_, picture) => made.fromMs + Math.round((picture * 1000) / 30))
    const { painted } = await paintByProcessor(project, recording, times)
    const others = await paintByLibrary(project, recording, times)
    const worst = painted.map((picture, at) => ({ ...worstSquare(picture, others[at]!), timeMs: times[at] })).reduce((one, other) => (one.difference > other.difference ? one : other))
    // A difference of exactly `MOST` still passes. The settings go into the text, so that a
    // failing scene can be rebuilt alone.
    if (worst.difference > MOST) apart.push(`scene ${index}: ${JSON.stringify(worst)} ${JSON.stringify(made)}`)
  }
  expect(apart).toEqual([])
})
