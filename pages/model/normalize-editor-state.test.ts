/*
 * Checks that anything stored, however damaged or old, becomes a complete editor state, and that
 * project files give back the state they were written from. Generated JSON first goes through
 * normalizeEditorState to test rules that hold for every input, then a table fixes single repairs
 * with their numbers. The project tests send states through buildProjectFile, JSON, isProjectFile
 * and projectEditorState, with preferences beside them that may only fill gaps. The defaults
 * computed at the top serve as the reference for the set of keys and as the source of names for
 * the generator.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { editorState } from './arbitraries'
import { defaultWebcamSettings } from './bubble'
import type { EditorState } from './editor-state'
import { numberSettings } from './editor-state'
import { normalizeEditorState } from './normalize-editor-state'
import { buildProjectFile, isProjectFile, projectEditorState, stripZoomMotionBlurTuning } from './project-file'

/**
 * Normalizing an empty object gives every key that a state has, so the generator's key list
 * follows the state when a field is added. Text values add their character positions as keys
 * there, which is why names beginning with a digit are filtered out.
 */
const defaults = normalizeEditorState({})
/**
 * JSON.stringify answers undefined for undefined, which JSON.parse could not read, hence the
 * 'null'. NaN and the infinities also come back as null, and properties that are undefined
 * disappear.
 */
const fromJson = (value: unknown): unknown => JSON.parse(JSON.stringify(value) ?? 'null')
/**
 * The default overlap of 500 is not held to the default zoom duration of 200 on the first pass.
 * Once it is a stored value it is, so a second pass gives 200. This states the one difference
 * allowed between two passes.
 */
const settled = (state: EditorState) => ({ ...state, zoomInOverlapMs: Math.min(state.zoomInOverlapMs, state.zoomInDurationMs) })

/** Objects that use the real keys, at every depth, with any value under them. */
const keys = [...new Set(Object.entries(defaults).flatMap(([key, value]) => [key, ...Object.keys(value ?? {})]))].filter((key) => !/^\d/.test(key))
/**
 * Names found inside list entries have to be written out, since lists such as clipRegions are
 * empty in the defaults and give no names of their own.
 */
const entryKeys = ['id', 'startMs', 'endMs', 'speed', 'text', 'words', 'focus', 'effect', 'atClipId', 'durationMs', 'kind', 'style', 'position', 'tracks', 'preset']
/**
 * The generator refers to itself through tie, so lists and objects can nest. Constants such as
 * 1e300, '700' and '#ABC' are close to what the normalizers accept and reach branches that purely
 * random values would seldom hit. The small depth size and the limits on lists and keys keep a run
 * short, and cross shrinking lets a failure reduce to a simple value of the first kind.
 */
const { junk } = fc.letrec((tie) => ({
  junk: fc.oneof(
    { depthSize: 'small', withCrossShrink: true },
    fc.oneof(fc.jsonValue(), fc.double().map(fromJson), fc.constantFrom(1e300, -1e300, 0.5, '700', 'clip-1', 'fade-black', '#ABC', 'data:image/png;base64,')),
    fc.array(tie('junk'), { maxLength: 4 }),
    fc.dictionary(fc.constantFrom(...entryKeys, ...keys), tie('junk'), { maxKeys: 8 }),
  ),
}))

test('any JSON value becomes a complete state in range that survives JSON and a second pass', () => {
  // The second kind of input is an object with real state keys at the top. Without it much of the
  // junk would be dropped at once as a non-object or an unknown key, and the field normalizers
  // would see little.
  fc.assert(
    fc.property(fc.oneof(junk, fc.dictionary(fc.constantFrom(...keys), junk, { maxKeys: keys.length })), (input) => {
      const state = normalizeEditorState(fromJson(input))
      // Equal key lists prove both halves: no field is missing, and no unknown key of the input
      // has slipped through.
      expect(Object.keys(state).sort()).toEqual(Object.keys(defaults).sort())
      // The strict comparison tells an absent property from one that is undefined. A normalizer
      // that returned an undefined field would pass a loose check and then lose the field when
      // saved.
      expect(fromJson(state)).toStrictEqual(state)
      expect(normalizeEditorState(state)).toStrictEqual(settled(state))
      for (const [key, { min, max, ...setting }] of Object.entries(numberSettings)) {
        // Open settings only have to be finite. The normalizer does not clamp them, so min and max
        // are no promise for them.
        if ('isOpen' in setting) continue
        const value = state[key as keyof typeof numberSettings]
        expect(value >= min && value <= max, key).toBe(true)
      }
      // These lists share one rule for their spans: whole milliseconds, a start of at least 0 and
      // an end after the start. A new kind of region has to be added here to be held to it.
      const regions = [state.zoomRegions, state.trimRegions, state.clipRegions, state.speedRegions, state.annotationRegions, state.audioRegions, state.autoCaptions]
      for (const { startMs, endMs } of regions.flat()) {
        expect(Number.isInteger(startMs) && startMs >= 0 && Number.isInteger(endMs) && endMs > startMs).toBe(true)
      }
    }),
    { numRuns: 1500 },
  )
})

test('an empty object gives the defaults', () => {
  // Only the keys named here are compared. The overlap of 500 beside a zoom duration of 200 is
  // expected, because the fallback itself is not clamped.
  expect(defaults).toMatchObject({
    wallpaper: '/wallpapers/tahoe-light.jpg', shadowIntensity: 0.67, backgroundBlur: 0, borderRadius: 12.5, frame: null, aspectRatio: '16:9',
    padding: { top: 20, bottom: 20, left: 20, right: 20, linked: true }, cropRegion: { x: 0, y: 0, width: 1, height: 1 },
    zoomMotionBlur: 0.35, zoomTemporalMotionBlur: 0.35, zoomMotionBlurSampleCount: 13, zoomMotionBlurShutterFraction: 0.94, connectZooms: true,
    zoomInDurationMs: 200, zoomInOverlapMs: 500, zoomOutDurationMs: 200, connectedZoomGapMs: 1500, connectedZoomDurationMs: 1000,
    zoomInEasing: 'tavrix', zoomOutEasing: 'tavrix', connectedZoomEasing: 'glide', zoomSmoothness: 0.5, zoomClassicMode: false,
    cameraSpringStiffnessMultiplier: 1, cameraSpringDampingMultiplier: 1.13, cameraSpringMassMultiplier: 1.12,
    showCursor: true, loopCursor: false, cursorStyle: 'tahoe', cursorClickEffect: 'none', cursorClickEffectColor: '#2563EB',
    cursorSize: 2.5, cursorSmoothing: 0.67, cursorSpringStiffnessMultiplier: 1.35, cursorSpringDampingMultiplier: 0.79, cursorSpringMassMultiplier: 1.29,
    cursorMotionBlur: 0.4, cursorClickBounce: 3.5, cursorClickBounceDuration: 350, cursorSway: 0.4,
    webcam: defaultWebcamSettings, clipRegions: [], backgroundMusic: null,
    exportFormat: 'mp4', exportQuality: 'source', exportEncodingMode: 'balanced', exportBackendPreference: 'auto', exportPipelineModel: 'modern',
    mp4FrameRate: 30, gifFrameRate: 15, gifLoop: true, gifSizePreset: 'medium',
  })
})

/**
 * Has nothing but an id and a span, so whatever else appears in an expected entry was filled in by
 * the normalizer.
 */
const region = { id: 'a', startMs: 1000, endMs: 2000 }

// Some results need working out. The crop at x 1 with width 0 is moved to 0.99 so that a width of
// 0.01 fits, and at y 0.5 a height of 0.8 is cut to 0.5. The trim stored at -300 ends at -300 +
// 1000 = 700, counted before its start is raised to 0. The second caption word would start at
// 2500, past the cue's end of 2000, and is squeezed into 1999 to 2000.
test.each<[string, object, object]>([
  ['the overlap is held by the zoom duration', { zoomInDurationMs: 300, zoomInOverlapMs: 1000 }, { zoomInOverlapMs: 300 }],
  ['sample counts become odd', { zoomMotionBlurSampleCount: 12 }, { zoomMotionBlurSampleCount: 13 }],
  ['sample counts are clamped', { zoomMotionBlurSampleCount: 100 }, { zoomMotionBlurSampleCount: 61 }],
  ['the temporal blur follows the clamped motion blur', { zoomMotionBlur: 5 }, { zoomMotionBlur: 2, zoomTemporalMotionBlur: 2 }],
  ['the old blur switch counts', { showBlur: true }, { backgroundBlur: 2 }],
  ['a stored blur beats the old switch', { showBlur: true, backgroundBlur: 0 }, { backgroundBlur: 0 }],
  ['old names live on', { cursorStyle: 'mono', cursorClickEffect: 'burst', zoomInEasing: 'kestova' }, { cursorStyle: 'tahoe-inverted', cursorClickEffect: 'echo', zoomInEasing: 'tavrix' }],
  ['short colours are spelt out', { cursorClickEffectColor: ' #abc ' }, { cursorClickEffectColor: '#AABBCC' }],
  ['a colour without its sign is none', { cursorClickEffectColor: 'AABBCC' }, { cursorClickEffectColor: '#2563EB' }],
  ['one padding serves all sides', { padding: 35 }, { padding: { top: 35, bottom: 35, left: 35, right: 35, linked: true } }],
  ['linked padding follows the top', { padding: { top: 10, left: 40 } }, { padding: { top: 10, bottom: 10, left: 10, right: 10, linked: true } }],
  ['a crop stays inside the picture', { cropRegion: { x: 1, y: 0.5, width: 0, height: 0.8 } }, { cropRegion: { x: 0.99, y: 0.5, width: 0.01, height: 0.5 } }],
  ['custom shapes are kept', { aspectRatio: '21:9' }, { aspectRatio: '21:9' }],
  ['shapes without area are not', { aspectRatio: '21:0' }, { aspectRatio: '16:9' }],
  ['nor are lines', { aspectRatio: '1:1000000' }, { aspectRatio: '16:9' }],
  ['a shape may be given in pixels', { aspectRatio: '1920:1080' }, { aspectRatio: '1920:1080' }],
  ['infinite numbers are none', { shadowIntensity: Infinity, borderRadius: NaN }, { shadowIntensity: 0.67, borderRadius: 12.5 }],
  ['a reversed span shrinks to its smaller end', { zoomRegions: [{ id: 'a', startMs: 500, endMs: 200, depth: 7 }] }, { zoomRegions: [{ id: 'a', startMs: 200, endMs: 201, depth: 3, focus: { cx: 0.5, cy: 0.5 } }] }],
  ['a missing end is a second after the stored start', { trimRegions: [{ id: 'a', startMs: -300 }] }, { trimRegions: [{ id: 'a', startMs: 0, endMs: 700 }] }],
  ['a neutral look is none, an unreadable number the lowest', { clipRegions: [{ ...region, speed: 0, effect: { brightness: 0.001 } }, { ...region, effect: { contrast: 'x', blur: 'x' } }] }, { clipRegions: [{ ...region, speed: 0, muted: false, showSourceAudio: false }, { ...region, speed: 1, muted: false, showSourceAudio: false, effect: { preset: 'none', brightness: 0, contrast: -1, saturation: 0, blur: 0 } }] }],
  [
    'a clip has one transition, and orphans go',
    { clipRegions: [region], clipTransitions: [{ id: '1', atClipId: 'a', kind: 'blur', durationMs: '700' }, { id: '2', atClipId: 'a', kind: 'zoom' }, { id: '3', atClipId: 'b', kind: 'zoom' }] },
    { clipTransitions: [{ id: '1', atClipId: 'a', kind: 'blur', durationMs: 700 }] },
  ],
  ['an old speed of 1 reads as 1.5', { speedRegions: [{ ...region, speed: 1 }] }, { speedRegions: [{ ...region, speed: 1.5 }] }],
  ['layers are counted over kept entries', { annotationRegions: [null, region, { startMs: 1 }, region] }, { annotationRegions: [{ zIndex: 1 }, { zIndex: 2 }] }],
  ['narration is known by its file', { audioRegions: [{ ...region, audioPath: 'C:\\x\\Narration-1.mp3' }, { ...region, audioPath: 'narration-2', isNarration: false }] }, { audioRegions: [{ isNarration: true }, { isNarration: false }] }],
  [
    'words stay inside their cue',
    { autoCaptions: [{ ...region, text: ' Hi you ', words: [{ text: 'Hi', startMs: 1900, endMs: 2500 }, { text: 'you ', startMs: 2500, leadingSpace: 1 }, { text: ' ' }] }, { ...region, text: ' ' }] },
    { autoCaptions: [{ ...region, text: 'Hi you', words: [{ text: 'Hi', startMs: 1900, endMs: 2000 }, { text: 'you', startMs: 1999, endMs: 2000, leadingSpace: true }] }] },
  ],
  ['music needs a file', { backgroundMusic: { audioPath: '  ' } }, { backgroundMusic: null }],
  ['the old corner places the webcam', { webcam: { corner: 'top-left', zoomScaleEffect: 0 } }, { webcam: { corner: 'top-left', positionPreset: 'top-left', reactToZoom: false } }],
  ['the old card colour becomes the first one', { introOutro: { intro: { backgroundColor: 'AABBCC' }, outro: { backgroundColor: '#AABBCC', background: null } } }, { introOutro: { intro: { background: { color1: '#aabbcc' } }, outro: { background: { color1: '#0a0f1f' } } } }],
  ['a card line is cut, then trimmed', { introOutro: { intro: { text: { brandName: `${'a'.repeat(119)} \n b` } } } }, { introOutro: { intro: { text: { brandName: 'a'.repeat(119) } } } }],
])('%s', (_, input, expected) => {
  // Objects are matched in part, but lists must have the same length, so the cases in which
  // entries are dropped do prove that they are gone.
  expect(normalizeEditorState(input)).toMatchObject(expected)
})

// The preferences are taken from a second, independent state. If one of them replaced a value that
// the project does hold, the result would differ from the first state.
test('a project written, read and opened is the same document, whatever the preferences', () => {
  fc.assert(
    fc.property(editorState, editorState, (state, { frame, cursorStyle, zoomInDurationMs }) => {
      const written = stripZoomMotionBlurTuning(state)
      const read = fromJson(buildProjectFile('/rec/a.mp4', written, 'p'))
      // The check also narrows the type for the call below, and throwing makes a refused document
      // fail the property instead of passing unnoticed.
      if (!isProjectFile(read)) throw new Error('refused')
      expect(projectEditorState(read, { frame, cursorStyle, zoomInDurationMs })).toStrictEqual(settled(state))
    }),
  )
})

test('what a project lacks comes from the preferences, but a stored null frame is none', () => {
  const preferences = { frame: 'laptop', cursorSize: 4, cropRegion: { x: 0.1 } }
  const open = (editor: object) => projectEditorState({ version: 1, videoPath: 'v', editor }, preferences)
  // A null cursor size counts as missing and takes the preference of 4, whereas the stored blur
  // tuning of 1 gives way to 41.8.
  expect(open({ cursorSize: null, zoomMotionBlurTuning: { maxDirectionalBlurPx: 1 } })).toMatchObject({ frame: 'laptop', cursorSize: 4, zoomMotionBlurTuning: { maxDirectionalBlurPx: 41.8 } })
  expect(open({ frame: null })).toMatchObject({ frame: null, cursorSize: 4 })
  // What it says in the words of an earlier version is not missing.
  const blurred = { backgroundBlur: 0, zoomTemporalMotionBlur: 0.35 }
  // The preferences hold a value for both present names. Were they filled in before the old words
  // are translated, the blur would stay 0 instead of 2 and the temporal blur 0.35 instead of 1.5.
  expect(projectEditorState({ version: 1, videoPath: 'v', editor: { showBlur: true, zoomMotionBlur: 1.5 } as object }, blurred))
    .toMatchObject({ backgroundBlur: 2, zoomTemporalMotionBlur: 1.5 })
})

test('a document that is no project is refused', () => {
  const sound = { version: 2, videoPath: 'v', editor: {} }
  expect(isProjectFile(sound)).toBe(true)
  // Each fault spoils one field of an otherwise accepted document, so a refusal can only come from
  // that field.
  for (const fault of [{ version: '1' }, { projectId: 7 }, { videoPath: '' }, { editor: null }]) expect(isProjectFile({ ...sound, ...fault })).toBe(false)
  expect(isProjectFile(null)).toBe(false)
  // A blank id leaves the property out altogether, while an id with other characters keeps its
  // surrounding spaces, as the next check shows.
  for (const blank of [null, undefined, '', '   ']) expect(buildProjectFile('v', defaults, blank)).not.toHaveProperty('projectId')
  expect(buildProjectFile('v', defaults, ' a ').projectId).toBe(' a ')
})

test('shared defaults refuse to be written to', () => {
  // The cast gets past the readonly type so that the write is tried at run time. Modules run in
  // strict mode, where assigning to a frozen property throws.
  expect(() => ((defaultWebcamSettings.cropRegion as { x: number }).x = 1)).toThrow(TypeError)
})
