/**
 * How fast exports are drawn: `npx tsx bench/export-speed.ts [rounds]`.
 *
 * The same 1080p clip in one run, in turns: decoded and encoded with nothing drawn, exported with the usual look, and put
 * by FFmpeg onto the same background, scaled and laid over it. Read the shares: the figures themselves go up and down with
 * the machine.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { openScenePictures } from '../e2e/support/scene-pictures'
import type { SpeedJob } from './export-speed.page'

const rounds = Number(process.argv[2] ?? 3)
const seconds = 6
const folder = mkdtempSync(join(tmpdir(), 'export-speed-'))
const video = join(folder, 'recording.mp4')
execFileSync('ffmpeg', [
  '-loglevel', 'error', '-f', 'lavfi', '-i', `testsrc2=s=1920x1080:r=30:d=${seconds}`, '-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', video,
])

const zoom = { id: 'zoom-1', startMs: 2000, endMs: 4500, depth: 3, focus: { cx: 0.4, cy: 0.5 }, mode: 'manual' }
const cursorTelemetry = Array.from({ length: 200 }, (_, index) => ({
  timeMs: index * 33, cx: 0.5 + 0.3 * Math.cos(index / 30), cy: 0.5 + 0.3 * Math.sin(index / 30), interactionType: 'move', cursorType: 'arrow',
}))

function measureFfmpeg(): number {
  const started = performance.now()
  execFileSync('ffmpeg', [
    '-loglevel', 'error', '-y', '-loop', '1', '-framerate', '30', '-i', resolve(import.meta.dirname, '../public/wallpapers/cityscape.jpg'), '-i', video,
    '-filter_complex', '[0]scale=1920:1080[b];[1]scale=1728:972[v];[b][v]overlay=96:54:shortest=1', '-t', String(seconds),
    '-c:v', 'libx264', '-preset', 'veryfast', '-b:v', '16M', '-pix_fmt', 'yuv420p', join(folder, 'ffmpeg.mp4'),
  ])
  return (seconds * 30 * 1000) / (performance.now() - started)
}

const middle = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

const pictures = await openScenePictures()
try {
  const module = `/@fs${resolve(import.meta.dirname, 'export-speed.page.ts')}`
  const measure = (state: object | null) => pictures.page.evaluate(async ([path, job]) => {
    const page = (await import(path as string)) as typeof import('./export-speed.page')
    return page.measure(job as SpeedJob)
  }, [module, { videoUrl: pictures.urlOf(video), width: 1920, height: 1080, state, cursorTelemetry }] as const)

  await measure({})
  const rates: Record<string, number[]> = {}
  const note = (name: string, rate: number) => (rates[name] ??= []).push(rate)
  for (let round = 0; round < rounds; round += 1) {
    note('nothing drawn', (await measure(null)).framesPerSecond)
    const still = await measure({ showCursor: true })
    note('export, camera at rest', still.framesPerSecond)
    const moving = await measure({ showCursor: true, zoomRegions: [zoom] })
    note('export, zooming in and out', moving.framesPerSecond)
    note("FFmpeg's nearest job", measureFfmpeg())
    console.log(`round ${round + 1}: drawing takes ${still.renderMs.toFixed(1)} ms a frame at rest, ${moving.renderMs.toFixed(1)} ms with a zoom`)
  }
  const whole = middle(rates['nothing drawn']!)
  for (const [name, all] of Object.entries(rates)) {
    console.log(`${name.padEnd(28)} ${middle(all).toFixed(1).padStart(7)} frames/s  ${(middle(all) / whole).toFixed(2)}`)
  }
} finally {
  await pictures.close()
  rmSync(folder, { recursive: true, force: true })
}
