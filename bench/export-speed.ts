/**
 * How fast films are made without a graphics card: `npx tsx bench/export-speed.ts [rounds] [seconds]`, how much memory two
 * workers take over ten minutes: `npx tsx bench/export-speed.ts memory`, how long five seconds take that are kept at the end of
 * five minutes, beside those at their start: `npx tsx bench/export-speed.ts cut`, and what extensions cost that draw over every
 * frame: `npx tsx bench/export-speed.ts extensions 20`.
 *
 * The same 1080p clip in one run, in turns, each from start to finished file: decoded and encoded in one worker with
 * nothing drawn; exported with the default look, a cursor, and the camera moving in two frames of three, by one worker and
 * by two; and put by FFmpeg onto the same background, as fast as it can. Beside it a film whose screen stands still for two
 * thirds of the time, by two workers. Read the ratios: the figures themselves go up and down with the machine.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { openScenePictures, plainSwitches } from '../e2e/support/scene-pictures'
import type { TimeRange } from '../pages/export/output-grid'
import { openBarePage } from './bare-page'
import { heldMegabytes } from './held-memory'

const part = ['memory', 'cut', 'extensions'].find((name) => name === process.argv[2])
const rounds = part ? 0 : Number(process.argv[2] ?? 3)
const seconds = Number(process.argv[3] ?? 60)
const folder = mkdtempSync(join(tmpdir(), 'export-speed-'))
const video = join(folder, 'recording.mp4')
const stillVideo = join(folder, 'still-screen.mp4')
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-loglevel', 'error', '-y', ...args])
const film = (path: string, filters: string) =>
  ffmpeg('-f', 'lavfi', '-i', `testsrc2=s=1920x1080:r=30:d=${seconds},${filters}`, '-c:v', 'libx264', '-preset', 'veryfast', '-g', '30', '-pix_fmt', 'yuv420p', path)
film(video, 'null')
film(stillVideo, "select='lt(mod(t,6),2)',tpad=stop_mode=clone:stop_duration=4,fps=30")

/** In and out again every six seconds. */
const zoomRegions = Array.from({ length: seconds / 6 }, (_, index) => ({
  id: `zoom-${index}`, startMs: index * 6000 + 1500, endMs: index * 6000 + 4500, depth: 3, focus: { cx: 0.4, cy: 0.5 }, mode: 'manual',
}))
const cursorAlong = (angleOf: (frame: number) => number) => Array.from({ length: seconds * 30 }, (_, index) => ({
  timeMs: index * 33, cx: 0.5 + 0.3 * Math.cos(angleOf(index)), cy: 0.5 + 0.3 * Math.sin(angleOf(index)), interactionType: 'move', cursorType: 'arrow',
}))
const cursorTelemetry = cursorAlong((frame) => frame / 30)

/** Screen, cursor and camera move for two seconds in six. */
const stillScreen = {
  zoomRegions: Array.from({ length: seconds / 12 }, (_, index) => ({ ...zoomRegions[0]!, id: `zoom-${index}`, startMs: index * 12_000, endMs: index * 12_000 + 6000 })),
  cursorTelemetry: cursorAlong((frame) => 2 * Math.floor(frame / 180) + Math.min(2, (frame % 180) / 30)),
}

// What stands still is made beforehand: the background, its four corners over the video's, and a cursor.
const still = (name: string) => join(folder, `${name}.png`)
ffmpeg('-i', resolve(import.meta.dirname, '../public/wallpapers/cityscape.jpg'), '-vf', 'scale=1920:1080', still('background'))
const corners = { x: 96, y: 54, width: 1728, height: 972, radius: 24 }
const cornerPlaces = [
  [corners.x, corners.y, 'W', 'H'], [corners.x + corners.width - corners.radius, corners.y, '0', 'H'],
  [corners.x, corners.y + corners.height - corners.radius, 'W', '0'], [corners.x + corners.width - corners.radius, corners.y + corners.height - corners.radius, '0', '0'],
] as const
cornerPlaces.forEach(([x, y, middleX, middleY], index) => {
  const alpha = `255*clip(hypot(X+0.5-${middleX},Y+0.5-${middleY})-${corners.radius}+0.5,0,1)`
  ffmpeg('-i', still('background'), '-vf', `crop=${corners.radius}:${corners.radius}:${x}:${y},format=rgba,geq=r='r(X,Y)':g='g(X,Y)':b='b(X,Y)':a='${alpha}'`, still(`corner-${index}`))
})
ffmpeg('-f', 'lavfi', '-i', "color=white:s=40x64,format=rgba,geq=r=255:g=255:b=255:a='255*lt(X,Y*0.6)'", '-frames:v', '1', still('cursor'))

/** FFmpeg's nearest job: crop, scale, overlay, corners and cursor, without any camera. */
function measureFfmpeg(): number {
  const startedMs = performance.now()
  const pictures = ['background', 'corner-0', 'corner-1', 'corner-2', 'corner-3', 'cursor']
  // Single pictures stay as they are over all that follows; only what lies beneath has to be repeated.
  const held = pictures.map((_, index) => `[${index + 1}]${index === 0 ? 'format=yuv420p,loop=-1:1:0,fps=30' : 'format=yuva420p'}[p${index}]`)
  const laid = cornerPlaces.map(([x, y], index) => `[v${index}][p${index + 1}]overlay=${x}:${y}[v${index + 1}]`)
  ffmpeg(
    '-i', video, ...pictures.flatMap((name) => ['-i', still(name)]),
    '-filter_complex', [
      ...held, `[0]crop=1920:1080,scale=${corners.width}:${corners.height}:flags=bilinear[film]`, `[p0][film]overlay=${corners.x}:${corners.y}:shortest=1[v0]`,
      ...laid, "[v4][p5]overlay=x='960+500*cos(t)':y='540+300*sin(t)'",
    ].join(';'),
    '-c:v', 'libx264', '-preset', 'veryfast', '-b:v', '16M', '-pix_fmt', 'yuv420p', join(folder, 'ffmpeg.mp4'),
  )
  return (performance.now() - startedMs) / 1000
}

const middle = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

const pictures = await openScenePictures()
try {
  const module = `/@fs${resolve(import.meta.dirname, 'export-speed.page.ts')}`
  let videoUrl = pictures.urlOf(video)
  const nothingDrawn = () => pictures.page.evaluate(async ([path, url]) => {
    const page = (await import(path!)) as typeof import('./export-speed.page')
    return page.nothingDrawn(url!)
  }, [module, videoUrl])
  const drawn = (workers: number, cut?: TimeRange[]) => pictures.page.evaluate(async ([path, url, state, telemetry, count, trims]) => {
    const page = (await import(path)) as typeof import('./export-speed.page')
    return page.drawn(url, state, telemetry, count, trims)
  }, [module, videoUrl, { showCursor: true, zoomRegions }, cursorTelemetry, workers, cut] as const)

  const drawnStill = () => pictures.page.evaluate(async ([path, url, state, telemetry]) => {
    const page = (await import(path)) as typeof import('./export-speed.page')
    return page.drawn(url, state, telemetry, 2)
  }, [module, pictures.urlOf(stillVideo), { showCursor: true, zoomRegions: stillScreen.zoomRegions }, stillScreen.cursorTelemetry] as const)

  const useLongVideo = (lengthSec: number) => {
    const long = join(folder, 'long.mp4')
    ffmpeg('-stream_loop', String(lengthSec / seconds - 1), '-i', video, '-c', 'copy', long)
    videoUrl = pictures.urlOf(long)
  }
  if (part === 'cut') {
    useLongVideo(300)
    for (const place of ['start', 'end', 'start', 'end', 'start', 'end']) {
      const { seconds: taken } = await drawn(2, [place === 'start' ? { startMs: 5000, endMs: 300_000 } : { startMs: 0, endMs: 295_000 }])
      console.log(`five seconds at the ${place}: ${taken.toFixed(1)} s`)
    }
  }
  if (part === 'extensions') {
    const drawnOver = (hook: 'label' | 'colours' | 'nothing') => pictures.page.evaluate(async ([path, name, url, state, telemetry]) => {
      const page = (await import(path)) as typeof import('./export-speed.page')
      return page.drawnOver(name, url, state, telemetry, 2)
    }, [module, hook, videoUrl, { showCursor: true, zoomRegions }, cursorTelemetry] as const)
    for (let round = 0; round < 2; round += 1) {
      const without = await drawn(2)
      const others = { 'one worker': await drawn(1), 'a label': await drawnOver('label'), 'colours looked at': await drawnOver('colours'), 'nothing drawn': await drawnOver('nothing') }
      console.log(`without: ${without.seconds.toFixed(1)} s;`, ...Object.entries(others).map(([name, { seconds: taken, renderMs, waitMs }]) => `${name}: ${(taken / without.seconds).toFixed(2)} times as long (${renderMs.toFixed(1)} + ${waitMs.toFixed(1)} ms),`))
    }
  }
  if (part === 'memory') {
    useLongVideo(600)
    const bare = await openBarePage(pictures.page.url(), plainSwitches)
    try {
      while (!(await bare.evaluate('document.body?.dataset.ready'))) await setTimeout(100)
      await bare.evaluate(`import(${JSON.stringify(new URL(module, pictures.page.url()).href)}).then((page) => (window.bench = page).takeFilms())`)
      const idle = heldMegabytes(bare.processId)
      const watch = setInterval(() => console.log(`+${heldMegabytes(bare.processId) - idle} MB`), 5000)
      const film = [videoUrl, { showCursor: true, zoomRegions }, cursorTelemetry, 2]
      console.log(await bare.evaluate(`bench.drawn(...${JSON.stringify(film)})`).finally(() => clearInterval(watch)))
    } finally {
      await bare.close()
    }
  }

  // The first film has the server compile what paints.
  if (rounds > 0) await drawn(2)
  const times: Record<string, number[]> = {}
  const note = (name: string, time: number) => void (times[name] ??= []).push(time)
  for (let round = 0; round < rounds; round += 1) {
    note('nothing drawn', await nothingDrawn())
    const one = await drawn(1)
    note('one worker', one.seconds)
    const two = await drawn(2)
    note('two workers', two.seconds)
    const still = await drawnStill()
    note('still screen', still.seconds)
    note('FFmpeg', measureFfmpeg())
    console.log(`round ${round + 1}:`, ...Object.entries(times).map(([name, all]) => `${name} ${all.at(-1)!.toFixed(1)} s,`), JSON.stringify({ one, two, still }))
  }
  const whole = middle(times['nothing drawn'] ?? [0])
  for (const [name, all] of Object.entries(times)) {
    console.log(`${name.padEnd(16)} ${middle(all).toFixed(1).padStart(6)} s ${((seconds * 30) / middle(all)).toFixed(0).padStart(5)} frames/s  ${(whole / middle(all)).toFixed(2)}`)
  }
  if (rounds > 0) console.log(`a screen that stands still takes ${(middle(times['still screen']!) / middle(times['two workers']!)).toFixed(2)} of a moving one's time`)
  if (rounds > 0) console.log(`two workers are ${(middle(times.FFmpeg!) / middle(times['two workers']!)).toFixed(2)} times as fast as FFmpeg, one ${(middle(times.FFmpeg!) / middle(times['one worker']!)).toFixed(2)} times`)
} finally {
  await pictures.close()
  rmSync(folder, { recursive: true, force: true })
}
