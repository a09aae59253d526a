/*
 * Checks in a browser how logos are judged by their pixels, and what the overlay shows and reports
 * while it is held, plays and ends. The overlay is rendered into a box of fixed size, and its
 * callbacks write down what they hear. Further renders go to the same root, so a test can turn a
 * held card into a playing one.
 */
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../testing/eventually'
import { defaultIntroOutroSide, type IntroOutroSide } from '../../model/cards'
import '../../shell/theme.css'
import { IntroOutroOverlay, type IntroOutroOverlayProps } from './intro-outro-overlay'
import { detectSolidLogoBackground, sampleLogoDominantColor } from './logo-colours'

/** A logo on a square of a hundred pixels. */
function logoOf(draw: (context: CanvasRenderingContext2D) => void): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: 100, height: 100 })
  draw(canvas.getContext('2d')!)
  return canvas.toDataURL()
}
/**
 * An inset of 30 leaves a square of 40 by 40 pixels in the middle, with nothing drawn around it.
 */
const filled = (color: string, inset = 0) => (context: CanvasRenderingContext2D) => {
  context.fillStyle = color
  context.fillRect(inset, inset, 100 - 2 * inset, 100 - 2 * inset)
}

// The last two values are whether the logo has a solid background, and its dominant colour. That
// colour is null for the white mark as for the broken file.
test.each<[string, string, boolean, string | null]>([
  ['a photograph', logoOf(filled('#336699')), true, '#336699'],
  ['a mark with room around it', logoOf(filled('#ff0000', 30)), false, '#ff0000'],
  ['a mark in a white box', logoOf((context) => [filled('#ffffff'), filled('#00aa00', 25)].forEach((draw) => draw(context))), true, '#00aa00'],
  ['a white mark', logoOf(filled('#ffffff', 30)), false, null],
  ['a broken file', 'data:image/png;base64,AAAA', false, null],
])('%s is judged by its pixels', async (_, logo, isSolid, color) => {
  expect([await detectSolidLogoBackground(logo), await sampleLogoDominantColor(logo)]).toEqual([isSolid, color])
})

function showOverlay() {
  const place = document.body.appendChild(document.createElement('div'))
  Object.assign(place.style, { position: 'fixed', width: '320px', height: '180px' })
  const root = createRoot(place)
  // Runs after a failed test too, so no overlay is left in the page for the next one.
  onTestFinished(() => {
    root.unmount()
    place.remove()
  })
  const heard: number[] = []
  /** When, by the clock of the page's pictures: a busy machine draws them late. */
  const heardMs: number[] = []
  const onEnded = vi.fn()
  // Made once for all renders: the overlay's effects depend on their callbacks, and a new function
  // would start the card anew.
  const onProgress = (progress: number) => {
    heard.push(progress)
    heardMs.push(Number(document.timeline.currentTime))
  }
  // The given props come last, so a test can replace the length of 600 ms.
  const show = (side: Partial<IntroOutroSide>, props: Partial<IntroOutroOverlayProps>) =>
    root.render(<IntroOutroOverlay side={{ ...defaultIntroOutroSide, ...side }} logoDataUrl="" durationMs={600} volume={1} onProgress={onProgress} onEnded={onEnded} {...props} />)
  return { place, heard, heardMs, onEnded, show }
}

test('a card plays on from where it stood, as long as is left of it, and then tells', async () => {
  const { place, heard, heardMs, onEnded, show } = showOverlay()
  const text = { brandName: 'Acme', tagline: '', color: '#ffffff' }
  show({ text }, { frozenProgress: 0.5 })
  // A canvas is 300 wide until something sets its size, so 320, the width of the box, shows that
  // the card was drawn.
  await eventually(() => expect(place.querySelector('canvas')!.width).toBe(320))
  // A held card reports no progress.
  expect(heard).toEqual([])
  show({ text }, { startProgress: 0.5 })
  await eventually(() => expect(onEnded).toHaveBeenCalledOnce())
  // Half of 600 ms is left, so 300 ms lie between the first report and the last. The limit leaves
  // some room.
  expect(heardMs.at(-1)! - heardMs[0]!).toBeGreaterThan(280)
  // Being equal to its own sorted copy shows that the progress never went back.
  expect([heard[0]! >= 0.5, heard.at(-1), heard.toSorted((a, b) => a - b)]).toEqual([true, 1, heard])
})

test("a user's film shows the moment at which the playhead is held, plays on from there, and is waited for when only the host can read it", async () => {
  const { place, heard, onEnded, show } = showOverlay()
  const film = { mode: 'video', videoPath: new URL('/.cache/media/numbered-6s.mp4', location.href).href } as const
  show(film, { durationMs: 6000, frozenProgress: 0.5 })
  await eventually(() => expect(place.querySelector('video')!.currentTime).toBeCloseTo(3))
  // It must not have come to its end before a busy machine looks.
  place.querySelector('video')!.playbackRate = 0.25
  show(film, { durationMs: 6000, startProgress: 0.5 })
  // It reports from the first moment on, and moves once it has decoded something.
  await eventually(() => expect(heard.at(-1)).toBeGreaterThan(heard[0]!))
  // A seek of up to 0.05 s is left out, and playing may thus begin at 2.95 s of 6, which is
  // 0.4917.
  expect([heard[0]! >= 0.49, onEnded.mock.calls.length]).toEqual([true, 0])
  const unreadable = { ...film, videoPath: '/nowhere.avi' }
  show(unreadable, { frozenProgress: 0 })
  await eventually(() => expect(place.textContent).toBe("This clip can't be shown here, but your film will have it."))
  const startedMs = performance.now()
  // The path is the same as before, so the clip stays known as unplayable, and the default 600 ms
  // pass by the clock.
  show(unreadable, {})
  await eventually(() => expect(onEnded).toHaveBeenCalledOnce())
  expect(performance.now() - startedMs).toBeGreaterThan(580)
})
