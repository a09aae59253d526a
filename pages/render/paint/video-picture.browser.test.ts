/*
 * Shows a single-colour I420 frame through VideoPicture on a WebGL renderer, then reads one pixel
 * from the middle of the 64 x 64 canvas. The planes hold red, so the pixel must come back nearly
 * pure red whatever the recording's size.
 */
import { expect, test } from 'vitest'
import { startRenderer } from './renderer-start'
import { VideoPicture } from './video-picture'

/** A frame of one colour, in the planes of a decoder. */
function redFrame(width: number, height: number): VideoFrame {
  // Rounding up leaves room for a last odd column or row: 46 x 30 gives 23 * 15 = 345 samples for
  // each colour plane.
  const chroma = Math.ceil(width / 2) * Math.ceil(height / 2)
  const planes = new Uint8Array(width * height + 2 * chroma)
  // With limited-range bt709, red comes out as (63 - 16) / 219 + 1.5748 * (240 - 128) / 224, about
  // 1.
  planes.fill(63, 0, width * height)
  planes.fill(102, width * height, width * height + chroma)
  planes.fill(240, width * height + chroma)
  const colorSpace = { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709', fullRange: false } as const
  return new VideoFrame(planes, { format: 'I420', codedWidth: width, codedHeight: height, timestamp: 0, colorSpace })
}

test.each([[64, 32], [1100, 680], [46, 30], [50, 26]])('a recording of %i x %i shows its colours', async (width, height) => {
  const started = await startRenderer(['webgl'], { width: 64, height: 64 }, 'No renderer.')
  const picture = new VideoPicture(started)
  const frame = redFrame(width, height)
  await picture.show(frame)
  frame.close()
  const whole = { x: 0, y: 0, width: 64, height: 64 }
  picture.paint({ picture: whole, outline: { ...whole, radius: 0 }, colorMatrix: null, blurPx: 0 }, { x: 0, y: 0, width: 1, height: 1 }, 1)
  started.renderer.render(picture.view)
  const copy = new OffscreenCanvas(64, 64).getContext('2d')!
  copy.drawImage(started.renderer.canvas, 0, 0)
  const [red, green, blue] = copy.getImageData(32, 32, 1, 1).data
  picture.destroy()
  started.renderer.destroy({ removeView: true })
  expect(red).toBeGreaterThan(235)
  expect(Math.max(green!, blue!)).toBeLessThan(20)
})
