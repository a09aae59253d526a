/**
 * A GIF of the application beside one that FFmpeg makes of the exported MP4 with its palette filters, at the same size and
 * rate: `npx tsx bench/gif-beside-ffmpeg.ts [seconds] [height] [rate] [folder that keeps the files]`.
 *
 * The recording is a page of text that scrolls and stands still in turns; the camera moves in two seconds of six. Ours is
 * decoded, drawn and encoded within its time, FFmpeg's only decoded and encoded. For the
 * errors, ours is made once more from the MP4's own frames: those that were drawn differ from them by what encoding took away.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { openScenePictures } from '../e2e/support/scene-pictures'

const [seconds = 20, height = 720, frameRate = 15] = process.argv.slice(2, 5).map(Number)
const kept = process.argv[5]
const folder = kept ?? mkdtempSync(join(tmpdir(), 'gif-'))
mkdirSync(folder, { recursive: true })
const size = { width: Math.round((height * 16) / 18) * 2, height }
const file = (name: string) => join(folder, name)
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-loglevel', 'error', '-y', ...args])

writeFileSync(file('text'), Array.from({ length: 400 }, (_, line) => `${line}  const value${line} = compute(alpha${line % 7}, ${(line * 7919) % 1000})`).join('\n'))
ffmpeg(
  '-f', 'lavfi', '-i', `color=0x1e1e2e:s=1920x1080:r=30:d=${seconds}`,
  '-vf', `drawtext=textfile=${file('text')}:fontcolor=0xcdd6f4:fontsize=26:line_spacing=10:x=60:y='60-150*(floor(t/4)+min(1,mod(t,4)))'`,
  '-c:v', 'libx264', '-preset', 'veryfast', '-g', '60', '-pix_fmt', 'yuv420p', file('recording.mp4'),
)
const zoomRegions = Array.from({ length: seconds / 6 }, (_, index) => ({
  id: `zoom-${index}`, startMs: index * 6000 + 1500, endMs: index * 6000 + 4500, depth: 3, focus: { cx: 0.4, cy: 0.5 }, mode: 'manual',
}))
const cursorTelemetry = Array.from({ length: seconds * 30 }, (_, index) => ({
  timeMs: index * 33, cx: 0.5 + 0.3 * Math.cos(index / 30), cy: 0.5 + 0.3 * Math.sin(index / 30), interactionType: 'move', cursorType: 'arrow',
}))

const pictures = await openScenePictures()
try {
  const module = `/@fs${resolve(import.meta.dirname, 'gif-beside-ffmpeg.page.ts')}`
  const make = async (format: 'mp4' | 'gif', name = `ours.${format}`, from = 'recording.mp4', state: object = { showCursor: true, zoomRegions }) => {
    const film = { format, videoUrl: pictures.urlOf(file(from)), ...size, frameRate, state, cursorTelemetry }
    const made = await pictures.page.evaluate(async ([path, wanted]) => ((await import(path)) as typeof import('./gif-beside-ffmpeg.page')).makeFilm(wanted), [module, film] as const)
    writeFileSync(file(name), Buffer.from(made.file.slice(made.file.indexOf(',') + 1), 'base64'))
    return made.seconds
  }
  const mp4 = await make('mp4')
  const ours = await make('gif')
  const bare = { padding: { top: 0, right: 0, bottom: 0, left: 0, linked: true }, borderRadius: 0, shadowIntensity: 0, showCursor: false }
  await make('gif', 'of-mp4.gif', 'ours.mp4', bare)
  const startedMs = performance.now()
  ffmpeg('-i', file('ours.mp4'), '-vf', 'split[a][b];[a]palettegen[p];[b][p]paletteuse', file('ffmpeg.gif'))
  const theirs = (performance.now() - startedMs) / 1000

  const errorOf = (gif: string) => {
    const compare = `[0]fps=${frameRate},format=rgb24[a];[1]format=rgb24[b];[a][b]psnr`
    const { stderr } = spawnSync('ffmpeg', ['-i', file(gif), '-i', file('ours.mp4'), '-lavfi', compare, '-f', 'null', '-'])
    return `${Number(/average:(\S+)/.exec(String(stderr))?.[1]).toFixed(1)} dB`
  }
  const look = (gif: string) => {
    const length = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', file(gif)])
    return `${(statSync(file(gif)).size / 1e6).toFixed(2)} MB, ${Number(length).toFixed(2)} s long`
  }
  console.log(`${size.width} x ${height} at ${frameRate}: the MP4 took ${mp4.toFixed(1)} s`)
  console.log(`ours:   ${ours.toFixed(1)} s, ${look('ours.gif')}, ${errorOf('of-mp4.gif')}`)
  console.log(`FFmpeg: ${theirs.toFixed(1)} s, ${look('ffmpeg.gif')}, ${errorOf('ffmpeg.gif')}`)
} finally {
  await pictures.close()
  if (!kept) rmSync(folder, { recursive: true, force: true })
}
