/**
 * Whether the timeline keeps up with the hand when it is full: `npx tsx bench/timeline-blocks.ts`, after a build.
 *
 * Opens an hour's recording twice, bare and with 60 clips, 200 zooms, 100 annotations and five sounds. In both it drags a
 * block, zooms with the wheel and plays, and counts what held the page up for more than 50 ms. Nothing but clips lies on
 * the seconds that are played: there the preview has the same to draw.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { makeUserDataDir, TestApplication } from '../e2e/support/application'
import { pause, TestScreen } from '../e2e/support/screen'

const HOUR_MS = 3_600_000
const every = (count: number, lengthMs: number, make: (index: number, span: { startMs: number; endMs: number }) => object, fromMs = 0) =>
  Array.from({ length: count }, (_, index) => {
    const startMs = (index * HOUR_MS) / count + fromMs
    return make(index, { startMs, endMs: startMs + lengthMs })
  })
const afterPlayed = 10_000

const folder = makeUserDataDir()
const recordings = join(folder, 'recordings')
const projects = join(recordings, 'Projects')
mkdirSync(projects, { recursive: true })
const video = join(recordings, 'hour.mp4')
const song = join(recordings, 'song.wav')
execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=s=320x180:r=5:d=3600', '-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', video])
execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'sine=300:d=60', '-ar', '8000', song])

const bare = { clipRegions: [{ id: 'clip-1', startMs: 0, endMs: HOUR_MS, speed: 1, sourceStartMs: 0 }] }
const full = {
  clipRegions: every(60, 60_000, (index, span) => ({ id: `clip-${index + 1}`, ...span, speed: 1, sourceStartMs: span.startMs })),
  zoomRegions: every(200, 6000, (index, span) => ({ id: `zoom-${index + 1}`, ...span, depth: 2, focus: { cx: 0.5, cy: 0.5 }, mode: 'manual' }), afterPlayed),
  annotationRegions: every(100, 9000, (index, span) => ({ id: `annotation-${index + 1}`, ...span, type: 'text', content: `Note ${index}`, trackIndex: index % 2 }), afterPlayed),
  audioRegions: every(5, 60_000, (index, span) => ({ id: `audio-${index + 1}`, ...span, audioPath: song, volume: 0.5 }), afterPlayed),
}

/** As text, since the runner adds to functions what the page doesn't know. */
const startWatching = `
  window.heldUp = []
  window.watcher = new PerformanceObserver((list) => heldUp.push(...list.getEntries()))
  watcher.observe({ entryTypes: ['longtask'] })
`
const endWatching = `
  heldUp.push(...watcher.takeRecords())
  watcher.disconnect()
  heldUp.map(({ duration }) => Math.round(duration))
`

/** What held the page up while something was done, in milliseconds each. */
async function watch(page: Page, act: () => Promise<unknown>): Promise<number[]> {
  await page.evaluate(startWatching)
  await act()
  return page.evaluate(endWatching)
}

const screen = await TestScreen.open({ width: 1920, height: 1080 })
try {
  for (const [name, editor] of Object.entries({ bare, full })) {
    const project = join(projects, `${name}.tavrix`)
    writeFileSync(project, JSON.stringify({ version: 1, videoPath: video, editor }))
    const application = await TestApplication.start({ screen, userDataDir: folder })
    try {
      const page = await application.openProject(project)
      await pause(3000)
      const block = await application.placeOnScreen(page, name === 'bare' ? '[data-region=clip-1]' : '[data-region=zoom-100]')
      const steps = Array.from({ length: 60 }, (_, index) => ['mousemove_relative', '--', index < 30 ? '6' : '-6', '0', 'sleep', '0.02']).flat()
      const acts: Record<string, () => Promise<unknown>> = {
        drag: () => screen.tell('xdotool', 'mousemove', `${block.x}`, `${block.y}`, 'mousedown', '1', ...steps, 'key', 'Escape', 'mouseup', '1'),
        wheel: async () => {
          for (const button of ['4', '5']) await screen.tell('xdotool', 'mousemove', `${block.x}`, `${block.y}`, 'keydown', 'ctrl', 'click', '--repeat', '60', '--delay', '25', button, 'keyup', 'ctrl')
        },
        play: async () => {
          await screen.press('space')
          await pause(4000)
          await screen.press('space')
        },
      }
      for (const [what, act] of Object.entries(acts)) {
        const tasks = await watch(page, act)
        console.log(`${name.padEnd(5)} ${what.padEnd(6)} ${tasks.length} long tasks ${tasks.join(' ')}`)
      }
    } finally {
      await application.stop()
    }
  }
} finally {
  await screen.close()
  rmSync(folder, { recursive: true, force: true })
}
