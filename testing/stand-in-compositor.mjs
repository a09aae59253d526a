#!/usr/bin/env node
// Called like the programs that compose a film on a graphics card, the Windows GPU exporter and the NVIDIA CUDA compositor's
// script, and makes the same film on the processor: for small films, and without shadows. Names in the output file's name
// make it misbehave: "windows-hangs.cuda-fails.mp4".

import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, statSync, truncateSync } from 'node:fs'
import { basename } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

const args = process.argv.slice(2)
/**
 * Only one of the two callers passes this option. It decides which fault names count, how colours
 * and the cursor are read, and what the final answer looks like.
 */
const isCuda = args.includes('--duration-sec')
/**
 * The names are alternatives of the two callers: the first that is present gives its following
 * argument. `text` is undefined without any, and `number` then gives 0.
 */
const text = (...names) => names.flatMap((name) => (args.includes(name) ? [args[args.indexOf(name) + 1]] : []))[0]
const number = (...names) => Number(text(...names) ?? 0)
const ffmpeg = process.env.TAVRIX_FFMPEG_EXE ?? 'ffmpeg'

const output = text('--output')
/**
 * For "windows-hangs.cuda-fails.mp4" a CUDA call finds "cuda-fails" and keeps "fails". Only the
 * first word is cut off, so "cuda-makes-no-file" gives "makes-no-file".
 */
const fault = basename(output).split('.').find((name) => name.startsWith(isCuda ? 'cuda-' : 'windows-'))?.replace(/^\w+-/, '')
if (fault === 'fails') {
  console.error('There is no such card')
  process.exit(1)
}
if (fault === 'hangs') await pause(600_000)

const [width, height, fps, seconds] = [number('--width'), number('--height'), number('--fps'), number('--duration-sec', '--seconds')]
/**
 * The small subtraction absorbs floating-point error: 1.1 seconds at 100 fps multiply to
 * 110.00000000000001, which would round up to 111 frames.
 */
const total = Math.ceil(seconds * fps - 1e-6)

/**
 * Cuts FFmpeg's raw output into pictures of equal size and drops an incomplete last one. The whole
 * film stays in memory, within the 1 GiB of `maxBuffer`.
 */
function decode(path, filter, pixels, bytesPerPixel, size) {
  const { stdout } = spawnSync(ffmpeg, ['-v', 'error', '-i', path, '-vf', filter, '-f', 'rawvideo', '-pix_fmt', pixels, '-'], { maxBuffer: 2 ** 30 })
  const bytes = size.width * size.height * bytesPerPixel
  return Array.from({ length: Math.floor(stdout.length / bytes) }, (_, index) => stdout.subarray(index * bytes, (index + 1) * bytes))
}

function sizeOf(path) {
  const entries = ['-v', 'error', '-select_streams', 'v:0', '-show_entries', 'stream=width,height', '-of', 'csv=p=0', path]
  const [w, h] = spawnSync(process.env.TAVRIX_FFPROBE_EXE ?? 'ffprobe', entries, { encoding: 'utf8' }).stdout.split(',').map(Number)
  return { width: w, height: h }
}

const rows = (path) => (path ? readFileSync(path, 'utf8').trim().split('\n').map((line) => line.split(/[,\t]/).map(Number)) : [])
/** A sample holds until its own time: one that repeats itself is left out before. */
const sampleAt = (samples, timeMs) => samples.find(([until]) => until >= timeMs - 0.5) ?? samples.at(-1)

const source = sizeOf(text('--input'))
/**
 * Resampled to the output's rate from time 0, so that a frame's index follows from its time alone,
 * as `frameAt` expects.
 */
const frames = decode(text('--input'), `fps=${fps}:start_time=0`, 'rgb24', 3, source)
const crop = args.includes('--source-crop-width')
  ? { x: number('--source-crop-x'), y: number('--source-crop-y'), width: number('--source-crop-width'), height: number('--source-crop-height') }
  : { x: 0, y: 0, ...source }
const content = {
  x: number('--content-x', '--content-left'), y: number('--content-y', '--content-top'), width: number('--content-width'), height: number('--content-height'),
}
const radius = Math.min(number('--radius'), content.width / 2, content.height / 2)
/**
 * Only a point nearer than the radius to two sides lies in a corner, where the circle decides.
 * With radius 10, (3, 3) is 9.9 from the centre and inside; (1, 1) is 12.7 away and outside.
 */
const isInShape = (x, y) => {
  const [fromSide, fromTop] = [Math.min(x, content.width - x), Math.min(y, content.height - y)]
  return fromSide >= radius || fromTop >= radius || Math.hypot(radius - fromSide, radius - fromTop) <= radius
}

/**
 * One caller gives a hex colour, the other limited-range YUV: Y 16 with U and V 128 becomes black,
 * Y 235 becomes white.
 */
function backgroundColor() {
  if (!isCuda) return [...Buffer.from(text('--background-color').replace('#', ''), 'hex')]
  const [y, u, v] = [(number('--background-y') - 16) * 1.164, number('--background-u') - 128, number('--background-v') - 128]
  return [y + 1.596 * v, y - 0.392 * u - 0.813 * v, y + 2.017 * u].map((part) => Math.min(255, Math.max(0, Math.round(part))))
}
const blur = number('--background-blur')
const background = text('--background-image')
  ? decode(text('--background-image'), `scale=${width}:${height}:force_original_aspect_ratio=increase,crop=${width}:${height}${blur ? `,gblur=${blur}` : ''}`, 'rgb24', 3, { width, height })[0]
  : Buffer.alloc(width * height * 3, Buffer.from(backgroundColor()))

const timeline = rows(text('--timeline-map'))
/**
 * A row has its source start in column 0, its output start in column 2 and its speed in column 4.
 * With 5000, 2000 and 2, output time 2500 shows source time 6000. Without a fitting row, time
 * passes unchanged.
 */
function sourceTime(timeMs) {
  const row = timeline.findLast(([, , start]) => start <= timeMs + 0.5)
  return row ? row[0] + (timeMs - row[2]) * row[4] : timeMs
}

/**
 * The JSON samples become rows by the order of their keys, which must therefore match the
 * telemetry's columns: time, x, y, type, bounce, visible.
 */
const cursor = isCuda && text('--cursor-json')
  ? JSON.parse(readFileSync(text('--cursor-json'), 'utf8')).samples.map((sample) => Object.values(sample).map(Number))
  : rows(text('--cursor-telemetry'))
const atlasPath = text('--cursor-atlas-png', '--cursor-atlas')
const atlasSize = atlasPath && sizeOf(atlasPath)
const atlas = atlasPath && decode(atlasPath, 'null', 'rgba', 4, atlasSize)[0]
const shapes = rows(text('--cursor-atlas-metadata'))
const zoom = rows(text('--zoom-telemetry'))

const webcam = text('--webcam-input') && {
  x: number('--webcam-x', '--webcam-left'), y: number('--webcam-y', '--webcam-top'), size: number('--webcam-size'),
}
const webcamFrames = webcam && decode(
  text('--webcam-input'), `fps=${fps}:start_time=0,crop='min(iw,ih)':'min(iw,ih)',scale=${webcam.size}:${webcam.size}${args.includes('--webcam-mirror') ? ',hflip' : ''}`,
  'rgb24', 3, { width: webcam.size, height: webcam.size },
)

/**
 * Times outside the film give its first or last frame. The 0.01 keeps a product such as 28.9999999
 * from falling back to frame 28.
 */
const frameAt = (list, timeMs) => list[Math.min(list.length - 1, Math.max(0, Math.floor((timeMs * fps) / 1000 + 0.01)))]

/**
 * Zoom and cursor follow the output's time, film and webcam the source's. What is drawn later
 * covers what came before, and the background is copied because drawing writes into the picture.
 */
function compose(timeMs) {
  const picture = Buffer.from(background)
  const recordedMs = sourceTime(timeMs)
  const film = frameAt(frames, recordedMs)
  const [, scale, moveX, moveY] = zoom.length > 0 ? sampleAt(zoom, timeMs) : [0, 1, 0, 0]
  // Walks over the zoomed box's pixels within the picture and traces each centre back into the
  // box. With scale 2, shift -100 and a box at x 60, column 20 lands at 0.25 in the box.
  const draw = (box, colorAt) => {
    const [left, top] = [Math.max(0, Math.floor(box.x * scale + moveX)), Math.max(0, Math.floor(box.y * scale + moveY))]
    const [right, bottom] = [Math.min(width, Math.ceil((box.x + box.width) * scale + moveX)), Math.min(height, Math.ceil((box.y + box.height) * scale + moveY))]
    for (let row = top; row < bottom; row++) {
      for (let column = left; column < right; column++) {
        const [x, y] = [(column + 0.5 - moveX) / scale - box.x, (row + 0.5 - moveY) / scale - box.y]
        if (x < 0 || y < 0 || x >= box.width || y >= box.height) continue
        const color = colorAt(x, y)
        if (color) color.copy(picture, (row * width + column) * 3, 0, 3)
      }
    }
  }
  draw(content, (x, y) => {
    if (!isInShape(x, y)) return null
    const at = (Math.floor(crop.y + (y / content.height) * crop.height) * source.width + Math.floor(crop.x + (x / content.width) * crop.width)) * 3
    return film.subarray(at, at + 3)
  })
  const [, cx, cy, type, bounce, visible] = cursor.length > 0 ? sampleAt(cursor, timeMs) : []
  // Without samples `visible` is undefined and no cursor is drawn. An unknown type takes the first
  // shape.
  const shape = visible && (shapes.find(([index]) => index === type) ?? shapes[0])
  if (shape) {
    const [, cellX, cellY, cellWidth, cellHeight, anchorX, anchorY, aspect] = shape
    const tall = number('--cursor-height', '--cursor-size') * bounce
    // Position is a fraction of the content, and the anchor a fraction of the cursor: 40 pixels
    // tall, aspect 0.5 and anchor 0.25 move it 5 pixels left.
    const box = { x: content.x + cx * content.width - anchorX * tall * aspect, y: content.y + cy * content.height - anchorY * tall, width: tall * aspect, height: tall }
    draw(box, (x, y) => {
      const at = (Math.floor(cellY + (y / box.height) * cellHeight) * atlasSize.width + Math.floor(cellX + (x / box.width) * cellWidth)) * 4
      return atlas[at + 3] > 127 ? atlas.subarray(at, at + 3) : null
    })
  }
  if (webcam) {
    // A positive offset delays the webcam: with 200 ms, source time 1000 shows its picture of 800.
    // The square is copied row by row, without zoom.
    const face = frameAt(webcamFrames, recordedMs - number('--webcam-time-offset-ms'))
    for (let row = 0; row < webcam.size; row++) {
      face.copy(picture, ((webcam.y + row) * width + webcam.x) * 3, row * webcam.size * 3, (row + 1) * webcam.size * 3)
    }
  }
  return picture
}

async function report(progress) {
  const line = `PROGRESS ${JSON.stringify(progress)}\n`
  if (fault !== 'tears-lines') return void process.stderr.write(line)
  // Splits the line over two writes with a pause between, so that a reader has to join the pieces.
  process.stderr.write(`noise\n${line.slice(0, 17)}`)
  await pause(5)
  process.stderr.write(line.slice(17))
}

if (isCuda) mkdirSync(text('--work-dir'), { recursive: true })
/**
 * Half the frames are encoded here, while the reports and the final answer still name the full
 * total.
 */
const count = fault === 'stops-early' ? Math.floor(total / 2) : total
/**
 * Input 0 is the pipe of pictures and input 1 the source film, whose audio is copied as it is. A
 * Windows call gets pictures alone.
 */
const sound = isCuda && !args.includes('--video-only') ? ['-i', text('--input'), '-map', '0:v', '-map', '1:a', '-c:a', 'copy', '-t', String(seconds)] : []
const encoder = spawn(ffmpeg, [
  '-v', 'error', '-y', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-s', `${width}x${height}`, '-r', String(fps), '-i', '-', ...sound,
  '-c:v', 'libx264', '-preset', 'ultrafast', '-crf', '10', '-pix_fmt', 'yuv420p', '-movflags', '+faststart',
  ...(fault === 'makes-no-file' ? ['-f', 'null', '-'] : [output]),
], { stdio: ['pipe', 'ignore', 'inherit'] })
for (let index = 0; index < count; index++) {
  // Waits when the pipe is full; otherwise raw pictures would pile up in memory faster than FFmpeg
  // takes them.
  if (!encoder.stdin.write(compose((index * 1000) / fps))) await once(encoder.stdin, 'drain')
  if (index % 10 === 0) await report({ currentFrame: index, totalFrames: total, percentage: (index / total) * 100 })
}
encoder.stdin.end()
/**
 * The file is complete only after FFmpeg has closed, so truncating and the final answer come after
 * this.
 */
const [code] = await once(encoder, 'close')
if (code !== 0) process.exit(1)
await report({ currentFrame: total, totalFrames: total, percentage: 97, stage: 'finalizing' })
if (fault === 'truncates') truncateSync(output, Math.floor(statSync(output).size / 2))
if (fault !== 'says-nothing') {
  const streams = { outputVideo: { nb_frames: String(total), duration: String(seconds) }, ...(sound.length > 0 && { outputAudio: { duration: seconds } }) }
  // The JSON stands between other lines, over several lines for CUDA and on one for Windows, so a
  // reader must pick it out.
  console.log(isCuda
    ? `Done.\n${JSON.stringify({ success: true, nativeSummary: { frames: total, timelineMode: 'source-pts' }, ...streams }, null, 2)}\nBye.`
    : `Done.\n${JSON.stringify({ success: true, frames: total, seconds, width, height })}`)
}
