// Films of every H.264 profile that the page's encoders offer, and of the host's own, with an intro and an outro joined to
// them: whether FFmpeg and the page engine play each from end to end. `npx tsx bench/joined-profiles.ts`

import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { PNG } from 'pngjs'
import type { DesktopWindow } from '../desktop/desktop'
import { pictureAfterJump } from '../e2e/support/film'
import { renderCardClip } from '../host/export/card-clip'
import { discardAllIntroOutroFrames, stageIntroOutroFrames } from '../host/export/card-frames'
import { joinClips, readFreeSetIds } from '../host/export/card-join'
import { probeClipParams, type ClipEncodeParams } from '../host/export/clip-params'
import { defaultIntroOutroSide } from '../pages/model/cards'

const FPS = 30
const WIDTH = 320
const HEIGHT = 180
/**
 * 45 frames last 1.5 s. With a card of one second at each end, the joins of the finished film lie
 * at 1.0 s and 2.5 s.
 */
const FRAMES = 45

const pageCodecs = ['avc1.640033', 'avc1.640034', 'avc1.4d4033', 'avc1.420033', 'avc1.42001f']
const hostPresets = [['-preset', 'ultrafast', '-tune', 'zerolatency'], ['-preset', 'medium'], ['-preset', 'slow']]
const sounds: Record<string, string[]> = { none: ['-an'], aac: ['-c:a', 'aac'], mp3: ['-c:a', 'libmp3lame'] }

const folder = mkdtempSync(join(tmpdir(), 'tavrix-profiles-'))
/**
 * Returns what FFmpeg writes to stdout. A failing command throws, which ends the whole run through
 * the finally block below.
 */
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-y', '-v', 'error', ...args], { maxBuffer: 2 ** 28 })

/** Blue frames as a page's encoder gives them; null where it has none for this codec. */
const encodeInPage = (page: Page, codec: string) => page.evaluate(async ({ codec, width, height, frames, fps }) => {
  // Annex B puts start codes and parameter sets into the stream itself, so the chunks can be
  // strung together into a file that FFmpeg reads as bare H.264.
  const config: VideoEncoderConfig = { codec, width, height, bitrate: 2_000_000, framerate: fps, avc: { format: 'annexb' } }
  if (!(await VideoEncoder.isConfigSupported(config)).supported) return null
  const bytes: number[] = []
  const encoder = new VideoEncoder({
    output(chunk) {
      const data = new Uint8Array(chunk.byteLength)
      chunk.copyTo(data)
      bytes.push(...data)
    },
    error: console.error,
  })
  encoder.configure(config)
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  context.fillStyle = 'blue'
  context.fillRect(0, 0, width, height)
  for (let frame = 0; frame < frames; frame++) {
    const picture = new VideoFrame(canvas, { timestamp: (frame * 1e6) / fps })
    encoder.encode(picture, { keyFrame: frame === 0 })
    picture.close()
  }
  // Waits until the queued frames have come out through the output callback; before that, bytes is
  // incomplete.
  await encoder.flush()
  encoder.close()
  return bytes
}, { codec, width: WIDTH, height: HEIGHT, frames: FRAMES, fps: FPS })

/**
 * Accepts a listener, never calls it, and returns a function that does nothing.
 */
const owner = { on: () => () => {} } as unknown as DesktopWindow

/** As the page would send it. */
async function makeCard(label: 'intro' | 'outro', [red, green]: number[], setId: number, params: ClipEncodeParams) {
  const picture = new PNG({ width: WIDTH, height: HEIGHT })
  for (let at = 0; at < picture.data.length; at += 4) picture.data.set([red, green, 0, 255], at)
  // 30 equal pictures at 30 a second fill the 1000 ms of the side below.
  const { dir: framesDir } = await stageIntroOutroFrames(owner, Array.from({ length: FPS }, () => PNG.sync.write(picture)))
  const side = { ...defaultIntroOutroSide, durationMs: 1000 }
  return renderCardClip({ side, videoPath: null, label, framesDir, params, setId, workDir: folder, signal: new AbortController().signal })
}

/**
 * Coding shifts colours a little, so one channel above 225 with the others below 30 is enough:
 * 250, 4, 2 is red, while 200, 0, 0 comes back as rgb(200,0,0) and matches no expected result.
 */
const nameOf = (pixel: Uint8Array) => ['red', 'lime', 'blue'].find((_name, channel) =>
  pixel.every((value, index) => (index === channel ? value > 225 : value < 30))) ?? `rgb(${pixel.join()})`

function decodedColours(path: string): string {
  // Averages each frame into one pixel of three bytes. Passthrough keeps FFmpeg from repeating or
  // dropping frames to even out the rate, so the counts are those of the decoded frames.
  const picture = ffmpeg('-i', path, '-fps_mode', 'passthrough', '-vf', 'scale=1:1:flags=area,format=rgb24', '-f', 'rawvideo', '-')
  const names = Array.from({ length: picture.length / 3 }, (_, frame) => nameOf(picture.subarray(frame * 3, frame * 3 + 3)))
  return [...new Set(names)].map((name) => `${names.filter((each) => each === name).length} ${name}`).join(', ')
}

/** After jumps forth and back over both joins. */
async function playedColours(page: Page, path: string): Promise<string> {
  await page.goto(pathToFileURL(path).href)
  const found: string[] = []
  // The joins are at 1.0 and 2.5 s, so these land in intro, film, intro, film, outro and film.
  for (const second of [0.5, 1.1, 0.9, 2.4, 2.6, 1.5]) {
    const { data, width, height } = await pictureAfterJump(page, second)
    // Four bytes a pixel, a quarter of the way across and down: in a picture of 320 by 180 that is
    // (45 * 320 + 80) * 4 = 57920.
    const at = (Math.floor(height / 4) * width + Math.floor(width / 4)) * 4
    found.push(nameOf(data.subarray(at, at + 3)))
  }
  return found.join(' ')
}

const browser = await chromium.launch({ executablePath: process.env.TAVRIX_CHROMIUM ?? '/usr/bin/chromium' })
let failures = 0
try {
  const page = await browser.newPage()
  const silent = join(folder, 'silent.mp4')
  const film = join(folder, 'film.mp4')
  const joined = join(folder, 'joined.mp4')
  const stripped = join(folder, 'stripped.mp4')
  const makers = [
    ...pageCodecs.map((codec) => ({ name: `page ${codec}`, make: async () => {
      // VideoEncoder exists only in secure contexts, and Chromium counts a file URL as one.
      // Playing a film leaves the page on that video, so it comes back here for each codec.
      await page.goto(pathToFileURL(folder).href)
      const bytes = await encodeInPage(page, codec)
      if (!bytes) return false
      writeFileSync(join(folder, 'film.h264'), Uint8Array.from(bytes))
      // Bare H.264 carries no container times, so the rate is given for the input. Copying keeps
      // the page's own stream as it was encoded.
      ffmpeg('-f', 'h264', '-r', String(FPS), '-i', join(folder, 'film.h264'), '-c', 'copy', silent)
      return true
    } })),
    ...hostPresets.map((preset) => ({ name: `host ${preset[1]}`, make: async () => {
      ffmpeg('-f', 'lavfi', '-i', `color=blue:size=${WIDTH}x${HEIGHT}:rate=${FPS}:duration=${FRAMES / FPS},format=rgba`, '-c:v', 'libx264', ...preset, '-pix_fmt', 'yuv420p', silent)
      return true
    } })),
  ]
  for (const { name, make } of makers) {
    if (!(await make())) {
      console.log(`${name}: not offered here`)
      continue
    }
    for (const [sound, codec] of Object.entries(sounds)) {
      // The video is copied, so each sound variant keeps the profile under test; the tone lasts
      // 1.5 s like the film.
      ffmpeg('-i', silent, '-f', 'lavfi', '-i', 'sine=d=1.5', '-map', '0:v', ...(sound === 'none' ? [] : ['-map', '1:a']), '-c:v', 'copy', ...codec, film)
      const params = await probeClipParams(film)
      const [first, second] = await readFreeSetIds(film)
      await joinClips({
        intro: await makeCard('intro', [255, 0], first, params), filmPath: film, outro: await makeCard('outro', [0, 255], second, params), params, workDir: folder,
        signal: new AbortController().signal,
      }, joined)
      // Takes the parameter sets, unit types 7 and 8 in H.264, out of the stream, so that a player
      // has only those in the file's header.
      ffmpeg('-i', joined, '-c', 'copy', '-bsf:v', 'filter_units=remove_types=7-8', stripped)
      // Decodes both files in full and discards the pictures. spawnSync does not throw on a bad
      // exit, so the complaints land in the results.
      const messages = [joined, stripped].map((path) => spawnSync('ffmpeg', ['-v', 'warning', '-i', path, '-f', 'null', '-'], { encoding: 'utf8' }).stderr).join('')
      const results = [decodedColours(joined), decodedColours(stripped), await playedColours(page, joined), await playedColours(page, stripped), messages]
      const expected = ['30 red, 45 blue, 30 lime', '30 red, 45 blue, 30 lime', 'red blue red blue lime blue', 'red blue red blue lime blue', '']
      const isRight = results.every((result, index) => result === expected[index])
      if (!isRight) failures += 1
      console.log(`${name}, ${params.profile} ${params.level}, matrix ${params.colors.matrix ?? 'untold'} ${params.colors.range ?? ''}, sound ${sound}, ${(readFileSync(joined).length / 1000).toFixed()} kB: ${isRight ? 'right' : JSON.stringify(results.map((result) => result.slice(0, 200)))}`)
    }
  }
} finally {
  await browser.close()
  await discardAllIntroOutroFrames()
  rmSync(folder, { recursive: true, force: true })
}
process.exitCode = failures ? 1 : 0
