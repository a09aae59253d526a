// Whether short takes hold their 60 pictures a second from the first second on, with the recording bar changing as it
// does at each start, and over a pause. Needs a build and a quiet machine.
//   npx tsx bench/steady-takes.ts [takes, default 10] [seconds of each, default 8]

import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import { BUILD_ROOT } from '../e2e/support/application'
import { ClockWindow } from '../e2e/support/clock-window'
import { pause, waitFor } from '../e2e/support/screen'
import { distinctPictures, openMovingScreen } from './counted-pictures'

const [takes = 10, seconds = 8] = process.argv.slice(2).map(Number)
const NEEDED = 58

const folder = mkdtempSync(join(tmpdir(), 'tavrix-bench-'))
const { screen, close } = await openMovingScreen()
const bar = await ClockWindow.open(screen, { x: 640, y: 980, width: 640, height: 56, title: 'Bar', clock: false })
let failed = 0
try {
  for (let take = 1; take <= takes; take++) {
    const outputPath = join(folder, `take-${take}.mp4`)
    const program = spawn(process.execPath, [join(BUILD_ROOT, 'dist-host', 'x11-capture.js'),
      JSON.stringify({ fps: 60, ffmpegPath: 'ffmpeg', outputPath, hiddenWindow: bar.id })],
    { env: screen.environment, stdio: ['pipe', 'pipe', 'inherit'] })
    let output = ''
    program.stdout.on('data', (text) => { output += text })
    const ended = new Promise((resolve) => program.once('close', resolve))
    await waitFor('the recording', () => output.includes('Recording started'))
    await pause(600)
    await screen.tell('xdotool', 'windowsize', String(bar.id), take % 2 ? '480' : '640', '56')
    await pause(seconds * 500 - 600)
    program.stdin.write('pause\n')
    await pause(500)
    program.stdin.write('resume\n')
    await waitFor('the film to go on', () => output.includes('Resumed at'))
    await pause(seconds * 500)
    program.stdin.write('stop\n')
    await ended
    const pictures = distinctPictures(outputPath)
    if (pictures.some((count) => count < NEEDED)) failed++
    console.log(`take ${take}: ${pictures.join(' ')}  (load ${loadavg()[0].toFixed(1)})`)
  }
  console.log(`${failed} of ${takes} takes have a second with fewer than ${NEEDED} pictures`)
  process.exitCode = failed ? 1 : 0
} finally {
  bar.close()
  await close()
  rmSync(folder, { recursive: true, force: true })
}
