/**
 * Whether a long export keeps flat memory: `npx tsx bench/long-export.ts [minutes] [webcodecs|devido]` after `npm run build`.
 *
 * Exports a small recording of that length with a muted second, so that its whole sound is mixed, and prints what the
 * application's processes hold as it goes on.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { makeNumberedVideo } from '../testing/numbered-video'
import { TestApplication } from '../e2e/support/application'
import { pause, TestScreen } from '../e2e/support/screen'
import { heldMegabytes } from './held-memory'

const minutes = Number(process.argv[2] ?? 10)
const road = process.argv[3] ?? 'webcodecs'
const folder = mkdtempSync(join(tmpdir(), 'long-export-'))
const video = join(folder, 'recording.mp4')
const output = join(folder, 'export.mp4')
copyFileSync(await makeNumberedVideo(`numbered-${minutes * 60}s.mp4`, { seconds: minutes * 60 }), video)
const endMs = minutes * 60_000
/**
 * Each clip starts at the same moment in the recording as on the timeline, at speed 1, so the two
 * run one to one.
 */
const clip = (id: string, startMs: number, to: number, muted = false) => ({ id, startMs, endMs: to, sourceStartMs: startMs, speed: 1, muted, showSourceAudio: false })
const project = join(folder, 'long.wrenlow')
/**
 * Three clips without gaps: for 10 minutes 0 to 5000, 5000 to 6000 muted, and 6000 to 600000 ms.
 * The recording has to be longer than six seconds for the last one to have a length.
 */
const clipRegions = [clip('clip-1', 0, 5000), clip('clip-2', 5000, 6000, true), clip('clip-3', 6000, endMs)]
writeFileSync(project, JSON.stringify({ version: 1, projectId: 'long', videoPath: video, editor: { clipRegions } }))

const screen = await TestScreen.open()
const startedMs = Date.now()
const application = await TestApplication.launch({
  screen,
  environment: {
    TMPDIR: folder, TAVRIX_SMOKE_EXPORT: '1', TAVRIX_SMOKE_EXPORT_PROJECT: project, TAVRIX_SMOKE_EXPORT_OUTPUT: output,
    TAVRIX_SMOKE_EXPORT_BACKEND: road, TAVRIX_SMOKE_EXPORT_QUALITY: 'source',
  },
})
try {
  while (application.isRunning) {
    console.log(`${Math.round((Date.now() - startedMs) / 1000)} s: ${heldMegabytes(application.process.pid!)} MB`)
    // Up to fifteen short waits instead of a long one, so the end of the application is noticed
    // after about a second.
    for (let second = 0; second < 15 && application.isRunning; second += 1) await pause(1000)
  }
  // Read only after the application has ended. Where no report was written, this throws and the
  // finally block still cleans up.
  const { success, error, metrics } = JSON.parse(readFileSync(`${output}.report.json`, 'utf8'))
  const length = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'stream=codec_name,duration,nb_frames', '-of', 'compact', output]).toString()
  console.log({ success, error, frames: metrics?.frameCount, seconds: Math.round((metrics?.totalElapsedMs ?? 0) / 1000), bytes: statSync(output).size })
  console.log(length)
} finally {
  // The application goes before the screen it was launched on and before the folder, which is also
  // its TMPDIR.
  await application.stop()
  await screen.close()
  rmSync(folder, { recursive: true, force: true })
}
