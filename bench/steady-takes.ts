// Whether short takes hold their 60 pictures a second, with the recording bar changing as it does at each start, and over a
// pause. FFmpeg by hand shows what a grabber's first second can hold here: its first pictures wait for fresh memory.
// Needs a build and a quiet machine.
//   npx tsx bench/steady-takes.ts [takes, default 10] [seconds of each, default 8]

import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { cpus, tmpdir } from 'node:os'
import { join } from 'node:path'
import { BUILD_ROOT } from '../e2e/support/application'
import { ClockWindow } from '../e2e/support/clock-window'
import { pause, waitFor } from '../e2e/support/screen'
import { filmEncoding } from '../native/x11-capture/grabber'
import { distinctPictures, openMovingScreen, SIZE } from './counted-pictures'

const [takes = 10, seconds = 8] = process.argv.slice(2).map(Number)
const NEEDED = 58
/** Of FFmpeg's pictures, where a grabber begins: at the start and after the pause. */
const NEEDED_SHARE = 0.85

const folder = mkdtempSync(join(tmpdir(), 'tavrix-bench-'))
const { screen, close } = await openMovingScreen()

/** Processor cores that had nothing to do, and the time of all of them, since the start. */
function idleCores(): { idle: number; all: number } {
  const times = cpus().map(({ times: { user, nice, sys, idle, irq } }) => ({ idle, all: user + nice + sys + idle + irq }))
  return times.reduce((sum, core) => ({ idle: sum.idle + core.idle, all: sum.all + core.all }))
}

/** Pictures in the first second of FFmpeg's own grab. */
async function firstSecondByHand(): Promise<number> {
  const path = join(folder, 'by-hand.mp4')
  const ffmpeg = spawn('ffmpeg', ['-y', '-v', 'quiet', '-f', 'x11grab', '-framerate', '60', '-draw_mouse', '0', '-video_size', `${SIZE.width}x${SIZE.height}`,
    '-i', screen.display, ...filmEncoding(60), '-pix_fmt', 'yuv420p', '-vsync', 'passthrough', path], { stdio: 'ignore' })
  const ended = new Promise((resolve) => ffmpeg.once('close', resolve))
  await pause(3000)
  ffmpeg.kill('SIGINT')
  await ended
  return distinctPictures(path)[0]
}

let failed = 0
try {
  const byHand = [await firstSecondByHand(), await firstSecondByHand(), await firstSecondByHand()].sort((one, other) => one - other)[1]
  console.log(`FFmpeg by hand begins with ${byHand}`)
  const neededIn = (second: number) => (second === 0 || second === Math.floor(seconds / 2) ? byHand * NEEDED_SHARE : NEEDED)
  for (let take = 1; take <= takes; take++) {
    const bar = await ClockWindow.open(screen, { x: 640, y: 980, width: 640, height: 56, title: 'Bar', clock: false })
    const before = idleCores()
    const outputPath = join(folder, `take-${take}.mp4`)
    const program = spawn(process.execPath, [join(BUILD_ROOT, 'dist-host', 'x11-capture.js'),
      JSON.stringify({ fps: 60, ffmpegPath: 'ffmpeg', outputPath, hiddenWindow: bar.id })],
    { env: screen.environment, stdio: ['pipe', 'pipe', 'inherit'] })
    let output = ''
    program.stdout.on('data', (text) => { output += text })
    const ended = new Promise((resolve) => program.once('close', resolve))
    await waitFor('the recording', () => output.includes('Recording started'))
    await pause(600)
    await screen.tell('xdotool', 'windowsize', String(bar.id), '480', '56')
    await pause(seconds * 500 - 600)
    program.stdin.write('pause\n')
    await pause(500)
    program.stdin.write('resume\n')
    await waitFor('the film to go on', () => output.includes('Resumed at'))
    await pause(seconds * 500)
    program.stdin.write('stop\n')
    await ended
    bar.close()
    const after = idleCores()
    const idle = (cpus().length * (after.idle - before.idle)) / (after.all - before.all)
    const pictures = distinctPictures(outputPath)
    if (pictures.some((count, second) => count < neededIn(second))) failed++
    console.log(`take ${take}: ${pictures.join(' ')}  (${idle.toFixed(1)} cores idle)`)
  }
  console.log(`${failed} of ${takes} takes have a second with fewer than ${NEEDED} pictures, or begin with fewer than ${(byHand * NEEDED_SHARE).toFixed(0)}`)
  process.exitCode = failed ? 1 : 0
} finally {
  await close()
  rmSync(folder, { recursive: true, force: true })
}
