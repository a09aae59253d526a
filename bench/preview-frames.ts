/**
 * How fast the preview plays without a graphics card: `npx tsx bench/preview-frames.ts [width]`.
 *
 * Plays a 1080p recording, first with the camera at rest, then moving, and prints frames a second and the processor time
 * that each frame takes in the page and in the engine's drawing process. Other programs slow down the first figure but
 * hardly change the second. The graph of all frame times goes to bench/output.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openScenePictures } from '../e2e/support/scene-pictures'
import { TestScreen } from '../e2e/support/screen'

const width = Number(process.argv[2] ?? 640)
const state = {
  ...JSON.parse(process.argv[3] ?? '{}'),
  showCursor: true,
  zoomRegions: [10_000, 12_000, 14_000].map((startMs, index) => ({
    id: `zoom-${index}`, startMs, endMs: startMs + 1400, depth: 2 + index, focus: { cx: 0.3 + index * 0.2, cy: 0.5 }, mode: 'manual',
  })),
}
const cursorTelemetry = Array.from({ length: 600 }, (_, index) => ({
  timeMs: index * 33, cx: 0.5 + 0.3 * Math.cos(index / 30), cy: 0.5 + 0.3 * Math.sin(index / 30), interactionType: 'move', cursorType: 'arrow',
}))

const folder = mkdtempSync(join(tmpdir(), 'preview-frames-'))
const video = join(folder, 'recording.mp4')
execFileSync('ffmpeg', [
  '-loglevel', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=30:d=18', '-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', video,
])

const screen = await TestScreen.open()
process.env.DISPLAY = screen.display
const pictures = await openScenePictures({ headless: false })
try {
  const { page, browser } = pictures
  await page.evaluate((preview) => window.scenePictures.mountPreview(preview), { videoUrl: pictures.urlOf(video), state, cursorTelemetry, width } as never)
  await page.waitForFunction(() => window.scenePictures.log?.ready)
  const session = await browser.newBrowserCDPSession()
  const processorMs = async () => {
    const { processInfo } = await session.send('SystemInfo.getProcessInfo')
    const spent: Record<string, number> = {}
    for (const { type, id } of processInfo) {
      const fields = readFileSync(`/proc/${id}/stat`, 'utf8').split(') ')[1]!.split(' ')
      spent[type] = (spent[type] ?? 0) + (Number(fields[11]) + Number(fields[12])) * 10
    }
    return spent
  }

  await page.evaluate(() => window.scenePictures.preview!.play())
  await page.waitForTimeout(1500)
  for (const [name, untilMs] of [['camera at rest', 9500], ['camera moving', 16_000]] as const) {
    const before = await processorMs()
    const from = await page.evaluate(() => window.scenePictures.log!.frames.length)
    await page.waitForFunction((until) => window.scenePictures.log!.frames.at(-1)!.timeMs > until, untilMs, { timeout: 120_000 })
    const after = await processorMs()
    const frames = (await page.evaluate(() => window.scenePictures.log!.frames)).slice(from)
    const seconds = (frames.at(-1)!.atMs - frames[0]!.atMs) / 1000
    const cost = ['renderer', 'GPU', 'browser'].map((type) => `${type} ${(((after[type] ?? 0) - (before[type] ?? 0)) / frames.length).toFixed(1)}`)
    console.log(`${width} wide, ${name}: ${((frames.length - 1) / seconds).toFixed(1)} frames/s; processor ms a frame: ${cost.join(', ')}`)
  }
  const frames = await page.evaluate(() => window.scenePictures.log!.frames)
  mkdirSync(join(import.meta.dirname, 'output'), { recursive: true })
  writeFileSync(join(import.meta.dirname, 'output', `preview-frames-${width}.svg`), graph(frames))
} finally {
  await pictures.close()
  await screen.close()
  rmSync(folder, { recursive: true, force: true })
}

/** A bar for each frame, as high as the time since the one before; the line marks 30 frames a second. */
function graph(frames: { atMs: number; scale: number }[]): string {
  const bars = frames.slice(1).map(({ atMs, scale }, index) => {
    const height = Math.min(190, atMs - frames[index]!.atMs)
    return `<rect x="${index * 2}" y="${200 - height}" width="1.6" height="${height}" fill="${scale === 1 ? '#2563eb' : '#e5343f'}"/>`
  })
  const length = frames.length * 2
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${length}" height="200"><rect width="100%" height="100%" fill="#fff"/>${bars.join('')}<path d="M0 ${200 - 1000 / 30}H${length}" stroke="#151820"/></svg>`
}
