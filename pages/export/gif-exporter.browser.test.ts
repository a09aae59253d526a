/*
 * Exports short made films as GIFs and decodes them again, to check timing, looping, colours and
 * hidden areas as a viewer would see them. Films go through makeGif, which runs GifExporter over
 * SegmentedPictures, and the blob goes to picturesIn, which yields pixels and durations. Most
 * checks then read the number drawn into a picture and compare it with the time at which that
 * picture is shown. The pixels come from a browser decoder, so the file's own structure is tested
 * too.
 */
import { ALL_FORMATS, Input, UrlSource, VideoSampleSink } from 'mediabunny'
import { expect, test } from 'vitest'
import { readFrameNumber } from '../../testing/frame-number'
import { bareLook, madeMedia } from '../../testing/made-media'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { sceneProjectOf } from '../render/scene/project'
import { GifExporter, type GifExportConfig } from './gif-exporter'
import { SegmentedPictures } from './segments/segmented-pictures'

/**
 * Width and height are taken out of the changes so that the exporter and its pictures get the same
 * size. The other changes are spread last and may replace anything here, even createPictures; a
 * caller who does that also decides on the project and the workers.
 */
async function makeGif({ width, height, ...changes }: Partial<GifExportConfig>, workers?: number) {
  const size = { width: width ?? 320, height: height ?? 180 }
  const project = sceneProjectOf(normalizeEditorState(bareLook), { cursorTelemetry: [] })
  const { blob, error } = await new GifExporter({
    videoUrl: madeMedia('numbered-6s.mp4'), ...size, frameRate: 15, loop: true,
    createPictures: () => new SegmentedPictures({ ...size, project, workers }), ...changes,
  }).export()
  expect(error).toBeUndefined()
  return blob!
}

interface ShownPicture {
  pixels: Uint8ClampedArray
  /** In hundredths of a second. */
  stays: number
}

/**
 * Durations come in microseconds, so 70,000 becomes 7 hundredths. Each decoded image is closed
 * once its pixels have been copied out.
 */
async function picturesIn(gif: Blob): Promise<{ pictures: ShownPicture[]; repetitionCount: number }> {
  const decoder = new ImageDecoder({ data: await gif.arrayBuffer(), type: 'image/gif' })
  await Promise.all([decoder.completed, decoder.tracks.ready])
  const { frameCount, repetitionCount } = decoder.tracks.selectedTrack!
  const pictures: ShownPicture[] = []
  for (let frameIndex = 0; frameIndex < frameCount; frameIndex += 1) {
    const { image } = await decoder.decode({ frameIndex })
    pictures.push({ pixels: pixelsOf(image.displayWidth, image.displayHeight, (context) => context.drawImage(image, 0, 0)), stays: image.duration! / 10_000 })
    image.close()
  }
  decoder.close()
  return { pictures, repetitionCount }
}

function pixelsOf(width: number, height: number, draw: (context: OffscreenCanvasRenderingContext2D) => void): Uint8ClampedArray {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  draw(context)
  return context.getImageData(0, 0, width, height).data
}

/**
 * Reads at 320 by 180, the default size of makeGif, so it does not fit films made at another size.
 */
const numberIn = ({ pixels }: ShownPicture) => readFrameNumber(pixels, 320, 180)
const lengthOf = (pictures: ShownPicture[]) => pictures.reduce((sum, { stays }) => sum + stays, 0)

// Six seconds at speed 0.6 last 6 / 0.6 = 10 seconds, or 1000 hundredths. At 15 frames a second a
// frame lasts 6.67 hundredths, which the file must spread as 7, 6, 7 and so on without drifting.
// The run at 20 also covers a film that plays once, for which the decoder reports 0 repetitions.
test.each([15, 20, 25, 30])('ten seconds at %i frames a second last ten seconds, and each picture comes at its time', async (frameRate) => {
  const gif = await makeGif({ frameRate, loop: frameRate !== 20, speedRegions: [{ startMs: 0, endMs: 6000, speed: 0.6 }] })
  const { pictures, repetitionCount } = await picturesIn(gif)
  expect(repetitionCount).toBe(frameRate === 20 ? 0 : Infinity)
  let shownFrom = 0
  for (const picture of pictures) {
    const number = numberIn(picture)
    // The recording counts 30 numbers a second: after 500 hundredths of film, 5 × 0.6 × 30 = 90 is
    // due, give or take one.
    expect(Math.abs(number - (shownFrom / 100) * 0.6 * 30), `${number} after ${shownFrom} hundredths`).toBeLessThanOrEqual(1)
    shownFrom += picture.stays
  }
  expect(shownFrom).toBe(1000)
})

// In the second case two seconds at speed 0.0025 last 800 seconds, or 80,000 hundredths, more than
// the 65,535 one picture can hold. At one frame a second, 655 frames fit into the first picture,
// and a see-through one that still shows number 0 holds the other 14,500.
test.each([
  { name: 'where nothing changes the picture stays, also where another worker goes on', changes: {}, numbers: [0, 1, 2, 3], length: 800 },
  {
    name: 'a picture stays for longer than a GIF can say', numbers: [0, 0], length: 80_000,
    changes: { frameRate: 1, trimRegions: [{ startMs: 2000, endMs: 8000 }], speedRegions: [{ startMs: 0, endMs: 2000, speed: 0.0025 }] },
  },
])('$name', async ({ changes, numbers, length }) => {
  const { pictures } = await picturesIn(await makeGif({ videoUrl: madeMedia('still-8s.mp4'), ...changes }, 3))
  expect(pictures.map(numberIn)).toEqual(numbers)
  expect(lengthOf(pictures)).toBe(length)
})

test('with 255 colours a picture is off by little, and on the whole by nothing', async () => {
  const size = { width: 640, height: 360 }
  const videoUrl = madeMedia('colours-2s.mp4')
  const { pictures } = await picturesIn(await makeGif({ videoUrl, ...size }, 2))
  const video = (await new Input({ source: new UrlSource(videoUrl), formats: ALL_FORMATS }).getPrimaryVideoTrack())!
  // Picture 20 is compared with the film at 20 / 15 = 1.33 seconds. This needs a picture for every
  // frame up to there, as merged ones would shift the index.
  for (const index of [0, 20]) {
    const sample = (await new VideoSampleSink(video).getSample(index / 15))!
    const film = pixelsOf(size.width, size.height, (context) => sample.draw(context, 0, 0))
    sample.close()
    const differences = [...film].map((value, at) => pictures[index]!.pixels[at]! - value)
    const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
    // The first mean limits how far single values stray; the signed one below lets errors cancel
    // out, and so finds a picture that is too bright or too dark as a whole.
    expect(mean(differences.map(Math.abs)), `picture ${index}`).toBeLessThan(4)
    expect(Math.abs(mean(differences)), `picture ${index}`).toBeLessThan(0.5)
  }
})

test('what is hidden on the recording stays hidden in a zoom', async () => {
  const size = { width: 320, height: 180 }
  // Counts the pictures in which the number can be seen. It brings its own createPictures because
  // the project of makeGif has neither zoom nor annotations.
  const seen = async (annotationRegions: object[]) => {
    const zoomRegions = [{ id: 'zoom', startMs: 500, endMs: 4500, depth: 4, focus: { cx: 0.3, cy: 0.3 }, mode: 'manual' }]
    const project = sceneProjectOf(normalizeEditorState({ ...bareLook, zoomRegions, annotationRegions }), { cursorTelemetry: [] })
    const { pictures } = await picturesIn(await makeGif({ createPictures: () => new SegmentedPictures({ ...size, project }) }))
    // Only the number's squares are white.
    return pictures.filter(({ pixels }) => pixels.some((value, at) => at % 4 === 1 && value > 200)).length
  }
  const area = { id: 'area', type: 'blur', startMs: 0, endMs: 6000, onRecording: true, position: { x: 0, y: 25 }, size: { width: 100, height: 50 }, blurColor: '#808080' }
  // Without the area the number must show, or the zero below would prove nothing.
  expect(await seen([])).toBeGreaterThan(30)
  expect(await seen([area])).toBe(0)
})
