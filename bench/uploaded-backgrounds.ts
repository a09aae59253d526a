/**
 * How long the editor stands still while the user uploads a background: `npx tsx bench/uploaded-backgrounds.ts` after
 * `npm run build`. Six different pictures of 3 MB one after another; the sixth, with five there, beside the first.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { makeUserDataDir, TestApplication } from '../e2e/support/application'
import { pause, TestScreen } from '../e2e/support/screen'
import { chooseFile } from './choose-file'

/**
 * Five pictures are there when the sixth comes, which the last line compares with the first.
 */
const UPLOADS = 6

const screen = await TestScreen.open({ width: 1600, height: 1000 })
const userDataDir = makeUserDataDir()
const recording = join(userDataDir, 'recordings', 'recording-1700000000001.mp4')
mkdirSync(join(userDataDir, 'recordings'))
/**
 * Waits for FFmpeg, so each file is complete before the application sees it.
 */
const draw = (...args: string[]) => execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', ...args])
draw('testsrc2=s=1280x720:r=30:d=4', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', recording)
const uploads = Array.from({ length: UPLOADS }, (_, index) => join(userDataDir, `upload-${index}.jpg`))
// Noise hardly compresses, which makes the files large, and a seed of its own gives each picture
// different contents.
uploads.forEach((path, index) => draw(`color=gray:s=2400x1400,noise=alls=100:allf=t:all_seed=${index + 1}`, '-frames:v', '1', '-q:v', '2', path))

try {
  const application = await TestApplication.start({ screen, userDataDir })
  try {
    const page = await application.openRecording(recording)
    await page.getByTestId('rail-section-scene').click()
    const stillMs: number[] = []
    for (const path of uploads) {
      // Lets the work of the page's start or of the previous upload die down, so that it isn't
      // counted in this one.
      await pause(2000)
      // As text: this loader's own helpers are unknown to the page.
      const still = page.evaluate<{ longest: number; calls: number; storage: number }>(`new Promise((done) => {
        const since = performance.now()
        let [last, longest, calls, storage] = [since, 0, 0, 0]
        const { send } = XMLHttpRequest.prototype
        const { setItem } = Storage.prototype
        XMLHttpRequest.prototype.send = function (...args) { const at = performance.now(); try { return send.apply(this, args) } finally { calls += performance.now() - at } }
        Storage.prototype.setItem = function (...args) { const at = performance.now(); try { return setItem.apply(this, args) } finally { storage += performance.now() - at } }
        const look = () => {
          const now = performance.now()
          longest = Math.max(longest, now - last)
          last = now
          if (now - since < 5000) return setTimeout(look)
          Object.assign(XMLHttpRequest.prototype, { send })
          Object.assign(Storage.prototype, { setItem })
          done({ longest, calls, storage })
        }
        look()
      })`)
      // The watch is already running and is awaited only afterwards. For five seconds it sets one
      // timer after another, and the longest gap between two is how long the page stood still.
      // Time inside `send` and `setItem` is summed up separately, and both originals are put back
      // at the end.
      await chooseFile(page, path)
      const { longest, calls, storage } = await still
      // Added before printing, hence the `- 1` for the pictures that were there already.
      stillMs.push(longest)
      console.log(`${(statSync(path).size / 1e6).toFixed(1)} MB with ${stillMs.length - 1} there: still for ${longest.toFixed(0)} ms at most;`,
        `waited for the host ${calls.toFixed(0)} ms, for the page's own storage ${storage.toFixed(0)} ms`)
    }
    // 300 ms after 200 at first prints 1.5.
    console.log(`The sixth takes ${(stillMs.at(-1)! / stillMs[0]!).toFixed(1)} times as long as the first`)
  } finally {
    // The application goes before the screen it is shown on.
    await application.stop()
  }
} finally {
  await screen.close()
  rmSync(userDataDir, { recursive: true, force: true })
}
