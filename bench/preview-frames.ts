/**
 * How steadily the preview plays without a graphics card: `npx tsx bench/preview-frames.ts [width] [settings as JSON]`.
 *
 * Plays a 1080p recording with 60 pictures a second, first on a page that has nothing else, then in the preview with the
 * camera at rest and moving. Prints the pictures that reach the screen, as a share of the bare page's, the processor time
 * for each, and the longest that the page's thread was held while they were drawn. The graph of all frame times goes to
 * bench/output.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser } from 'playwright-core'
import { openScenePictures } from '../e2e/support/scene-pictures'
import { pause, TestScreen } from '../e2e/support/screen'

const width = Number(process.argv[2] ?? 1160)
const ROUND_MS = 5000
const ROUNDS = 5
/** Rests for six seconds, then moves in two frames of three. */
const state = {
  ...JSON.parse(process.argv[3] ?? '{}'),
  showCursor: true,
  zoomRegions: [7000, 10_000, 13_000].map((startMs, index) => ({
    id: `zoom-${index}`, startMs, endMs: startMs + 2600, depth: 2 + index, focus: { cx: 0.3 + index * 0.2, cy: 0.5 }, mode: 'manual',
  })),
}
const phases = [['camera at rest', 0], ['camera moving', 7500]] as const
const cursorTelemetry = Array.from({ length: 600 }, (_, index) => ({
  timeMs: index * 33, cx: 0.5 + 0.3 * Math.cos(index / 30), cy: 0.5 + 0.3 * Math.sin(index / 30), interactionType: 'move', cursorType: 'arrow',
}))

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

const folder = mkdtempSync(join(tmpdir(), 'preview-frames-'))
const video = join(folder, 'recording.mp4')
execFileSync('ffmpeg', [
  '-loglevel', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=60:d=18', '-c:v', 'libx264', '-preset', 'veryfast', '-g', '60', '-pix_fmt', 'yuv420p', video,
])

const screen = await TestScreen.open({ width: 1600, height: 1000 })
process.env.DISPLAY = screen.display
const pictures = await openScenePictures({ headless: false })
const { page, browser } = pictures
const session = await browser.newBrowserCDPSession()

/** Pictures a second that a page with this video alone presents. */
async function playBare(): Promise<number> {
  const bare = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  try {
    await bare.setContent(`<body style="margin: 0"><video muted src="${pictures.urlOf(video)}" style="width: ${width}px"></video>`)
    // As text: this loader's own helpers are unknown to the page.
    return await bare.evaluate<number>(`(async () => {
      const video = document.querySelector('video')
      let count = 0
      const next = () => video.requestVideoFrameCallback(() => { count += 1; next() })
      next()
      await video.play()
      await new Promise((done) => setTimeout(done, 1000))
      const [from, since] = [count, performance.now()]
      await new Promise((done) => setTimeout(done, ${ROUND_MS}))
      return (count - from) * 1000 / (performance.now() - since)
    })()`)
  } finally {
    await bare.close()
  }
}

async function processorMs(): Promise<Record<string, number>> {
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  const spent: Record<string, number> = {}
  for (const { type, id } of processInfo) {
    const fields = readFileSync(`/proc/${id}/stat`, 'utf8').split(') ')[1]!.split(' ')
    spent[type] = (spent[type] ?? 0) + (Number(fields[11]) + Number(fields[12])) * 10
  }
  return spent
}

async function playPreview(fromMs: number): Promise<{ perSecond: number; cost: Record<string, number> }> {
  await page.evaluate(async (at) => {
    const preview = window.scenePictures.preview!
    preview.seek(at / 1000)
    await preview.play()
  }, fromMs)
  await pause(1000)
  const count = () => page.evaluate(() => ({ frames: window.scenePictures.log!.frames.length, atMs: performance.now() }))
  const [before, from] = [await processorMs(), await count()]
  await pause(ROUND_MS - 1000)
  const [after, to] = [await processorMs(), await count()]
  await page.evaluate(() => window.scenePictures.preview!.pause())
  const frames = to.frames - from.frames
  const cost = Object.fromEntries(['renderer', 'GPU', 'browser'].map((type) => [type, ((after[type] ?? 0) - (before[type] ?? 0)) / frames]))
  return { perSecond: (frames * 1000) / (to.atMs - from.atMs), cost }
}

/** How long the page's thread was held at a time, in milliseconds. */
async function heldMs(tracedBrowser: Browser, work: () => Promise<unknown>): Promise<number[]> {
  await tracedBrowser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline', '__metadata'] })
  await work()
  const { traceEvents } = JSON.parse((await tracedBrowser.stopTracing()).toString()) as {
    traceEvents: { name: string; pid: number; tid: number; dur?: number; args: { name?: string } }[]
  }
  const mains = new Set(traceEvents.filter(({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain').map(({ pid, tid }) => `${pid} ${tid}`))
  return traceEvents.filter(({ name, pid, tid }) => name === 'RunTask' && mains.has(`${pid} ${tid}`)).map(({ dur = 0 }) => dur / 1000)
}

try {
  await page.evaluate((preview) => window.scenePictures.mountPreview(preview), { videoUrl: pictures.urlOf(video), state, cursorTelemetry, width } as never)
  await page.waitForFunction(() => window.scenePictures.log?.ready)
  const bare: number[] = []
  const played = phases.map((): Awaited<ReturnType<typeof playPreview>>[] => [])
  for (let round = 0; round < ROUNDS; round += 1) {
    bare.push(await playBare())
    for (const [index, [, fromMs]] of phases.entries()) played[index]!.push(await playPreview(fromMs))
  }
  const barePerSecond = median(bare)
  console.log(`bare page: ${barePerSecond.toFixed(1)} pictures/s`)
  for (const [index, [name, fromMs]] of phases.entries()) {
    const perSecond = median(played[index]!.map((each) => each.perSecond))
    const cost = ['renderer', 'GPU', 'browser'].map((type) => `${type} ${median(played[index]!.map((each) => each.cost[type]!)).toFixed(1)}`)
    const held = await heldMs(browser, () => playPreview(fromMs))
    console.log(
      `${width} wide, ${name}: ${perSecond.toFixed(1)} pictures/s, ${(perSecond / barePerSecond).toFixed(2)} of the bare page's; processor ms for each: ${cost.join(', ')};`,
      `page's thread held for ${Math.max(...held).toFixed(0)} ms at most, ${held.filter((ms) => ms >= 16).length} of ${held.length} times for 16 ms or more`,
    )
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
