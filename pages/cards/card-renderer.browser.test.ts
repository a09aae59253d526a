/*
 * Draws cards on real canvases and judges them by their pixels. A red logo and green texts can be
 * told apart by colour channel, which gives the place, extent and strength of each without asking
 * the renderer. Cards stand still unless a test brings movement of its own. The font is loaded
 * first, since places depend on the widths of letters. The last two tests let workers draw whole
 * films and compare their pictures, or count what is asked of them.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { defaultIntroOutroSide, type IntroOutroSide } from '../model/cards'
import type { CardAnimationPreset } from './card-animation'
import { loadCardFont } from './card-font'
import { renderCardFrames } from './card-frames'
import { drawCardBackground, drawCardGroup } from './card-renderer'

/**
 * Both are 16:9, so a place given as a share of the frame means the same in both, and lengths
 * differ by a factor of 3.
 */
const sizes = [{ width: 640, height: 360 }, { width: 1920, height: 1080 }] as const

/** Twice as wide as high. */
let redLogo: ImageBitmap
beforeAll(async () => {
  // Without it the texts would be measured and drawn in a system font.
  await loadCardFont()
  const canvas = new OffscreenCanvas(400, 200)
  const ctx = canvas.getContext('2d')!
  ctx.fillStyle = '#ff0000'
  ctx.fillRect(0, 0, 400, 200)
  redLogo = canvas.transferToImageBitmap()
})

// The spies sit on `Worker.prototype` and would otherwise reach into later tests.
afterEach(() => void vi.restoreAllMocks())

/**
 * One key holds for the whole card, so everything is fully shown at any progress. An animation
 * with no track at all would count as unusable and give way to the preset.
 */
const still = { tracks: [{ property: 'opacity', keyframes: [{ t: 0, value: 1 }] }] }
type Change = Partial<Omit<IntroOutroSide, 'text' | 'customAnimation'>> & { text?: Partial<IntroOutroSide['text']>; customAnimation?: Partial<CardAnimationPreset> }
/**
 * Text and animation are merged field by field: a test that passes just a reveal keeps the still
 * track, while one that passes tracks replaces it.
 */
const card = ({ text, customAnimation, ...change }: Change = {}): IntroOutroSide => ({
  ...defaultIntroOutroSide, logoContainer: 'none', ...change,
  text: { brandName: '', tagline: '', color: '#00ff00', ...text }, customAnimation: { ...still, ...customAnimation },
})

function canvasOf({ width, height }: { width: number; height: number }) {
  const ctx = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  // Takes shares of the frame. The share 1 would fall one pixel beyond the edge, hence the limit
  // to the last one.
  const pixel = (x: number, y: number) => Array.from(ctx.getImageData(Math.min(width - 1, Math.round(x * width)), Math.min(height - 1, Math.round(y * height)), 1, 1).data.slice(0, 3))
  return { ctx, pixel }
}

/** Where the logo, the texts and white light stand, and how strong each shows at most. The logo is red and the texts are green. */
function drawnGroup(size: { width: number; height: number }, side: IntroOutroSide, progress = 0.5, background?: string) {
  const { width, height } = size
  const { ctx } = canvasOf(size)
  // Needed where black letters must not show: on an opaque black ground just the light stands out.
  if (background) {
    ctx.fillStyle = background
    ctx.fillRect(0, 0, width, height)
  }
  drawCardGroup({ ctx, ...size, logo: redLogo, side, progress })
  const { data } = ctx.getImageData(0, 0, width, height)
  // Canvas data gives colours without their transparency worked in, so a faint red still reads
  // 255. Multiplying by alpha gives what is really seen: 255 at alpha 128 counts as 128.
  const found = (shown: (red: number, green: number, blue: number) => number) => {
    // Starts with an inside-out box. If nothing is strong enough, it stays so, and width and
    // height come out negative.
    let [left, top, right, bottom, strongest] = [width, height, 0, 0, 0]
    for (let place = 0; place < width * height; place += 1) {
      const at = place * 4
      const strength = (shown(data[at]!, data[at + 1]!, data[at + 2]!) * data[at + 3]!) / 255
      // Taken before the threshold, so that faint texts too faint for a box still have a measured
      // strength.
      strongest = Math.max(strongest, strength)
      if (strength < 128) continue
      const [x, y] = [place % width, Math.floor(place / width)]
      left = Math.min(left, x)
      // One beyond the last pixel, which makes right minus left a count of pixels.
      right = Math.max(right, x + 1)
      top = Math.min(top, y)
      bottom = Math.max(bottom, y + 1)
    }
    return { x: left, y: top, width: right - left, height: bottom - top, strongest }
  }
  // White light cancels out in the two differences. Neither red nor green has any blue, so blue
  // alone measures the light.
  return { logo: found((red, _, blue) => red - blue), text: found((_, green, blue) => green - blue), light: found((_, __, blue) => blue) }
}

test('the background spans the frame and looks alike at every size', () => {
  const plain = { type: 'solid', color1: '#204060', color2: '#ffffff', angle: 0, glow: 0, vignette: 0 } as const
  // The gradient runs from (32, 64, 96) to (160, 192, 224). At angle 0 it goes from left to right,
  // so at 0.75 red is 32 + 0.75 × 128 = 128; 90 goes downwards, and 225 from the bottom right
  // corner to the top left. The vignette darkens the corner by its full strength, 32 to 16, and
  // leaves the middle of the lower edge alone.
  const cases: [background: Partial<IntroOutroSide['background']>, at: [x: number, y: number], color: [number, number, number]][] = [
    [{}, [0.5, 0.5], [32, 64, 96]],
    [{ type: 'gradient', color2: '#a0c0e0' }, [0, 0.5], [32, 64, 96]],
    [{ type: 'gradient', color2: '#a0c0e0' }, [0.75, 0.1], [128, 160, 192]],
    [{ type: 'gradient', color2: '#a0c0e0', angle: 90 }, [0.1, 0.25], [64, 96, 128]],
    [{ type: 'gradient', color2: '#a0c0e0', angle: 225 }, [1, 1], [32, 64, 96]],
    [{ type: 'gradient', color2: '#a0c0e0', angle: 225 }, [0, 0], [160, 192, 224]],
    // Half of the colour lightened by 0.55, whatever the gradient's other colour.
    [{ color1: '#000000', glow: 1 }, [0.5, 0.42], [70, 70, 70]],
    [{ color1: '#000000', glow: 1 }, [0.5 + 0.31, 0.42], [35, 35, 35]],
    [{ vignette: 0.5 }, [0, 1], [16, 32, 48]],
    [{ vignette: 0.5 }, [0.5, 0.9], [32, 64, 96]],
  ]
  for (const size of sizes) {
    for (const [change, [x, y], color] of cases) {
      const { ctx, pixel } = canvasOf(size)
      drawCardBackground(ctx, size.width, size.height, card({ background: { ...plain, ...change } }))
      // Two steps of 255 leave room for rounding and for the fine grain of gradients.
      pixel(x, y).forEach((channel, index) => expect(Math.abs(channel - color[index]!), `${JSON.stringify(change)} at ${x}, ${y}`).toBeLessThanOrEqual(2))
    }
  }
})

test('logo and texts stand where the frame\'s size puts them', () => {
  // A centred logo of 540 by 270 starts at (1920 − 540) / 2 = 690 and (1080 − 270) / 2 = 405. The
  // stack in the last row is 270 + 43 + 92 + 17.1 + 49 = 471.1 px high and so starts at (1080 −
  // 471.1) / 2, about 304.
  const named = { text: { brandName: 'HHHH' } }
  /** At 1920 x 1080. The texts' boxes are those of capital letters. */
  const places: [change: Change, logo: [x: number, y: number, width: number, height: number]][] = [
    [{ layout: 'logo-only', ...named }, [690, 405, 540, 270]],
    [{ layout: 'logo-only', position: 'top', size: 0.5 }, [420, 162, 1080, 540]],
    [{ layout: 'logo-only', position: 'right', logoContainer: 'panel', logoPadding: 0.1 }, [1065, 405, 540, 270]],
    [{ position: 'bottom', ...named }, [690, 513, 540, 270]],
    // A stack of logo, 43 px, a name of 92 px and a tagline of 49 px below 17.1 px.
    [{ text: { brandName: 'H', tagline: 'H' } }, [690, 304, 540, 270]],
  ]
  for (const { width, height } of sizes) {
    // The expected places shrink with the frame's height: at 360 the 690 becomes 230.
    const scale = height / 1080
    for (const [change, expected] of places) {
      const { logo } = drawnGroup({ width, height }, card(change))
      ;[logo.x, logo.y, logo.width, logo.height].forEach((value, index) => expect(Math.abs(value - expected[index]! * scale), JSON.stringify(change)).toBeLessThanOrEqual(1.5))
    }
  }

  // Beside the logo, the name counts with the width of its lighter weight and without its letters drawn together.
  const [, { width, height }] = sizes
  const { ctx } = canvasOf(sizes[1])
  ctx.font = '700 92px Inter'
  // Logo, gap and name. The name is measured here at weight 700, although it is drawn at 800
  // further down.
  const groupWidth = 540 + 43 + ctx.measureText('HHHH').width
  const { logo, text } = drawnGroup({ width, height }, card({ layout: 'logo-left', ...named }))
  expect(Math.abs(logo.x - (width - groupWidth) / 2)).toBeLessThanOrEqual(1)
  ctx.font = '800 92px Inter'
  // Two hundredths of the 92 px font size, drawn together.
  ctx.letterSpacing = '-1.84px'
  const letters = ctx.measureText('HHHH')
  // `actualBoundingBoxLeft` counts leftwards from where the text starts, so it is negative for an
  // H, whose ink begins a little to the right; subtracting it moves the expected edge right.
  expect(Math.abs(text.x - (logo.x + 540 + 43 - letters.actualBoundingBoxLeft))).toBeLessThanOrEqual(1.5)
  expect(Math.abs(text.width - (letters.actualBoundingBoxRight + letters.actualBoundingBoxLeft))).toBeLessThanOrEqual(2)

  // Too wide a name makes everything smaller, about the middle.
  const shrunk = drawnGroup({ width, height }, card({ text: { brandName: 'H'.repeat(60) } }))
  expect(shrunk.text.width / width).toBeGreaterThan(0.84)
  expect(shrunk.text.width / width).toBeLessThan(0.9)
  // Logo and name shrink together, so the logo keeps its shape of 2 to 1 and ends far below its
  // usual 270 px.
  expect(shrunk.logo.width / shrunk.logo.height).toBeCloseTo(2, 1)
  expect(shrunk.logo.height).toBeLessThan(150)
})

test.each([
  ['a name at the left of an upright film', { position: 'left', layout: 'text-only' }, { width: 360, height: 640 }],
  ['a name at its right', { position: 'right', layout: 'text-only' }, { width: 360, height: 640 }],
  ['the name below a large logo at the top', { position: 'top', size: 0.8 }, { width: 640, height: 360 }],
] as const)('%s stays within the frame', (_name, change, size) => {
  const { text } = drawnGroup(size, card({ ...change, text: { brandName: 'HHHH HHHH' } }))
  // The same check for both directions: across with the width, down with the height.
  for (const [start, length, room] of [[text.x, text.width, size.width], [text.y, text.height, size.height]] as const) {
    // This one catches a name that was not drawn at all. Its inside-out box starts at the far edge
    // and ends at 0, which would pass both checks below.
    expect(length).toBeGreaterThan(0)
    expect(start).toBeGreaterThan(0.04 * room)
    expect(start + length).toBeLessThan(0.97 * room)
  }
})

test('movements, a reveal and a shine act on top of each other', () => {
  const [size] = sizes
  // A single key, so the value holds at every progress and the tests need not care about time.
  const constant = (property: 'opacity' | 'scale' | 'x' | 'blur', value: number) => ({ property, keyframes: [{ t: 0, value }] }) as const
  const half = constant('opacity', 0.5)
  const text = { brandName: 'HH HH', tagline: '' }

  // The logo is 180 by 90 px here, and both scales of 0.5 multiply to 45 by 22.5. Its own shift of
  // 0.25 × 640 = 160 px is halved by the group's scale alone, which gives 80.
  const moved = drawnGroup(size, card({ layout: 'logo-only', customAnimation: { tracks: [constant('scale', 0.5)], elements: { logo: [constant('x', 0.25), constant('scale', 0.5)] } } })).logo
  for (const [value, expected] of [[moved.x + moved.width / 2, 320 + 80], [moved.width, 45], [moved.height, 22.5]] as const) expect(Math.abs(value - expected)).toBeLessThanOrEqual(1)

  const strength = (animation: Partial<CardAnimationPreset>, progress: number, line = text) => drawnGroup(size, card({ text: line, customAnimation: animation }), progress).text.strongest / 255
  const faint = { tracks: [half], elements: { name: [half] } }
  // The opacity of the whole and that of the name multiply: 0.5 × 0.5.
  expect(strength(faint, 0.5)).toBeCloseTo(0.25, 1)
  // A tagline is drawn fainter than a name even when nothing moves.
  expect(strength({}, 0.5, { brandName: '', tagline: 'HHHH' })).toBeCloseTo(0.72, 1)
  const reveal = { target: 'name', mode: 'word', start: 0.2, durationFrac: 0.4 } as const
  // At the very start of the reveal no word may show, whatever the other opacities are.
  expect(strength({ ...faint, reveal }, 0.2)).toBe(0)
  // The first word is half in when the second begins to come.
  const comingIn = drawnGroup(size, card({ text, customAnimation: { reveal } }), 0.3)
  expect(comingIn.text.strongest / 255).toBeCloseTo(0.5, 1)
  // A reveal of the tagline must leave the name fully visible.
  expect(strength({ reveal: { ...reveal, target: 'tagline' } }, 0.2)).toBe(1)

  // On black letters only the light shows, as strong as the text itself.
  const black = { brandName: 'HHHHHH', color: '#000000' }
  const shine = { target: 'both', start: 0.4, durationFrac: 0.2, intensity: 0.8 } as const
  const light = (progress: number, tracks: CardAnimationPreset['tracks'] = []) =>
    drawnGroup(size, card({ text: black, layout: 'text-only', customAnimation: { tracks, shine } }), progress, '#000000').light.strongest / 255
  // Just outside the span from 0.4 to 0.6 there must be no trace of light.
  expect([light(0.39), light(0.61)]).toEqual([0, 0])
  expect(light(0.51)).toBeGreaterThan(0.7)
  // Compared as a ratio, because the light's own strength at this moment is not exactly known.
  expect(light(0.51, [half]) / light(0.51)).toBeCloseTo(0.5, 1)
})

test('a blur is as many pixels wide in a large frame as in a small one', () => {
  // Follows the middle row through the left half of the frame, which crosses one edge of the logo,
  // and counts pixels between about 10 and 90 percent opaque.
  const softEdge = (size: { width: number; height: number }) => {
    const { ctx } = canvasOf(size)
    // At size 0.6 the logo is 432 px wide in the small frame and begins at 104, so its blurred
    // edge has room on both sides.
    drawCardGroup({ ctx, ...size, logo: redLogo, side: card({ layout: 'logo-only', size: 0.6, customAnimation: { tracks: [{ property: 'blur', keyframes: [{ t: 0, value: 8 }] }] } }), progress: 0 })
    const { data } = ctx.getImageData(0, size.height / 2, size.width / 2, 1)
    return Array.from({ length: size.width / 2 }, (_, x) => data[x * 4 + 3]!).filter((alpha) => alpha > 26 && alpha < 229).length
  }
  const [small, large] = sizes.map(softEdge)
  // A sharp edge would leave next to no half-transparent pixels, so this shows that there is a
  // blur at all.
  expect(small).toBeGreaterThan(14)
  expect(Math.abs(small! - large!)).toBeLessThanOrEqual(2)
})

test('a worker draws the same pictures as the page', async () => {
  const size = { width: 320, height: 180 }
  // Letters from beyond the basic Latin file, which the worker has to load for itself.
  const side = card({ durationMs: 900, preset: 'zoom-in', text: { brandName: 'Śnieg i sól', tagline: 'Жара' } })
  // Null removes the still animation that `card` puts in, so the preset with its glow, reveal and
  // shine is at work. 900 ms at 7 pictures a second are 6.3, which count as 7; being odd, they
  // also leave a last batch of one.
  const film = { side: { ...side, customAnimation: null }, logoDataUrl: '', ...size, frameRate: 7 }
  const frames: Uint8Array[] = []
  const progress: number[] = []
  for await (const batch of renderCardFrames(film, { onProgress: (done) => progress.push(done) })) frames.push(...batch)
  expect(frames).toHaveLength(7)
  // Progress is reported when the next batch is asked for, so the last report comes just before
  // the loop ends.
  expect(progress.at(-1)).toBe(1)
  for (const [index, frame] of frames.entries()) {
    const [here, there] = [canvasOf(size).ctx, canvasOf(size).ctx]
    drawCardBackground(here, size.width, size.height, film.side)
    // Seven pictures span 0 to 1 in six steps, so the last one shows the card's very end.
    drawCardGroup({ ctx: here, ...size, logo: null, side: film.side, progress: index / 6 })
    there.drawImage(await createImageBitmap(new Blob([frame as BlobPart])), 0, 0)
    const drawn = there.getImageData(0, 0, size.width, size.height).data
    const farthest = here.getImageData(0, 0, size.width, size.height).data.reduce((most, value, place) => Math.max(most, Math.abs(value - drawn[place]!)), 0)
    // Not zero, since the worker smooths the grain out of its background and the page does not.
    expect(farthest, `frame ${index}`).toBeLessThanOrEqual(6)
  }
})

test('pictures of the largest card are drawn as they are taken, none beyond the next batch, and not after a cancel', async () => {
  const asked = vi.spyOn(Worker.prototype, 'postMessage')
  const ended = vi.spyOn(Worker.prototype, 'terminate')
  const calledOff = new AbortController()
  // 480 pictures of this size, far too many to be held at once.
  const film = { side: card({ durationMs: 8000, text: { brandName: 'Long' } }), logoDataUrl: '', width: 3840, height: 2160, frameRate: 60 }
  const frames = renderCardFrames(film, { signal: calledOff.signal })
  const batch = ((await frames.next()).value as Uint8Array[]).length
  // Time in which a painter that runs ahead would ask for more.
  await new Promise((later) => setTimeout(later, 500))
  // One batch was taken and one is being drawn in advance.
  expect(asked.mock.calls.length).toBe(2 * batch)
  await frames.next()
  // Left waiting on purpose, so that the cancel arrives while a batch is still being drawn.
  const next = frames.next()
  calledOff.abort(new Error('called off'))
  await expect(next).rejects.toThrow('called off')
  // A set, because each painter is ended twice: by the cancel and again when the generator
  // finishes.
  expect(new Set(ended.mock.contexts).size).toBe(batch)
})
