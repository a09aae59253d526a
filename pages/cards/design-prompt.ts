// The text with which a user asks any chat assistant for a card's design. No assistant is called from here: the user carries
// the text there and the answer back.

import { cardLayouts, cardLogoContainers, cardPositions, cardSettingRanges, clampCardDuration, type IntroOutroSide } from '../model/cards'
import type { Range } from '../model/values'
import { cardEasingNames } from './card-animation'
import { cardAnimationOf } from './card-design'
import { designExamples, designPalettes, type CardDesign } from './card-design-examples'
import type { MusicEnergyProfile } from './music-energy'

/**
 * Turns ['a', 'b'] into "a" | "b", quotes included, so that the assistant sees each value as it
 * has to stand in the JSON.
 */
const choice = (values: readonly string[]) => values.map((value) => `"${value}"`).join(' | ')
/**
 * Gives { min: 0, max: 1 } as 0..1, the notation that the handwritten limits in the schema use
 * too.
 */
const range = ({ min, max }: Range) => `${min}..${max}`
/**
 * The same limits as the model's, so a change there reaches the prompt by itself.
 */
const ranges = cardSettingRanges

/**
 * The fixed sections from here to `examples` are built once, when the module loads, and are the
 * same for every card. What depends on the card or its music is put together in the functions
 * further down.
 */
const task = `You are a motion designer. Design ONE intro/outro brand card for the product below. This is a data task, not a coding task: you fill in a small record, and the video editor draws and animates it.

## What to answer
Answer with exactly one JSON object and nothing else: no prose before or after it, no code fences, no comments, no tools, no code. Use plain straight quotes, write numbers as numbers, and keep every text on one line.`

/**
 * Describes in words what `card-renderer.ts` does: the direction of the angle, the bloom's derived
 * colour, texts on one line, the group that shrinks as a whole. Nothing ties the two together, so
 * a change to the drawing has to be repeated here, or designs will be made for a card that looks
 * different.
 */
const rendering = `## How the card is drawn
- The card fills a 16:9 frame. The logo and the texts form one group; the group stands over the background.
- Background: a gradient from color1 to color2 along the angle (0 runs left to right, 90 top to bottom), or color1 alone when solid. Over it lies a soft bloom of light whose hue is derived from your colours (you set only its strength, "glow") and a darkening of the corners ("vignette").
- Each text is ONE line and never wraps. A group that is too wide shrinks as a whole, so a shorter text appears larger.
- "size" is the logo's height as a fraction of the frame's height. The logo's own pixels and colours cannot be changed.`

/**
 * Layouts, containers, positions, easings and the card's setting ranges come from the code's own
 * lists. The limits of the animated properties, such as scale 0..4 or blur 0..40, are plain text
 * and have to be kept in step by hand, as do the names of the fields.
 */
const schema = `## The object
{
  "background": {"type": "solid" | "gradient", "color1": "#rrggbb", "color2": "#rrggbb", "angle": ${range(ranges.angle)}, "glow": ${range(ranges.glow)}, "vignette": ${range(ranges.vignette)}},
  "text": {"brandName": "...", "tagline": "... or empty", "color": "#rrggbb"},
  "layout": ${choice(cardLayouts)},
  "logoContainer": ${choice(cardLogoContainers)},
  "logoPadding": ${range(ranges.logoPadding)},
  "size": ${range(ranges.size)},
  "position": ${choice(cardPositions)},
  "durationMs": ${range(ranges.durationMs)},
  "animation": {
    "label": "mood of the movement, at most 40 characters",
    "tracks": [TRACK, ...],
    "elements": {"logo": [TRACK, ...], "name": [TRACK, ...], "tagline": [TRACK, ...]},
    "reveal": {"target": "name" | "tagline" | "both", "mode": "word" | "char", "start": 0..1, "durationFrac": 0..1},
    "shine": {"target": "name" | "tagline" | "both", "start": 0..1, "durationFrac": 0..1, "intensity": 0..1},
    "glow": {"color": "#rrggbb", "keyframes": [{"t": 0..1, "value": 0..1, "easing": "..."}]}
  }
}
TRACK = {"property": "...", "keyframes": [{"t": 0..1, "value": number, "easing": "..."}, ...]}

"tracks" move the whole group. "elements", "reveal", "shine" and "glow" are optional: "elements" move one part on top of the group's movement, "reveal" brings a text in word by word or letter by letter, "shine" runs a band of light over a text once, "glow" is a halo behind the logo.

Properties, with the value at rest:
- opacity: 0..1, rest 1
- scale: 0..4, rest 1
- x: -2..2, rest 0; a fraction of the frame's width, positive to the right
- y: -2..2, rest 0; a fraction of the frame's height, positive downwards
- rotate: -720..720, rest 0; degrees, positive clockwise
- blur: 0..40, rest 0; pixels

Easings: ${cardEasingNames.join(', ')}. An easing shapes the way INTO its keyframe from the one before. t spans the whole duration: 0 is the card's first frame, 1 its last. Before its first keyframe a track holds the first value, after its last one the last value.`

/**
 * Advice on taste, except where it states facts about the drawing: the 15% margin is the 0.15 and
 * 0.85 in `drawCardGroup`, and the gap that grows with the logo comes from `measureCardLayout`.
 * The palettes are listed from `designPalettes`, so one added there appears here as well.
 */
const guidance = `## Logo
- logo-top: size 0.22..0.36. logo-left: 0.16..0.26. logo-only: 0.35..0.6. text-only shows no logo.
- logoPadding acts only with the "panel" container, a white rounded card behind the logo. "rounded" clips the logo's corners, "none" shows it as it is.
- The gap between logo and text grows with the logo.

## Brand first
Think silently: what does this product do, for whom, and how should it feel? Settle on ONE mood word. It chooses the palette and the character of the movement; write it into the animation's label.

## Palettes
Start from one of these and tune it to the brand:
${designPalettes.map(({ name, color1, color2, text, glow, mood }) => `- ${name}: background ${color1} / ${color2}, text ${text}, glow ${glow} (${mood})`).join('\n')}

## Restraint in the background
Consider a solid colour first. If a gradient, then between two near neighbours. Keep glow at or below 0.2 and vignette at or below 0.3 unless the mood asks for drama.

## Not the default again
Do not answer with a dark blue-to-violet gradient, a centred panel and a zoom. Change at least the palette, the composition and the movement from the current design below.

## Composition
"center" centres the group. The other positions anchor it at a 15% margin on one axis and centre it on the other. Choose one type:
1. Emblem: logo-top, center.
2. Signature: logo-left, center, small logo.
3. Title: text-only, left, no tagline.
4. Mark: logo-only, center, large.
5. Lower third: logo-left, bottom.

## Typography
The typeface, its weights and its sizes are fixed. Only the two texts and whether there is a tagline are yours. Keep the name as the brand writes it, use natural casing, keep a tagline under six words, and drop a weak one.

## Choreography
1. Settle (t 0..0.2): the group arrives; opacity rises.
2. Reveal (t 0.1..0.45): name and tagline come in, one after the other.
3. Accent (t 0.4..0.65): at most one: a shine, a halo or a small overshoot.
4. Hold (t 0.5..0.85): everything stands still, or drifts by a hair, and can be read for at least a second.
5. Exit (t 0.85..1): opacity falls to 0.

## Taste
Good: one idea, few moving parts, contrast that reads on a phone, a hold that is long enough. Bad: everything moves at once, spinning texts, neon on neon, bounces on a serious brand, decoration without a reason.

## Check silently before you answer
- Is it one valid JSON object with only the fields above?
- Can the text be read on both background colours, and the logo seen?
- Does opacity start at 0 and end at 0, and can everything be read in peace during the hold?
- Are all keyframes in order of t?
- Would this brand's own designer sign it?`

/**
 * Serialised from real design objects rather than written out as text, so the examples are valid
 * JSON and follow the design type when it changes. Each stands on one line, which keeps the prompt
 * shorter.
 */
const examples = `## Examples
They show the form and the level of care, not the answer.
${designExamples.map(({ brand, design }) => `\nFor ${brand}:\n${JSON.stringify(design)}`).join('\n')}`

/**
 * Shows the card in the very form that the answer should have. The settings named here go into the
 * design as they are; `side` is only what remains, and from it the animation is looked up. A new
 * setting has to be added both here and to `current`, or the assistant won't see its present
 * value.
 */
function currentDesign({ background, text, layout, logoContainer, logoPadding, size, position, durationMs, ...side }: IntroOutroSide): string {
  // The schema offers no `id`, so it is left out; otherwise the assistant might copy it into its
  // answer.
  const { id: _, ...animation } = cardAnimationOf(side)
  const current: CardDesign = { background, text, layout, logoContainer, logoPadding, size, position, durationMs, animation }
  return `## The current design
A stale default: keep what the user asks to keep, and move away from the rest.
${JSON.stringify(current, null, 2)}`
}

/**
 * The colour is named twice because brightness and hue both have to differ from it. The hint about
 * the panel rests on `drawLogo` filling it with white.
 */
const logoColorAdvice = (color: string) => `## The logo's colour
The logo's dominant colour is ${color}. The background behind it must differ clearly from ${color} in brightness AND in hue, or the logo disappears. For a dark logo consider logoContainer "panel", which puts it on white; that helps only over dark or medium backgrounds, as a white panel is lost on a light one. You may tint the halo ("glow") towards ${color}.`

/**
 * Each limit belongs to the louder word: 0.2 is already 'soft', 0.5 'loud' and 0.8 'peak'.
 */
const loudnessWord = (level: number) => (level < 0.2 ? 'very quiet' : level < 0.5 ? 'soft' : level < 0.8 ? 'loud' : 'peak')

/**
 * Turns the measured profile into instructions. Moments are given as t, the same scale as the
 * keyframes, so the assistant can copy them into its tracks without converting seconds.
 */
function musicAdvice(music: MusicEnergyProfile, cardSec: number): string {
  const { points, beats, durationSec, fullDurationSec, recommendedDurationMs, summary, loudestT, quietestT, hitT, startLevel, endLevel, shape } = music
  // A sentence to append, hence the space at its start, or nothing. The 0.05 s of tolerance keeps
  // rounding from prompting a new length: with a card of 5 s, music of 5.04 s adds nothing and
  // music of 5.2 s does. Music shorter than the card adds nothing either.
  const length = fullDurationSec > cardSec + 0.05
    ? ` Set "durationMs" to ${recommendedDurationMs}, so that the card spans the music. All t values below are fractions of ${durationSec} s.`
    : ''
  // The advice to enter or leave gently has its own limit of 0.3, apart from those of
  // `loudnessWord`: a start at 0.25 and one at 0.4 are both 'soft', but only the first is told to
  // enter gently. The list of beats may be empty and then reads 'none detected'.
  return `## The music
The card plays with music of ${fullDurationSec.toFixed(1)} s; the card now lasts ${cardSec.toFixed(1)} s.${length}
Shape: ${shape.toUpperCase()}: ${summary}.

Key moments:
- Start: ${loudnessWord(startLevel)} (${startLevel.toFixed(2)}). ${startLevel < 0.3 ? 'Enter gently.' : 'Enter with confidence.'}
- Strongest accent: t=${hitT}
- Climax: t=${loudestT}
- Calm point: t=${quietestT}
- End: ${loudnessWord(endLevel)} (${endLevel.toFixed(2)}). ${endLevel < 0.3 ? 'Fade out with the music.' : 'Hold, then fade.'}
- Secondary accents: ${beats.length ? beats.join(', ') : 'none detected'}

Loudness as t:level
${points.map(({ t, level }) => `${t}:${level}`).join('  ')}

Map it onto the animation:
1. Length: let the card last as long as the music it plays.
2. Quiet stretches: slow, small movements, or none.
3. The biggest accent: let the main movement arrive exactly at t=${hitT}.
4. Ending: leave as the music leaves.`
}

/**
 * The part in square brackets is for the user to replace before sending. The example about music
 * is offered only when the prompt has a section on music to refer to.
 */
const closing = (hasMusic: boolean) => `## Now
Apply this change: [DESCRIBE YOUR CHANGE HERE]
(For example: "make it feel like a film opening, with the logo fading out of the dark"${hasMusic ? ', or: "design the whole card around the music, with the logo landing on the biggest accent"' : ''}.)
Reply with the complete updated design as one raw JSON object only.`

/** The colour is the logo's dominant one, as #rrggbb. */
export function buildCardDesignPrompt(side: IntroOutroSide, music: MusicEnergyProfile | null, logoColor: string | null): string {
  // A profile without points counts as no music, so the music section and the closing example
  // appear together or not at all. Being a `const`, the test also lets TypeScript treat `music` as
  // non-null in the call to `musicAdvice`.
  const hasMusic = !!music?.points.length
  // General rules come first, then this card's own state, and the request last. An absent section
  // is spread from an empty array instead of being an empty string, which would leave extra blank
  // lines after the join. `clampCardDuration` is divided by 1000 because `musicAdvice` compares
  // seconds.
  return [
    task, rendering, schema, guidance, examples,
    currentDesign(side),
    ...(logoColor ? [logoColorAdvice(logoColor)] : []),
    ...(hasMusic ? [musicAdvice(music, clampCardDuration(side) / 1000)] : []),
    closing(hasMusic),
  ].join('\n\n')
}
