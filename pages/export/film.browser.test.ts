/*
 * Checks that webcam and avatar films opened for an export keep their transparency and the colours
 * a browser shows. The first test compares measured pixels with a video element playing the same
 * file, the second the colour matrix of a film that names none.
 */
import { expect, test } from 'vitest'
import { madeMedia } from '../../testing/made-media'
import { completeColorSpace } from '../render/processor/colors'
import { openFilmFile } from './film'

const url = madeMedia('cut-out-1s.webm')

/**
 * Takes one pixel from the left half, on the person, and one from the right half, where nothing
 * should be.
 */
function pixelsOf(picture: CanvasImageSource): number[][] {
  const context = new OffscreenCanvas(160, 120).getContext('2d')!
  context.drawImage(picture, 0, 0, 160, 120)
  return [40, 120].map((x) => [...context.getImageData(x, 60, 1, 1).data])
}

test.each(['avatar', 'webcam'] as const)('a cut-out person in the %s has nothing behind them, and the colours of the preview, also where the file names none', async (id) => {
  const preview = document.createElement('video')
  preview.src = url
  // Waits until a frame is really presented; drawing the element earlier could give an empty
  // picture.
  await new Promise((done) => preview.requestVideoFrameCallback(done))
  const film = await openFilmFile(id, url)
  const picture = (await film.pictureAt(0))!
  const [skin, nothing] = pixelsOf(picture)
  const [shownSkin] = pixelsOf(preview)
  picture.close()
  film.destroy()
  expect(nothing![3]).toBe(0)
  expect(skin!.every((channel, index) => Math.abs(channel - shownSkin![index]!) <= 3), `${skin} instead of ${shownSkin}`).toBe(true)
})

test('a large webcam film that leaves its colours open is painted in those that players take for it', async () => {
  const film = await openFilmFile('webcam', madeMedia('colours-left-open.webm'))
  const picture = (await film.pictureAt(0))!
  // Read before the picture is closed, as a closed frame no longer tells its colours.
  const { matrix } = completeColorSpace(picture)
  picture.close()
  film.destroy()
  expect(matrix).toBe('smpte170m')
})
