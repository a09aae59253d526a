import { expect, test, vi } from 'vitest'
import type { AppApi } from '../../../bridge/operations'
import { pickRecorderMimeType, webcamMimeTypes } from './media-choices'
import { StreamedRecorder } from './streamed-recorder'

test('a slow camera’s film is handed over each second, so that a crash takes no more', async () => {
  const pieces: ArrayBuffer[] = []
  const host = {
    openPageRecording: async () => ({ success: true, recordingId: 'a', path: '/a' }),
    appendPageRecording: async (_id: string, bytes: ArrayBuffer) => (pieces.push(bytes), { success: true }),
    discardPageRecording: async () => ({ success: true }),
  } as unknown as AppApi
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d')!
  let pictures = 0
  const drawing = setInterval(() => {
    context.fillStyle = `hsl(${pictures++ * 20} 80% 50%)`
    context.fillRect(0, 0, canvas.width, canvas.height)
  }, 100)
  const recorder = await StreamedRecorder.open(host, canvas.captureStream(), { baseName: 'a', mimeType: pickRecorderMimeType(webcamMimeTypes) })
  recorder.start()
  // Without its film, what a recorder hands over is the file's header.
  const filmBytes = () => pieces.reduce((sum, piece) => sum + piece.byteLength, 0) - (pieces[0]?.byteLength ?? 0)
  // By itself the engine keeps a hundred pictures back.
  await vi.waitFor(() => expect(filmBytes()).toBeGreaterThan(0), { timeout: 30_000, interval: 50 })
  expect(pictures).toBeLessThan(60)
  clearInterval(drawing)
  await recorder.discard()
})
