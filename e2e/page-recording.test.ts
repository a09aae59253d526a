/*
 * Has a page record a moving canvas and hand the pieces to the host, which writes them to a file
 * during the recording. The file is then opened through the application's own media address and
 * searched for a later moment. One test ends its takes in the regular way; the other kills first
 * the host and then the page, and expects files that still open. That one also replaces the shared
 * application with a new start on the same user data.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeUserDataDir, TestApplication } from './support/application'
import { lengthSecOf } from './support/film'
import { whenWritten } from './support/growing-film'
import { TestScreen, waitFor } from './support/screen'

let screen: TestScreen
let application: TestApplication
const userDataDir = makeUserDataDir()
const recording = (name: string) => join(userDataDir, 'recordings', name)

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  application = await TestApplication.start({ screen, userDataDir })
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/** Records a counting canvas, and a tone but for a camera, through the host, piece by piece; `seconds` 0 goes on until the page ends. */
const record = (page: Page, fileName: string, mimeType: string, seconds: number) => page.evaluate(async (take) => {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: 640, height: 360 })
  const context = canvas.getContext('2d', { alpha: false })!
  let count = 0
  // The picture has to keep changing, as a canvas stream gives new frames only when something is
  // drawn.
  const drawing = setInterval(() => {
    context.fillStyle = `hsl(${count * 7} 90% 50%)`
    context.fillRect(0, 0, 640, 360)
    context.fillStyle = 'white'
    context.fillText(String(count++), 20, 40)
  }, 33)
  const audio = new AudioContext()
  const tone = audio.createOscillator()
  const output = audio.createMediaStreamDestination()
  tone.connect(output)
  tone.start()
  // The camera file gets no sound track, and its type names a picture codec alone.
  const recorder = new MediaRecorder(new MediaStream([...canvas.captureStream(30).getTracks(), ...(take.fileName.includes('webcam') ? [] : output.stream.getTracks())]), { mimeType: take.mimeType })

  const host = window.appApi!
  const { recordingId } = await host.openPageRecording(take.fileName)
  const written: Promise<{ success: boolean }>[] = []
  let lastPiece = Promise.resolve()
  recorder.ondataavailable = ({ data }) => {
    // Reading a piece takes time, and a small one could overtake a large one. The chain hands them
    // over in the order in which they came. It does not wait for the host's answers, which are
    // gathered in the list.
    lastPiece = lastPiece.then(async () => void written.push(host.appendPageRecording(recordingId!, await data.arrayBuffer())))
  }
  recorder.start(250)
  const startedAt = performance.now()
  // The recorder and the drawing run on in the page after this return. No finish is ever called,
  // as the take is to be cut off from outside.
  if (take.seconds === 0) return null
  await new Promise((done) => setTimeout(done, take.seconds * 1000))
  const stopped = new Promise((done) => (recorder.onstop = done))
  // A busy page comes to this later.
  const durationMs = performance.now() - startedAt
  recorder.stop()
  // The recorder gives out its last piece before it reports the stop, so from here on the chain is
  // complete. Then all pieces have to be handed over and answered before the host may finish the
  // file.
  await stopped
  await lastPiece
  clearInterval(drawing)
  await Promise.all(written)
  return { ...await host.finishPageRecording(recordingId!, { durationMs }), durationMs }
}, { fileName, mimeType, seconds })

/** Opens the file as the editor does, and seeks. */
const play = (page: Page, path: string, second: number) => page.evaluate(async (at) => {
  const { url } = await window.appApi!.getLocalMediaUrl(at.path)
  const video = Object.assign(document.createElement('video'), { src: url, crossOrigin: 'anonymous', muted: true })
  // A file that cannot be read rejects with the browser's own message, instead of leaving the test
  // to wait for an event that never comes.
  const event = (name: string) => new Promise((done, fail) => {
    video.addEventListener(name, done, { once: true })
    video.addEventListener('error', () => fail(new Error(video.error?.message)), { once: true })
  })
  await event('loadeddata')
  // The listener is set before the jump, so that its event cannot be missed.
  const sought = event('seeked')
  video.currentTime = at.second
  await sought
  return { duration: video.duration, time: video.currentTime, width: video.videoWidth }
}, { path, second })

test.each([
  ['recording-1000000000001.webm', 'video/webm;codecs=h264'],
  ['recording-1000000000002.webm', 'video/webm;codecs=vp9,opus'],
  ['recording-1000000000003.webm', 'video/webm;codecs=vp8,opus'],
  ['recording-1000000000004-webcam.mp4', 'video/mp4;codecs=avc1.42E01E'],
])('a page writes %s (%s) to disk while it records, and any page can seek in it', async (name, mimeType) => {
  const page = await application.page('home')
  const stored = await record(page, name, mimeType, 4)
  expect(stored).toMatchObject({ success: true, path: recording(name) })
  const played = await play(page, recording(name), 3)
  // The time must be exactly the one asked for: in a file without a way to seek the video would
  // end up elsewhere. 640 is the width of the canvas.
  expect(played).toMatchObject({ time: 3, width: 640 })
  // Compared with the length measured in the page and not with 4 seconds, as a busy machine
  // records for longer.
  expect(Math.abs(played.duration - stored!.durationMs / 1000)).toBeLessThan(1)
  // Decodes the whole file and throws the result away. ffmpeg may end with 0 in spite of damage,
  // so its messages are searched for complaints about the container as well.
  expect(spawnSync('ffmpeg', ['-v', 'error', '-i', recording(name), '-f', 'null', '-'], { encoding: 'utf8' })).toMatchObject({ status: 0, stderr: expect.not.stringMatching(/Element|matroska|mov,mp4|Invalid/) })
})

test('a page or a host that is killed leaves a take that opens', async () => {
  await record(await application.page('home'), 'recording-1000000000010.webm', 'video/webm;codecs=h264', 0)
  await whenWritten(2.5, recording('recording-1000000000010.webm'))
  application.process.kill('SIGKILL')
  // The signal gives the host no chance to close the file, so what lies on disk is what had been
  // written until then.
  await waitFor('the host to end', async () => !application.isRunning)
  await application.stop()

  application = await TestApplication.start({ screen, userDataDir })
  const page = await application.page('home')
  // The name ending marks a take that was not closed. The new start has to deal with it, and until
  // that is done the list and the file are not ready to be looked at.
  await waitFor('the take to be closed', async () => !readdirSync(join(userDataDir, 'recordings')).some((name) => name.endsWith('.unfinished')))
  const { entries } = await page.evaluate(() => window.appApi!.listRecordings())
  expect(entries.map((entry) => entry.name)).toContain('recording-1000000000010.webm')
  expect((await play(page, recording('recording-1000000000010.webm'), 1)).duration).toBeGreaterThan(2)

  await record(page, 'recording-1000000000011.webm', 'video/webm;codecs=vp9,opus', 0)
  await whenWritten(2.5, recording('recording-1000000000011.webm'))
  // This address makes the page's process crash, so the navigation itself fails, which is expected
  // and swallowed.
  void page.goto('chrome://crash').catch(() => {})
  // This time the host lives on, and it has to notice the loss and close the take itself, without
  // a restart.
  await waitFor('the host to close the take', async () => application.output.includes('A page went away while it recorded'))
  expect(await lengthSecOf(recording('recording-1000000000011.webm'))).toBeGreaterThan(2)
})
