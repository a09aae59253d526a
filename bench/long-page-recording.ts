// A page's recording of more than a gigabyte on its way to disk: what it costs in memory, and how long the stop takes
// beside one copy of the same file. npx tsx bench/long-page-recording.ts [seconds]

import { spawn } from 'node:child_process'
import { copyFileSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Desktop, DesktopWindow } from '../desktop/desktop'

const seconds = Number(process.argv[2] ?? 30)
const folder = mkdtempSync(join(tmpdir(), 'tavrix-long-'))
process.env.TAVRIX_USER_DATA_DIR = folder
const { useDesktop } = await import('../host/running-desktop')
const { appendPageRecording, finishPageRecording, openPageRecording } = await import('../host/capture/page-recordings')
useDesktop({ windows: () => [] } as unknown as Desktop)

try {
  const page = { on: () => () => {} } as unknown as DesktopWindow
  const opened = await openPageRecording(page, 'recording-1000000000001.webm')
  // Plain pictures make many bytes for little work.
  const recorder = spawn('ffmpeg', [
    '-v', 'error', '-f', 'lavfi', '-i', `testsrc=size=1280x720:rate=30:duration=${seconds}`,
    '-pix_fmt', 'yuv420p', '-c:v', 'rawvideo', '-f', 'matroska', '-live', '1', '-cluster_time_limit', '250', '-',
  ], { stdio: ['ignore', 'pipe', 'inherit'] })
  const before = process.memoryUsage().rss
  let peak = before
  for await (const piece of recorder.stdout) {
    const answer = await appendPageRecording(opened.recordingId!, piece as Buffer)
    if (!answer.success) throw new Error(answer.message)
    peak = Math.max(peak, process.memoryUsage().rss)
  }
  const stoppedAt = performance.now()
  const stored = await finishPageRecording(opened.recordingId!, { durationMs: seconds * 1000 })
  const stopMs = performance.now() - stoppedAt
  const copiedAt = performance.now()
  copyFileSync(opened.path!, join(folder, 'copy'))
  const copyMs = performance.now() - copiedAt
  console.log(stored.message)
  console.log({
    megabytes: Math.round(statSync(opened.path!).size / 1e6),
    memoryGrowthMegabytes: Math.round((peak - before) / 1e6),
    stopMs: Math.round(stopMs),
    copyMs: Math.round(copyMs),
  })
} finally {
  rmSync(folder, { recursive: true, force: true })
}
