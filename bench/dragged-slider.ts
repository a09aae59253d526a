/**
 * How soon a pressed slider answers, and how smoothly the picture follows while it is dragged:
 * `npx tsx bench/dragged-slider.ts` after `npm run build`.
 *
 * Real presses, on a screen that is watched for the slider's own fill and for the picture. A plain page that colours itself
 * when it is pressed shows what the desktop needs for that. Then once more with three presets and five uploaded backgrounds of
 * 5 MB, one of them shown.
 */
import { execFileSync, spawn } from 'node:child_process'
import { mkdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { makePlainBuild, makeUserDataDir, TestApplication } from '../e2e/support/application'
import { pause, TestScreen, waitFor } from '../e2e/support/screen'
import { chooseFile } from './choose-file'

const PRESSES = 15
const DRAG_MS = 3000
const PREVIEW_WIDTH = 1160

interface Point {
  x: number
  y: number
}

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

const screen = await TestScreen.open({ width: 1920, height: 1080 })
const userDataDir = makeUserDataDir()
const recording = join(userDataDir, 'recordings', 'recording-1700000000001.mp4')
const upload = join(userDataDir, 'upload.jpg')
mkdirSync(join(userDataDir, 'recordings'))
const draw = (...args: string[]) => execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', ...args])
draw('testsrc2=s=1920x1080:r=30:d=4', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', recording)
draw('color=gray:s=3000x1700,noise=alls=100:allf=t', '-frames:v', '1', '-q:v', '2', upload)

/** One program for all moves and presses: starting one takes longer than what is measured. */
const pointer = spawn('xdotool', ['-'], { env: screen.environment, stdio: ['pipe', 'ignore', 'inherit'] })
const point = (command: string) => void pointer.stdin.write(`${command}\n`)
const moveTo = ({ x, y }: Point) => point(`mousemove ${Math.round(x)} ${Math.round(y)}`)

/** How many milliseconds a press takes to change the colour of each of these points. */
async function press(at: Point, seen: readonly Point[]): Promise<number[]> {
  moveTo(at)
  await pause(300)
  const eyes = await Promise.all(seen.map(({ x, y }) => screen.watchPoint(Math.round(x), Math.round(y))))
  const tookMs = seen.map(() => 0)
  const since = performance.now()
  point('mousedown 1')
  await waitFor('the change', () => {
    eyes.forEach(({ colours }, index) => {
      if (tookMs[index] === 0 && colours.length > 1) tookMs[index] = performance.now() - since
    })
    return tookMs.every(Boolean)
  }, { everyMs: 1 })
  point('mouseup 1')
  await Promise.all(eyes.map((eye) => eye.stop()))
  await pause(300)
  return tookMs
}

async function measurePlainPage(): Promise<number> {
  const root = makePlainBuild(`<!doctype html><html style="height: 100%"><body><script>
    let presses = 0
    addEventListener('pointerdown', () => { document.body.style.background = ++presses % 2 ? 'teal' : 'white' })
  </script>`)
  const plain = await TestApplication.start({ screen, root })
  try {
    // Its window shows a moment after the page is there.
    await pause(1500)
    const middle = await plain.placeOnScreen(await plain.page('home'), 'html')
    const eye = { x: middle.x + 60, y: middle.y + 60 }
    const tookMs: number[] = []
    for (let round = 0; round < PRESSES; round += 1) tookMs.push((await press(middle, [eye]))[0]!)
    return median(tookMs)
  } finally {
    await plain.stop()
    rmSync(root, { recursive: true, force: true })
  }
}

async function measureEditor(application: TestApplication, page: Page, name: string, plainMs: number): Promise<void> {
  const selector = '[role=slider][aria-label="Padding"]'
  await page.getByTestId('rail-section-scene').click()
  await page.locator(selector).scrollIntoViewIfNeeded()
  const middle = await application.placeOnScreen(page, selector)
  const { width, height } = (await page.locator(selector).boundingBox())!
  const at = (share: number) => ({ x: middle.x + (share - 0.5) * width, y: middle.y })
  const preview = await application.placeOnScreen(page, '[data-testid=editor-preview-frame]')
  const previewWidth = (await page.getByTestId('editor-preview-frame').boundingBox())!.width
  // The one is filled or not, the other shows the recording or what lies behind it.
  const eyes = [{ x: middle.x, y: middle.y - height / 2 + 6 }, { x: preview.x - previewWidth * 0.4, y: preview.y }]

  moveTo(at(0.2))
  point('click 1')
  await pause(1000)
  const rounds: number[][] = []
  for (let round = 0; round < PRESSES; round += 1) rounds.push(await press(at(round % 2 ? 0.2 : 0.8), eyes))
  const [slider, picture] = [0, 1].map((eye) => median(rounds.map((tookMs) => tookMs[eye]!))) as [number, number]

  // As text: this loader's own helpers are unknown to the page.
  const pauses = page.evaluate<number>(`new Promise((done) => {
    const since = performance.now()
    let [last, longest] = [since, 0]
    const look = () => {
      const now = performance.now()
      if (now - since > ${DRAG_MS}) longest = Math.max(longest, now - last)
      last = now
      if (now - since > ${DRAG_MS + 2000}) done(longest)
      else requestAnimationFrame(look)
    }
    look()
  })`)
  moveTo(at(0.1))
  point('mousedown 1')
  const eye = await screen.watchPoint(Math.round(preview.x - previewWidth * 0.48), Math.round(preview.y), Math.round(previewWidth * 0.3))
  const since = performance.now()
  for (let passedMs = 0; passedMs < DRAG_MS; passedMs = performance.now() - since) {
    const way = (passedMs / 600) % 2
    moveTo(at(0.1 + 0.8 * (way < 1 ? way : 2 - way)))
    await pause(8)
  }
  const pictures = (await eye.stop()).length - 1
  point('mouseup 1')
  console.log(
    `${name}, preview ${Math.round(previewWidth)} px wide: slider ${slider.toFixed(0)} ms (plain page ${plainMs.toFixed(0)}), picture ${picture.toFixed(0)} ms;`,
    `${((pictures * 1000) / DRAG_MS).toFixed(1)} pictures/s while dragged, longest pause in the 2 s after it ${(await pauses).toFixed(0)} ms`,
  )
}

/** As wide as asked, by the height of its window. */
async function sizePreview(page: Page): Promise<void> {
  await screen.tell('wmctrl', '-r', ':ACTIVE:', '-b', 'remove,maximized_vert,maximized_horz')
  for (let attempt = 0; attempt < 3; attempt += 1) {
    const { width } = (await page.getByTestId('editor-preview-frame').boundingBox())!
    const outer = await page.evaluate(() => outerHeight)
    await screen.tell('wmctrl', '-r', ':ACTIVE:', '-e', `0,0,0,1900,${Math.round(Math.min(1050, outer + ((PREVIEW_WIDTH - width) * 9) / 16))}`)
    await pause(700)
  }
}

async function addPresetsAndUploads(page: Page): Promise<void> {
  for (let count = 0; count < 5; count += 1) {
    await chooseFile(page, upload)
    await pause(500)
  }
  await page.getByRole('button', { name: 'Open presets' }).click()
  for (let count = 0; count < 3; count += 1) {
    await page.getByLabel('Preset name').fill(`Look ${count}`)
    await page.keyboard.press('Enter')
    await page.getByRole('button', { name: `Look ${count}`, exact: true }).waitFor()
  }
  await page.keyboard.press('Escape')
  await pause(4000)
}

try {
  const plainMs = await measurePlainPage()
  const application = await TestApplication.start({ screen, userDataDir })
  try {
    const page = await application.openRecording(recording)
    await sizePreview(page)
    await measureEditor(application, page, 'as installed', plainMs)
    await addPresetsAndUploads(page)
    await measureEditor(application, page, `three presets, five uploads of ${(statSync(upload).size / 1e6).toFixed(1)} MB`, plainMs)
  } finally {
    await application.stop()
  }
} finally {
  pointer.stdin.end()
  await screen.close()
  rmSync(userDataDir, { recursive: true, force: true })
}
