/*
 * Runs StreamedRecorder in a real browser, with a painted canvas as its camera and a host whose
 * answer to each append is given by the test. One test looks into the pieces while the recording
 * still runs. The other refuses a piece and then stores what was taken before it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { AppApi } from '../../../bridge/operations'
import { StreamedRecorder } from './streamed-recorder'

/**
 * The timer of the current test's canvas, cleared after each test so that no painting goes on into
 * the next.
 */
let drawing: ReturnType<typeof setInterval>
afterEach(() => clearInterval(drawing))

/** Its film, and how many pictures it has given. */
function slowCamera() {
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d')!
  const camera = { film: canvas.captureStream(), pictures: 0 }
  drawing = setInterval(() => {
    // The hue moves by 20 degrees each time, so every picture differs from the one before. At one
    // in 100 ms that is about ten pictures a second.
    context.fillStyle = `hsl(${camera.pictures++ * 20} 80% 50%)`
    context.fillRect(0, 0, canvas.width, canvas.height)
  }, 100)
  return camera
}

const hostThat = (appendPageRecording: (id: string, bytes: ArrayBuffer) => Promise<{ success: boolean; message?: string }>) => ({
  openPageRecording: async () => ({ success: true, recordingId: 'a', path: '/a' }),
  appendPageRecording,
  finishPageRecording: async () => ({ success: true, path: '/a' }),
  discardPageRecording: async () => ({ success: true }),
}) as unknown as AppApi

test('a slow camera’s film is handed over each second, so that a crash takes no more', async () => {
  const pieces: ArrayBuffer[] = []
  const camera = slowCamera()
  const host = hostThat(async (_id, bytes) => (pieces.push(bytes), { success: true }))
  const recorder = await StreamedRecorder.open(host, camera.film, { baseName: 'a', mimeType: 'video/mp4' })
  recorder.start()
  // By itself the engine keeps the first hundred pictures back, and the next hundred with them.
  const hasFilm = () => pieces.some((piece) => new TextDecoder('latin1').decode(piece).includes('moof'))
  // In a fragmented MP4 a 'moof' box opens each fragment of film, so a piece that holds one is
  // more than the file's header.
  await vi.waitFor(() => expect(hasFilm()).toBe(true), { timeout: 30_000, interval: 50 })
  // Eighty pictures take about eight seconds, still short of the hundred after which the engine
  // would make a key frame by itself.
  expect(camera.pictures).toBeLessThan(80)
  await recorder.discard()
})

test('nothing follows a piece that the disk did not take: a film with a hole would not play', async () => {
  // The first piece is taken and the second refused. A third would succeed again, so the count of
  // calls at the end is what proves that none was sent.
  const answers = [{ success: true }, { success: false, message: 'The disk is full.' }]
  const append = vi.fn(async () => answers.shift() ?? { success: true })
  const onTrouble = vi.fn()
  const recorder = await StreamedRecorder.open(hostThat(append), slowCamera().film, { baseName: 'a', mimeType: 'video/mp4', onTrouble })
  recorder.start()
  await vi.waitFor(() => expect(onTrouble).toHaveBeenCalledWith('The disk is full.'), { timeout: 30_000, interval: 50 })
  // The first piece was written, so there is a file to finish in spite of the failure.
  expect(await recorder.store()).toBe('/a')
  expect(append).toHaveBeenCalledTimes(2)
})
