/*
 * Tests the widget's picture, colour and chip code in a real browser, because it needs canvases,
 * image decoding and layout. The compression tests paint a canvas with the helpers here, compress
 * it and decode the data URL again with `open`, so that size and pixels can be checked. The theme
 * test sets variables on the document's root element, and the component tests render into the
 * `root` made before each test. Styles on the document's element outlast a test, so they are
 * cleared after each.
 */
import type { Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { pageRoot } from '../../testing/page-root'
import '../shell/theme.css'
import { ReporterChip } from './reporter-chip'
import { ScreenshotAnnotator } from './screenshot-annotator'
import { compressImageFile, compressScreenshot, decodeDataUrlText } from './screenshot-compression'
import { buildWidgetTheme, hslToHex, parseCssColor } from './widget-theme'

let root: Root
beforeEach(() => { root = pageRoot() })
// Otherwise the `--brand` of #fff from one row below would still stand in the next, which expects
// the fallback #22d3ee.
afterEach(() => document.documentElement.removeAttribute('style'))

function canvas(width: number, height: number, draw: (context: CanvasRenderingContext2D) => void): HTMLCanvasElement {
  // The size comes before the drawing, since setting it wipes a canvas.
  const made = Object.assign(document.createElement('canvas'), { width, height })
  draw(made.getContext('2d')!)
  return made
}
const png = (of: HTMLCanvasElement) => new Promise<Blob>((done) => of.toBlob((blob) => done(blob!)))

/** What no encoding makes short. */
function noise(context: CanvasRenderingContext2D): void {
  const { width, height } = context.canvas
  const image = context.createImageData(width, height)
  let seed = 1
  // A seeded generator, so each run paints the same pixels: seed 1 becomes 48271, whose low byte
  // 143 is the first red value. Every fourth byte is alpha, kept opaque without moving the seed.
  for (let at = 0; at < image.data.length; at++) image.data[at] = at % 4 === 3 ? 255 : (seed = (seed * 48271) % 2147483647) & 255
  context.putImageData(image, 0, 0)
}

async function open(dataUrl: string) {
  const bitmap = await createImageBitmap(await (await fetch(dataUrl)).blob())
  const context = canvas(bitmap.width, bitmap.height, (into) => into.drawImage(bitmap, 0, 0)).getContext('2d')!
  return { width: bitmap.width, height: bitmap.height, colourAt: (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data.subarray(0, 3)] }
}

test('a picture becomes as small as its text must be, and no smaller', async () => {
  const noisy = canvas(400, 200, noise)
  const best = compressScreenshot(noisy)
  expect(best).toBe(noisy.toDataURL('image/jpeg', 0.92))
  // The limit counts characters of the data URL: one fewer than the best needs, and the next
  // quality is taken. A limit of 10 is shorter than the URL's own header, so no encoding can meet
  // it; a smaller picture of the same proportions still comes back.
  expect(compressScreenshot(noisy, best.length - 1)).toBe(noisy.toDataURL('image/jpeg', 0.85))
  expect(await open(compressScreenshot(noisy, 10))).toMatchObject({ width: 137, height: 69 })
})

test('a file stays as it is where it can, and loses neither its clear parts nor its picture where it cannot', async () => {
  const half = await png(canvas(300, 300, (context) => {
    noise(context)
    context.clearRect(0, 0, 150, 300)
  }))
  expect(await compressImageFile(half)).toMatch(/^data:image\/png/)
  const smaller = await compressImageFile(half, 60_000)
  expect(smaller).toMatch(/^data:image\/jpeg/)
  // The point lies in the cleared left half. JPEG has no alpha, and a canvas encodes clear pixels
  // as black unless something is painted beneath them.
  expect((await open(smaller)).colourAt(20, 20)).toEqual([255, 255, 255])

  // Text under a picture's type cannot be decoded, so it comes back whole, although 500 bytes are
  // over the limit of 100.
  const words = new Blob(['x'.repeat(500)], { type: 'image/png' })
  expect(decodeDataUrlText(await compressImageFile(words, 100))).toBe('x'.repeat(500))

  // Wider than any JPEG may be.
  const wide = await png(canvas(65_530, 8, (context) => {
    noise(context)
    context.fillStyle = 'red'
    context.fillRect(0, 0, 30_000, 8)
  }))
  const narrower = await open(await compressImageFile(wide, 100_000))
  expect(narrower.width).toBeLessThan(65_500)
  // Much red rules out a black picture, little green a white one.
  expect(narrower.colourAt(100, 1)[0]).toBeGreaterThan(200)
  expect(narrower.colourAt(100, 1)[1]).toBeLessThan(60)
})

// Bytes that are not UTF-8 become the replacement character; a malformed URL gives null.
test.each([
  ['data:text/plain,a%20b', 'a b'],
  ['data:text/plain;base64,w6Ag4oKs', 'à €'],
  ['data:text/plain;base64,/w==', '\ufffd'],
  ['data:,%zz', null],
  ['data:;base64,*', null],
  ['data:text/plain', null],
  ['text,a', null],
])('%s says %j', (dataUrl, text) => expect(decodeDataUrlText(dataUrl)).toBe(text))

// Where `--primary` cannot be read, `--accent` and then `--brand` are used, and at last a fixed
// colour. The text on a light accent is dark.
test.each([
  [{ '--primary': '221 83% 53%' }, '#2463eb', '#ffffff'],
  [{ '--primary': 'var(--none)', '--accent': ' rgb(10, 20, 30) ' }, '#0a141e', '#ffffff'],
  [{ '--primary': 'tomato', '--accent': 'none', '--brand': '#fff' }, '#ffffff', '#09090b'],
  [{ '--primary': 'x', '--accent': 'x' }, '#22d3ee', '#09090b'],
])('a page with %j lends the widget %s', (variables, accent, accentText) => {
  for (const [name, value] of Object.entries(variables)) document.documentElement.style.setProperty(name, value)
  expect(buildWidgetTheme(true)).toMatchObject({ accent, accentText, bg: '#1c1c1e' })
})

test('colours are read in the notations that pages use', () => {
  // Alpha is dropped: #abcd doubles to aa, bb, cc, which is 170, 187, 204.
  const read = ['#abcd', '#AABBCCDD', '#abcde', 'rgb(10, 20, 30)', 'rgb(10 20 30)', 'hsl(120, 100%, 50%)', 'red'].map(parseCssColor)
  expect(read).toEqual([[170, 187, 204], [170, 187, 204], null, [10, 20, 30], null, [0, 255, 0], null])
  expect(hslToHex(0, 0, 100)).toBe('#ffffff')
})

test('the chip names the reporter, with initials in place of a picture that does not load', async () => {
  const theme = buildWidgetTheme(false)
  root.render(<ReporterChip theme={theme} reporter={{ name: ' ada king lovelace', email: 'ada@example.com', role: 'QA', avatarUrl: 'data:image/png,none' }} />)
  // The initials AK come from the first two words of the trimmed name; the email stands only in
  // the title.
  await expect.element(page.getByTitle('ada king lovelace · ada@example.com · QA')).toHaveTextContent('AKada king lovelace · QA')
  root.render(<ReporterChip theme={theme} reporter={null} />)
  await expect.element(page.getByTitle(/^No reporter identity/)).toHaveTextContent(/^Anonymous$/)
})

test('marks go into the picture at its own size, and can be taken back', async () => {
  await page.viewport(600, 600)
  const save = vi.fn<(image: string) => void>()
  const cancel = vi.fn()
  const white = canvas(2000, 1000, (context) => {
    context.fillStyle = 'white'
    context.fillRect(0, 0, 2000, 1000)
  }).toDataURL()
  root.render(<ScreenshotAnnotator imageSrc={white} onSave={save} onCancel={cancel} />)
  const button = (name: string) => page.getByRole('button', { name })
  await expect.element(button('Save annotation')).toBeEnabled()
  const shown = document.querySelector('canvas')!
  // Measured only once saving is enabled, which waits for the picture to load.
  const { left, top, width } = shown.getBoundingClientRect()
  const scale = 2000 / width
  // Takes places in the picture's own pixels. Were it shown 500 wide, the scale would be 4 and x
  // 800 would lie 200 from the left edge.
  const draw = (...places: [number, number][]) => places.forEach(([x, y], index) => {
    const at = { clientX: left + x / scale, clientY: top + y / scale, pointerId: 1, isPrimary: true, bubbles: true }
    if (index === 0) shown.dispatchEvent(new PointerEvent('pointerdown', at))
    shown.dispatchEvent(new PointerEvent('pointermove', at))
    if (index === places.length - 1) shown.dispatchEvent(new PointerEvent('pointerup', at))
  })
  // The real method throws for a pointer that is not active, as those of made-up events are not.
  shown.setPointerCapture = () => {}

  draw([200, 200], [800, 200])
  await button('Circle tool').click()
  await button('Color #3b82f6').click()
  draw([1400, 500], [1600, 500])
  // A circle of radius 100 inside one of 200, both around 1400, 500. Undo takes only the later
  // one, so below the centre y 700 is blue and y 600 white.
  draw([1400, 500], [1500, 500])
  await userEvent.keyboard('{Control>}z{/Control}')
  await button('Save annotation').click()
  const saved = await open(save.mock.calls[0][0])
  expect(saved).toMatchObject({ width: 2000, height: 1000 })
  const near = (colour: number[], wanted: number[]) => colour.every((channel, index) => Math.abs(channel - wanted[index]) < 60)
  expect(near(saved.colourAt(500, 200), [0xef, 0x44, 0x44])).toBe(true)
  expect(near(saved.colourAt(1400, 700), [0x3b, 0x82, 0xf6])).toBe(true)
  expect(near(saved.colourAt(1400, 600), [255, 255, 255])).toBe(true)
  expect(near(saved.colourAt(500, 210), [255, 255, 255])).toBe(true)

  await button('Clear all').click()
  await expect.element(button('Undo')).toBeDisabled()
  expect(cancel).not.toHaveBeenCalled()
  await page.getByRole('dialog').click({ position: { x: 5, y: 5 } })
  expect(cancel).toHaveBeenCalledOnce()
})

test('a picture that does not load takes no marks and cannot be replaced by nothing', async () => {
  root.render(<ScreenshotAnnotator imageSrc="data:image/png,none" onSave={() => {}} onCancel={() => {}} />)
  await expect.element(page.getByRole('alert')).toHaveTextContent('cannot be drawn on')
  await expect.element(page.getByRole('button', { name: 'Save annotation' })).toBeDisabled()
})
