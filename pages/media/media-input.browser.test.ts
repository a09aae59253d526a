import { expect, test } from 'vitest'
import { StreamingVideoDecoder } from '../export/streaming-video-decoder'
import { ForwardFrameSource } from './forward-frame-source'

/** A page's own recording of a picture that is white from its second second on. */
async function recordOnPage(seconds: number, sliceMs?: number): Promise<string> {
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d')!
  const began = performance.now()
  const drawing = setInterval(() => {
    context.fillStyle = performance.now() - began > 1000 ? 'white' : 'black'
    context.fillRect(0, 0, canvas.width, canvas.height)
  }, 30)
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/mp4' })
  const pieces: Blob[] = []
  recorder.ondataavailable = ({ data }) => pieces.push(data)
  recorder.start(sliceMs)
  await new Promise((done) => setTimeout(done, seconds * 1000))
  await new Promise((done) => {
    recorder.onstop = done
    recorder.stop()
  })
  clearInterval(drawing)
  return URL.createObjectURL(new Blob(pieces, { type: 'video/mp4' }))
}

test.each([{ sliceMs: undefined }, { sliceMs: 400 }])('an MP4 that a page has recorded plays to its end (pieces of $sliceMs ms)', async ({ sliceMs }) => {
  const url = await recordOnPage(3, sliceMs)
  const recording = new StreamingVideoDecoder()
  const webcam = new ForwardFrameSource()
  try {
    await recording.loadMetadata(url)
    expect(recording.piecesOf().at(-1)?.endSec).toBeGreaterThan(2)
    await webcam.initialize(url)
    const picture = (await webcam.getFrameAtTime(2.5))!
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(picture, 0, 0)
    picture.close()
    expect(context.getImageData(0, 0, 1, 1).data[0]).toBeGreaterThan(200)
  } finally {
    recording.destroy()
    await webcam.destroy()
    URL.revokeObjectURL(url)
  }
})
