/*
 * Feeds hand-made I420 frames through the video picture, renders them with WebGL and checks pixels
 * read back from the canvas. One test covers colours at awkward sizes, the other the turning of
 * rotated recordings. Both close the frame before painting, so the picture has to live on what it
 * took during show.
 */
import { expect, test } from 'vitest'
import { startRenderer } from './renderer-start'
import { VideoPicture } from './video-picture'

/** A frame of one colour, in the planes of a decoder. */
function redFrame(width: number, height: number): VideoFrame {
  // Halves are rounded up, as I420 stores them: 50 x 26 has chroma planes of 25 x 13, or 325 bytes
  // each.
  const chroma = Math.ceil(width / 2) * Math.ceil(height / 2)
  const planes = new Uint8Array(width * height + 2 * chroma)
  // Pure red in limited-range BT.709: luma 63, then the blue difference 102 and the red difference
  // 240.
  planes.fill(63, 0, width * height)
  planes.fill(102, width * height, width * height + chroma)
  planes.fill(240, width * height + chroma)
  const colorSpace = { primaries: 'bt709', transfer: 'bt709', matrix: 'bt709', fullRange: false } as const
  return new VideoFrame(planes, { format: 'I420', codedWidth: width, codedHeight: height, timestamp: 0, colorSpace })
}

// Half of 1100, 46 and 50 is 550, 23 and 25, none a multiple of four, so chroma rows uploaded with
// padding expected would come out skewed.
test.each([[64, 32], [1100, 680], [46, 30], [50, 26]])('a recording of %i x %i shows its colours', async (width, height) => {
  const started = await startRenderer(['webgl'], { width: 64, height: 64 }, 'No renderer.')
  const picture = new VideoPicture(started)
  const frame = redFrame(width, height)
  await picture.show(frame)
  frame.close()
  const whole = { x: 0, y: 0, width: 64, height: 64 }
  picture.paint({ picture: whole, outline: { ...whole, radius: 0 }, shown: { x: 0, y: 0, width: 1, height: 1 } }, 1)
  started.renderer.render(picture.view)
  const copy = new OffscreenCanvas(64, 64).getContext('2d')!
  copy.drawImage(started.renderer.canvas, 0, 0)
  const [red, green, blue] = copy.getImageData(32, 32, 1, 1).data
  picture.destroy()
  started.renderer.destroy({ removeView: true })
  expect(red).toBeGreaterThan(235)
  expect(Math.max(green!, blue!)).toBeLessThan(20)
})

test.each([
  { software: true, rotation: 0 }, { software: true, rotation: 90 }, { software: true, rotation: 180 }, { software: true, rotation: 270 },
  { software: false, rotation: 90 }, { software: false, rotation: 270 },
])('a recording that is to be turned by $rotation degrees stands upright (planes: $software)', async ({ software, rotation }) => {
  const started = await startRenderer(['webgl'], { width: 64, height: 64 }, 'No renderer.')
  // The flag is set by hand instead of taken from the renderer, so that both ways of uploading run
  // on any machine.
  const picture = new VideoPicture({ backend: 'webgl', isSoftware: software })
  // Grey on black: the stored picture is bright in its top left quarter only.
  const planes = new Uint8Array(64 * 32 * 1.5).fill(128)
  // In limited range 235 is white and 16 is black; the chroma of 128 adds no colour.
  for (let at = 0; at < 64 * 32; at++) planes[at] = at % 64 < 32 && at < 64 * 16 ? 235 : 16
  const frame = new VideoFrame(planes, { format: 'I420', codedWidth: 64, codedHeight: 32, timestamp: 0, rotation })
  const seen = { x: 0, y: 0, width: frame.displayWidth, height: frame.displayHeight }
  await picture.show(frame)
  frame.close()
  picture.paint({ picture: seen, outline: { ...seen, radius: 0 }, shown: { x: 0, y: 0, width: 1, height: 1 } }, 1)
  started.renderer.render(picture.view)
  const copy = new OffscreenCanvas(64, 64).getContext('2d')!
  copy.drawImage(started.renderer.canvas, 0, 0)
  const isBright = (x: number, y: number) => copy.getImageData(x * seen.width, y * seen.height, 1, 1).data[0]! > 128
  // Clockwise from the top left, so the index of the bright corner equals the number of quarter
  // turns: 90 degrees brings it to the top right, index 1.
  const corners = [isBright(0.25, 0.25), isBright(0.75, 0.25), isBright(0.75, 0.75), isBright(0.25, 0.75)]
  picture.destroy()
  started.renderer.destroy({ removeView: true })
  expect([seen.width, seen.height]).toEqual(rotation % 180 ? [32, 64] : [64, 32])
  expect(corners.indexOf(true)).toBe(rotation / 90)
  expect(corners.filter(Boolean)).toHaveLength(1)
})
