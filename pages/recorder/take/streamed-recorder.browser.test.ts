import { expect, test, vi } from 'vitest'
import type { AppApi } from '../../../bridge/operations'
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
  const recorder = await StreamedRecorder.open(host, canvas.captureStream(), { baseName: 'a', mimeType: 'video/mp4' })
  recorder.start()
  // By itself the engine keeps the first hundred pictures back, and the next hundred with them.
  const hasFilm = () => pieces.some((piece) => new TextDecoder('latin1').decode(piece).includes('moof'))
  await vi.waitFor(() => expect(hasFilm()).toBe(true), { timeout: 30_000, interval: 50 })
  expect(pictures).toBeLessThan(80)
  clearInterval(drawing)
  await recorder.discard()
})
