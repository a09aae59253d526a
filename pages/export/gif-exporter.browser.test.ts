import { expect, test } from 'vitest'
import { readFrameNumber } from '../../testing/frame-number'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { sceneProjectOf } from '../render/scene/project'
import { GifExporter, type GifExportConfig } from './gif-exporter'
import { SegmentedPictures } from './segments/segmented-pictures'

const size = { width: 320, height: 180 }
/** The recording fills the frame, so that its numbers can be read. */
const bare = { padding: { top: 0, right: 0, bottom: 0, left: 0, linked: true }, borderRadius: 0, shadowIntensity: 0, showCursor: false }

const addressOf = (name: string) => new URL(`/.cache/media/${name}`, location.href).href

async function makeGif(changes: Partial<GifExportConfig>, workers?: number) {
  const project = sceneProjectOf(normalizeEditorState(bare), { cursorTelemetry: [] })
  const { blob, error } = await new GifExporter({
    videoUrl: addressOf('numbered-6s.mp4'), ...size, frameRate: 15, loop: true,
    createPictures: () => new SegmentedPictures({ ...size, project, workers }), ...changes,
  }).export()
  expect(error).toBeUndefined()
  return blob!
}

/** What each picture shows and how long it stays, in hundredths of a second. */
async function picturesIn(gif: Blob) {
  const decoder = new ImageDecoder({ data: await gif.arrayBuffer(), type: 'image/gif' })
  await Promise.all([decoder.completed, decoder.tracks.ready])
  const { frameCount, repetitionCount } = decoder.tracks.selectedTrack!
  const context = new OffscreenCanvas(size.width, size.height).getContext('2d', { willReadFrequently: true })!
  const pictures: { number: number; stays: number }[] = []
  for (let frameIndex = 0; frameIndex < frameCount; frameIndex += 1) {
    const { image } = await decoder.decode({ frameIndex })
    context.drawImage(image, 0, 0)
    pictures.push({ number: readFrameNumber(context.getImageData(0, 0, size.width, size.height).data, size.width, size.height), stays: image.duration! / 10_000 })
    image.close()
  }
  decoder.close()
  return { pictures, repetitionCount }
}

test.each([15, 20, 25, 30])('ten seconds at %i frames a second last ten seconds, and each picture comes at its time', async (frameRate) => {
  const gif = await makeGif({ frameRate, loop: frameRate !== 20, speedRegions: [{ startMs: 0, endMs: 6000, speed: 0.6 }] })
  const { pictures, repetitionCount } = await picturesIn(gif)
  expect(repetitionCount).toBe(frameRate === 20 ? 0 : Infinity)
  let shownFrom = 0
  for (const { number, stays } of pictures) {
    expect(Math.abs(number - (shownFrom / 100) * 0.6 * 30), `${number} after ${shownFrom} hundredths`).toBeLessThanOrEqual(1)
    shownFrom += stays
  }
  expect(shownFrom).toBe(1000)
})

test('where nothing changes the picture stays, also where another worker goes on', async () => {
  const gif = await makeGif({ videoUrl: addressOf('still-8s.mp4') }, 3)
  const { pictures } = await picturesIn(gif)
  expect(pictures.map(({ number }) => number)).toEqual([0, 1, 2, 3])
  expect(pictures.reduce((sum, { stays }) => sum + stays, 0)).toBe(800)
})
