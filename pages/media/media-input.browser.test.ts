/*
 * Records a canvas that turns from black to white, then opens the MP4 with two readers.
 * `StreamingVideoDecoder` tells where the last piece ends, and `ForwardFrameSource` must give a
 * white picture half a second before that.
 */
import { expect, test } from 'vitest'
import { eventually } from '../../testing/eventually'
import { StreamingVideoDecoder } from '../export/streaming-video-decoder'
import { ForwardFrameSource } from './forward-frame-source'

/** A page's own recording of three seconds or more, in whose last two the picture is white. */
async function recordOnPage(sliceMs?: number): Promise<string> {
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d')!
  let pictures = 0
  const drawing = setInterval(() => {
    // At 30 ms a tick, 30 black pictures take about 0.9 s; waiting for more than 100 leaves some
    // 70 white ones, about 2.1 s.
    context.fillStyle = ++pictures > 30 ? 'white' : 'black'
    context.fillRect(0, 0, canvas.width, canvas.height)
  }, 30)
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/mp4' })
  const pieces: Blob[] = []
  recorder.ondataavailable = ({ data }) => pieces.push(data)
  recorder.start(sliceMs)
  // A busy machine may draw nothing for a while.
  await eventually(() => expect(pictures).toBeGreaterThan(100))
  await new Promise((done) => {
    // The last data arrives before the stop event, so `pieces` is complete once this resolves.
    recorder.onstop = done
    recorder.stop()
  })
  clearInterval(drawing)
  return URL.createObjectURL(new Blob(pieces, { type: 'video/mp4' }))
}

test.each([{ sliceMs: undefined }, { sliceMs: 400 }])('an MP4 that a page has recorded plays to its end (pieces of $sliceMs ms)', async ({ sliceMs }) => {
  const url = await recordOnPage(sliceMs)
  const recording = new StreamingVideoDecoder()
  const webcam = new ForwardFrameSource()
  try {
    await recording.loadMetadata(url)
    const { endSec } = recording.piecesOf().at(-1)!
    expect(endSec).toBeGreaterThan(2)
    await webcam.initialize(url)
    const picture = (await webcam.getFrameAtTime(endSec - 0.5))!
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(picture, 0, 0)
    picture.close()
    // Red alone tells white from black, and 200 leaves room for lossy coding.
    expect(context.getImageData(0, 0, 1, 1).data[0]).toBeGreaterThan(200)
  } finally {
    recording.destroy()
    await webcam.destroy()
    URL.revokeObjectURL(url)
  }
})
