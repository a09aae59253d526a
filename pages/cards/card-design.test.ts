/*
 * Checks how pasted chat answers and stored animations become card settings, then how keyframe
 * tracks evaluate and what the design prompt says. One table of answers, built around the first
 * design example, drives the reading test, and small helpers state what the reader adds to an
 * animation. The last test goes the other way: what the prompt shows as examples has to come back
 * from the reader unchanged, and made-up sound gives it music to describe.
 */
import { expect, test } from 'vitest'
import { defaultIntroOutroSide, type IntroOutroSide } from '../model/cards'
import { evaluateCardTracks } from './card-animation'
import { cardAnimationOf, parsePastedCardDesign } from './card-design'
import { designExamples } from './card-design-examples'
import { cardPresetById } from './card-presets'
import { buildCardDesignPrompt } from './design-prompt'
import { measureMusicEnergy } from './music-energy'

const design = designExamples[0]!.design
const answer = JSON.stringify(design, null, 2)
/**
 * The reader hands the animation on under another name and with a fixed id. `animation: undefined`
 * hides the copy that the spread brings along, since `toEqual` ignores fields that are undefined.
 */
const whole = { ...design, customAnimation: { id: 'custom', ...design.animation } as object, animation: undefined }
const fade = { property: 'opacity', keyframes: [{ t: 0, value: 0 }, { t: 1, value: 1 }] }
/**
 * Fills in what the reader supplies by itself, a label and an empty track list, so that a row
 * states just what differs.
 */
const animated = (animation: object) => ({ customAnimation: { id: 'custom', label: 'Custom', tracks: [], ...animation } })

/** What chat assistants answer, and what of a card it changes; null where it cannot be read. */
const answers: [kind: string, answer: string, update: object | null][] = [
  ['the bare object', answer, whole],
  ['one in a code fence between kind words', `Here's your card!\n\n\`\`\`json\n${answer}\n\`\`\`\nShall I make it bolder?`, whole],
  ['one with a word processor\'s quotes and blanks', answer.replaceAll('"', '\u201C').replaceAll('  ', '\u00A0 '), whole],
  ['a single field', 'Sure: {"durationMs": 12000}', { durationMs: 8000 }],
  ['a text broken over two lines', '{"text": {"brandName": "Salt\n& \tSeason"}}', { text: { brandName: 'Salt & Season', tagline: '', color: '#ffffff' } }],
  ['escaped quotes and line breaks in a text', '{"text": {"brandName": "The \\"Q\\"\\nBar", "color": "FFAA00"}}', { text: { brandName: 'The "Q" Bar', tagline: '', color: '#ffaa00' } }],
  ['part of a background', '{"background": {"type": "solid", "color1": "#FFD60A", "angle": 999, "glow": "0.5"}}',
    { background: { type: 'solid', color1: '#ffd60a', color2: '#3730a3', angle: 360, glow: 0.16, vignette: 0.22 } }],
  ['names that do not exist beside one that does', '{"layout": "grid", "position": "left", "logoContainer": "circle", "size": 3}', { position: 'left', size: 0.8 }],
  ['fields that a design may not touch', '{"enabled": false, "mode": "video", "videoPath": "/etc/passwd", "audio": {}, "preset": "drop", "logoPadding": 0}', { logoPadding: 0.05 }],
  ['an animation written as a text', JSON.stringify({ animation: JSON.stringify({ label: ' ', tracks: [fade] }) }), animated({ tracks: [fade] })],
  ['keyframes out of order, out of range and of the wrong kind', JSON.stringify({ animation: { tracks: [
    { property: 'scale', keyframes: [{ t: 1.4, value: 9, easing: 'spring' }, { t: '0.5', value: 1 }, null, { t: 0, value: -3, easing: 'easeIn' }, { t: 0.5 }] },
    { property: 'rotate', keyframes: [{ t: 0, value: -1000 }] },
    { property: 'color', keyframes: [{ t: 0, value: 1 }] }, { property: 'x', keyframes: 'none' }, 7,
  ] } }), animated({ tracks: [
    { property: 'scale', keyframes: [{ t: 0, value: 0, easing: 'easeIn' }, { t: 1, value: 4 }] }, { property: 'rotate', keyframes: [{ t: 0, value: -720 }] },
  ] })],
  ['an empty reveal', '{"animation": {"reveal": {}}}', animated({ reveal: { target: 'both', mode: 'word', start: 0, durationFrac: 0.4 } })],
  ['a halo without usable keys, beside a length', '{"size": 0.3, "animation": {"glow": {"color": "red", "keyframes": [{"t": "0"}]}}}', { size: 0.3 }],
  ['a label that goes on and on', JSON.stringify({ animation: { label: '\u{1F680}'.repeat(60), tracks: [fade] } }), animated({ label: '\u{1F680}'.repeat(40), tracks: [fade] })],
  ['code around the object', `const card = ${answer};`, whole],
  ['a refusal', "I'm sorry, I can't design cards.", null],
  ['an object that a comma spoils', '{"size": 0.3,}', null],
  ['an object cut short', answer.slice(0, -40), null],
  ['curly quotes within a text', '{"text": {"brandName": "The \u201CQ\u201D Bar"}}', null],
  ['an object of other things', '{"css": "body {}", "html": "<b>"}', null],
  ['more brackets than anyone can read', `{"animation":${'['.repeat(200_000)}}`, null],
]

test.each(answers)('reads %s', (_kind, text, update) => {
  // A row with null wants exactly null: an empty object would mean that the answer was read but
  // changes nothing.
  expect(parsePastedCardDesign(text)).toEqual(update)
})

test('a stored animation that moves nothing leaves the card its preset', () => {
  // The cast lets in shapes that the type forbids but a stored project may hold.
  const moved = (customAnimation: unknown) => cardAnimationOf({ preset: 'rise', customAnimation: customAnimation as IntroOutroSide['customAnimation'] })
  expect(moved({ tracks: [fade, 'x'] }).tracks).toEqual([fade])
  // `toBe` asks for the very preset object, not one that looks like it. The cases are tracks
  // without keys, a glow that is no object, and null.
  for (const unusable of [{ tracks: [{ property: 'opacity' }, null] }, { tracks: [], glow: 3 }, null]) expect(moved(unusable)).toBe(cardPresetById('rise'))
  expect(cardPresetById('custom')).toBe(cardPresetById('fade'))
  // `toString` is a name that plain objects inherit, so a lookup without an own-property check
  // would find a function here.
  expect(cardPresetById('toString')).toBe(cardPresetById('fade'))
})

test('tracks hold at their ends, bend as the arriving key says, and jump between two keys at one time', () => {
  const at = (progress: number, id: string) => evaluateCardTracks(cardPresetById(id).tracks, progress)
  // Exactly on a key's time its value comes out exactly, even where the curve towards it
  // overshoots.
  expect([at(0.45, 'scale-pop').scale, at(0.6, 'scale-pop').scale, at(1, 'scale-pop').opacity]).toEqual([1.12, 1, 0])
  // The key at 1 carries `easeIn` and bends the way from 0.82 to 1. At 0.9 that way is 0.08 / 0.18
  // = 0.444 done, squared 0.198, so the opacity is about 0.802.
  expect(at(0.9, 'fade').opacity).toBeCloseTo(1 - (0.08 / 0.18) ** 2)
  // Two keys share the time 0.5. At that time the first one's 7 counts, and right after it the way
  // starts from 8, so 0.65 gives 8.5. Before 0.2 and after 0.8 the outer values hold.
  const x = (progress: number) => evaluateCardTracks([{ property: 'x', keyframes: [{ t: 0.2, value: 5 }, { t: 0.5, value: 7 }, { t: 0.5, value: 8 }, { t: 0.8, value: 9 }] }], progress).x
  expect([0, 0.35, 0.5, 0.65, 1].map(x)).toEqual([5, 6, 7, 8.5, 9])
})

test('the prompt shows designs that the reader takes whole, the card as it is, the logo and the music', () => {
  for (const example of designExamples) {
    const { animation, ...others } = example.design
    // An example that needed clamping or lost a field would fail here, which keeps the examples
    // within the reader's ranges.
    expect(parsePastedCardDesign(JSON.stringify(example.design))).toEqual({ ...others, customAnimation: { id: 'custom', ...animation } })
  }
  const side = { ...defaultIntroOutroSide, customAnimation: { tracks: [fade], label: 'My own' } }
  const plain = buildCardDesignPrompt(side, null, null)
  expect(plain).toContain('"label": "My own"')
  expect(plain).not.toMatch(/## The (music|logo's colour)/)

  // The last argument of the calls below is a length in milliseconds and equals the sample rate by
  // coincidence: 20 seconds of sound come back as 8.
  const rate = 8000
  const silence = measureMusicEnergy(new Float32Array(rate * 3), rate, 3, 8000)
  expect(silence).toMatchObject({
    durationSec: 3, recommendedDurationMs: 3000, beats: [], hitT: 0.03, loudestT: 0, quietestT: 0, shape: 'steady',
    summary: 'fairly steady energy throughout; near-silent intro; 0 accent hits',
  })
  // 2960 ms is near enough to the recommended 3000 that the prompt asks for no other length.
  expect(buildCardDesignPrompt({ ...side, durationMs: 2960 }, silence, null)).not.toContain('Set "durationMs"')
  // `[^]*` also runs across line breaks, so this checks the order of the three passages too.
  expect(buildCardDesignPrompt(side, silence, '#123456')).toMatch(/colour is #123456[^]*Set "durationMs" to 3000[^]*Secondary accents: none detected/)

  // The sign flips with each sample while the height grows from 0 to 0.5 at 8 seconds and on to
  // 1.25 at 20. Just the first 8 seconds are measured, so the loudest place is their end, 1.
  const growing = measureMusicEnergy(Float32Array.from({ length: rate * 20 }, (_, index) => (index / rate / 8) * (index % 2 ? 0.5 : -0.5)), rate, 20, 8000)
  expect(growing).toMatchObject({ durationSec: 8, fullDurationSec: 20, shape: 'build', loudestT: 1, quietestT: 0, endLevel: 1 })
})
