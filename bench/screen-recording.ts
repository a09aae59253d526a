// What recording a full screen costs, against FFmpeg grabbing the same area by hand: both run in turn on the same moving
// content, so that the ratios hold on a busy machine too. Needs a build.
//   npx tsx bench/screen-recording.ts [seconds of each run, default 60] [rounds, default 1]

import { spawn, type ChildProcess } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import { BUILD_ROOT } from '../e2e/support/application'
import { ClockWindow } from '../e2e/support/clock-window'
import { pause } from '../e2e/support/screen'
import { distinctPictures, openMovingScreen, SIZE } from './counted-pictures'

/**
 * A default stands in only for an argument that is left out: `30` alone gives runs of 30 seconds
 * and one round.
 */
const [seconds = 60, rounds = 1] = process.argv.slice(2).map(Number)
/**
 * Linux counts a process's time in clock ticks; `usage` divides by this to get seconds.
 */
const TICKS_PER_SECOND = 100

interface Usage { cpuSeconds: number; memoryMb: number }

/**
 * The kernel lists the ids with a space after each, so the last piece is empty and has to go
 * before Number makes a 0 of it.
 */
const children = (pid: number): number[] =>
  readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ').filter(Boolean).map(Number)

/** Of a process and everything that it has started. */
function usage(pid: number): Usage {
  // The command's name stands in brackets and may hold spaces, so everything up to the last
  // bracket is cut off first. Index 0 is then the state, and 11 to 14 are user and system time, of
  // the process itself and of children that it has waited for.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').replace(/^.*\) /, '').split(' ').map(Number)
  const own = {
    cpuSeconds: (fields[11] + fields[12] + fields[13] + fields[14]) / TICKS_PER_SECOND,
    memoryMb: Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024,
  }
  return children(pid).map(usage).reduce((sum, child) => ({
    cpuSeconds: sum.cpuSeconds + child.cpuSeconds, memoryMb: sum.memoryMb + child.memoryMb,
  }), own)
}

async function measure(server: number, recorder: ChildProcess, stop: () => void, path: string) {
  // Listened for before `stop` is called, so that a quick end can't be missed.
  const ended = new Promise((resolve) => recorder.once('close', resolve))
  // Keeps the cost of starting out of the figures, which are differences from here on.
  await pause(3000)
  const first = usage(recorder.pid!)
  const serverBefore = usage(server).cpuSeconds
  const memory: number[] = []
  let last = first
  for (let second = 0; second < seconds; second++) {
    await pause(1000)
    // Read while the recorder still runs: its entries in /proc vanish with it, so the last sample
    // has to come before `stop`.
    last = usage(recorder.pid!)
    memory.push(last.memoryMb)
  }
  const serverSeconds = usage(server).cpuSeconds - serverBefore
  stop()
  await ended
  // The first second, in which the grabber starts, would pull down both the average and the worst
  // second.
  const pictures = distinctPictures(path).slice(1)
  // Processor figures are shares of one core: 30 processor seconds in a run of 60 give 0.5. Of 60
  // memory samples, those at 0, 30 and 59 are kept, which shows growth.
  return {
    cpu: (last.cpuSeconds - first.cpuSeconds) / seconds,
    serverCpu: serverSeconds / seconds,
    fps: pictures.reduce((sum, count) => sum + count, 0) / pictures.length,
    worstSecond: Math.min(...pictures),
    memoryMb: [memory[0], memory[memory.length >> 1], memory.at(-1)!].map(Math.round),
    megabytes: statSync(path).size / 1e6,
  }
}

const folder = mkdtempSync(join(tmpdir(), 'tavrix-bench-'))
const { screen, close } = await openMovingScreen()
try {
  const server = children(process.pid).find((pid) => readFileSync(`/proc/${pid}/comm`, 'utf8').trim() === 'Xvfb')!
  for (let round = 0; round < rounds; round++) {
    const byHand = join(folder, 'by-hand.mp4')
    const ffmpeg = spawn('ffmpeg', ['-v', 'error', '-y', '-f', 'x11grab', '-framerate', '60', '-draw_mouse', '0', '-video_size', `${SIZE.width}x${SIZE.height}`,
      '-i', screen.display, '-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', byHand], { stdio: ['pipe', 'ignore', 'inherit'] })
    const hand = await measure(server, ffmpeg, () => ffmpeg.stdin.write('q'), byHand)

    const outputPath = join(folder, 'take.mp4')
    const film = async (order: object) => {
      const program = spawn(process.execPath, [join(BUILD_ROOT, 'dist-host', 'x11-capture.js'), JSON.stringify({ fps: 60, ffmpegPath: 'ffmpeg', outputPath, ...order })],
        { env: screen.environment, stdio: ['pipe', 'ignore', 'inherit'] })
      // `measure` has read the film before it returns, so the next run may write to the same path.
      return measure(server, program, () => program.stdin.write('stop\n'), outputPath)
    }
    const take = await film({})
    const bar = await ClockWindow.open(screen, { x: 640, y: 980, width: 640, height: 56, title: 'Bar', clock: false })
    const withoutBar = await film({ hiddenWindow: bar.id })
    bar.close()

    console.log(`load ${loadavg()[0].toFixed(1)}`)
    console.table({ 'FFmpeg by hand': hand, 'capture program': take, 'leaving out the bar': withoutBar })
    const ratio = ({ cpu, serverCpu }: typeof hand) =>
      `${(cpu / hand.cpu).toFixed(2)} (with the X server's ${((cpu + serverCpu) / (hand.cpu + hand.serverCpu)).toFixed(2)})`
    console.log(`processor time of FFmpeg by hand: ${ratio(take)}, leaving out the bar ${ratio(withoutBar)}`)
  }
} finally {
  await close()
  rmSync(folder, { recursive: true, force: true })
}
