/**
 * How soon an hour's recording of 2.5 GB shows its sound, beside what FFmpeg alone takes to decode it:
 * `npx tsx bench/waveform.ts [rounds]`, after a build.
 *
 * The recording is loud in its 8th and its 42nd minute. Each round opens it in the application and has the clip show its
 * sound. It prints when the first part stood there and when the whole did, where it is loud, and what the page's memory grew by.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { makeUserDataDir, TestApplication } from '../e2e/support/application'
import { TestScreen } from '../e2e/support/screen'

const rounds = Number(process.argv[2] ?? 3)
const minutes = 60
const folder = makeUserDataDir()
const recordings = join(folder, 'recordings')
const projects = join(recordings, 'Projects')
const video = join(recordings, 'hour.mp4')
/**
 * Returns only when FFmpeg has ended, so the time around a call is the whole run.
 */
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-y', ...args])

/**
 * Encodes one minute only and strings it together sixty times. Picture and sound together have
 * 5660 kbit/s, which over 3600 s comes to about 2.5 GB; the constant rate keeps simple pictures
 * from making it smaller.
 */
function makeRecording(): void {
  mkdirSync(projects, { recursive: true })
  const [quiet, loud, list] = ['quiet.mp4', 'loud.mp4', 'list.txt'].map((name) => join(folder, name)) as [string, string, string]
  ffmpeg(
    '-f', 'lavfi', '-i', 'testsrc2=s=640x360:r=30:d=60', '-f', 'lavfi', '-i', 'anoisesrc=c=pink:a=0.05:r=48000:d=60',
    '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-b:v', '5500k', '-minrate', '5500k', '-maxrate', '5500k', '-bufsize', '5500k', '-x264-params', 'nal-hrd=cbr',
    '-ac', '2', '-b:a', '160k', quiet,
  )
  // The picture is copied and the sound alone encoded again, so both pieces can be joined without
  // further encoding.
  ffmpeg('-i', quiet, '-c:v', 'copy', '-af', 'volume=15', '-b:a', '160k', loud)
  // Minutes count from 0 here: 7 and 41 are the 8th and the 42nd.
  writeFileSync(list, Array.from({ length: minutes }, (_, minute) => `file ${minute === 7 || minute === 41 ? loud : quiet}\n`).join(''))
  ffmpeg('-f', 'concat', '-safe', '0', '-i', list, '-c', 'copy', video)
}

const screen = await TestScreen.open({ width: 1920, height: 1080 })
try {
  makeRecording()
  const project = join(projects, 'hour.tavrix')
  const clip = { id: 'clip-1', startMs: 0, endMs: minutes * 60_000, speed: 1, sourceStartMs: 0 }
  console.log(`${(statSync(video).size / 1e9).toFixed(1)} GB`)
  for (let round = 0; round < rounds; round += 1) {
    // Written anew each round, so that nothing the application saved in the last one, such as
    // sound already separated, is opened again.
    writeFileSync(project, JSON.stringify({ version: 1, videoPath: video, editor: { clipRegions: [clip] } }))
    const startedAt = performance.now()
    // Decodes the sound and throws it away, leaving reading and decoding as the measure.
    ffmpeg('-i', video, '-map', '0:a:0', '-f', 'null', '-')
    const aloneMs = performance.now() - startedAt
    const shown = await showSound(project)
    console.log(
      `FFmpeg alone ${Math.round(aloneMs)} ms; first part ${shown.firstMs} ms, whole ${shown.wholeMs} ms (${(shown.wholeMs / aloneMs).toFixed(2)}×);`,
      `loud at minute ${shown.loud.join(' and ')}; page memory ${shown.beforeMb} MB, at most ${shown.mostMb} MB`,
    )
  }
} finally {
  await screen.close()
  rmSync(folder, { recursive: true, force: true })
}

async function showSound(project: string) {
  const application = await TestApplication.start({ screen, userDataDir: folder })
  try {
    const page = await application.openProject(project)
    await application.click(page, '[data-region=clip-1]')
    const choice = page.getByRole('switch', { name: 'Separate clip from audio' })
    await choice.waitFor()
    // What opening the editor takes by itself is over.
    await page.waitForTimeout(4000)
    // Process ids are given out by the browser as a whole, not by a page's session.
    const session = await page.context().browser()!.newBrowserCDPSession()
    const { processInfo } = await session.send('SystemInfo.getProcessInfo')
    const memoryMb = (id: number) => {
      // A process may be gone by the time it is looked at; it then counts as 0 MB.
      const status = existsSync(`/proc/${id}`) ? readFileSync(`/proc/${id}/status`, 'utf8') : ''
      return Math.round(Number(/VmRSS:\s+(\d+)/.exec(status)?.[1] ?? 0) / 1000)
    }
    // The editor's page is by far the largest.
    const [editor] = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id).toSorted((a, b) => memoryMb(b) - memoryMb(a))
    const usedMb = () => memoryMb(editor!)
    const beforeMb = usedMb()
    let mostMb = beforeMb
    // Samples from outside the page while it works, so a peak shorter than 50 ms can slip through.
    const timer = setInterval(() => (mostMb = Math.max(mostMb, usedMb())), 50)

    // What runs TypeScript wraps named functions in this one.
    await page.evaluate('window.__name = (named) => named')
    const result = await choice.evaluate((element: HTMLElement) => new Promise<{ firstMs: number; wholeMs: number; loud: number[] }>((done) => {
      const startedAt = performance.now()
      let firstMs = 0
      const look = () => {
        // Asked for first, since the early returns below would otherwise end the watching.
        requestAnimationFrame(look)
        const canvas = document.querySelector<HTMLCanvasElement>('[data-row^=row-source-audio] canvas')
        if (!canvas || canvas.width < 500) return
        // One row of pixels at a share of the height, four bytes to each pixel; the fourth, its
        // opacity, tells whether something is drawn.
        const rowAt = (share: number) => canvas.getContext('2d')!.getImageData(0, Math.floor(canvas.height * share), canvas.width, 1).data
        const middle = rowAt(0.5)
        const isDrawn = (share: number) => middle[Math.floor(canvas.width * share) * 4 + 3]! > 0
        if (isDrawn(0.01)) firstMs ||= Math.round(performance.now() - startedAt)
        // Drawn almost to the right edge counts as whole.
        if (!isDrawn(0.995)) return
        // A fifth of the way down, where only a loud wave reaches.
        const high = rowAt(0.2)
        // Looks at the middle of each minute: on a canvas 1200 wide, minute 7 is at pixel 150.
        const loud = Array.from({ length: 60 }, (_, minute) => minute).filter((minute) => high[Math.floor(((minute + 0.5) / 60) * canvas.width) * 4 + 3]! > 0)
        // The watching goes on afterwards, but a promise keeps its first result.
        done({ firstMs, wholeMs: Math.round(performance.now() - startedAt), loud: loud.map((minute) => minute + 1) })
      }
      look()
      // Clicked within the page, so the time runs from the click without the way from the test.
      element.click()
    }))
    // Leaves the timer a moment to catch memory that still grows after the last drawing.
    await page.waitForTimeout(500)
    clearInterval(timer)
    return { ...result, beforeMb, mostMb }
  } finally {
    await application.stop()
  }
}
