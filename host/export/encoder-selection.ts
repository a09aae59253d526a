// Which of this machine's H.264 encoders takes raw frames: the first that is listed and really encodes.

import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { runProgram } from '../../desktop/run-program'
import { createExportFolder, deleteExportTemp } from './export-temps'

export interface RawVideoOptions {
  width: number
  height: number
  frameRate: number
  bitrate: number
  encodingMode?: string
}

/**
 * At 29.97 frames a second this makes a key frame at least every round(149.85) = 150 frames.
 */
const KEY_FRAME_SECONDS = 5
const LEAST_BITRATE = 1_500_000
const PROBE_LIMIT_MS = 15_000
const PROBE_SIZE = 64

/**
 * The order is the order of trial. A platform without an entry goes straight to libx264, which
 * selectNativeEncoder appends to every list.
 */
const encodersByPlatform: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['h264_videotoolbox'],
  win32: ['h264_nvenc', 'h264_qsv', 'h264_amf', 'h264_mf'],
  linux: ['h264_nvenc', 'h264_qsv'],
}

/**
 * The preset words are libx264's own, so the hardware encoders get none and ignore encodingMode.
 */
function presetArgs(encoderName: string, encodingMode: string | undefined): string[] {
  if (encoderName !== 'libx264') return []
  if (encodingMode === 'fast') return ['-preset', 'ultrafast', '-tune', 'zerolatency']
  return ['-preset', encodingMode === 'quality' ? 'slow' : 'medium']
}

/** Raw RGBA frames, lowest row first as a GPU reads them back, become an MP4. */
export function buildRawVideoEncodeArgs(encoderName: string, options: RawVideoOptions, outputPath: string): string[] {
  const { width, height, frameRate, encodingMode } = options
  const bitrate = Math.max(LEAST_BITRATE, Math.round(options.bitrate))
  // A request for 1,000,000 is raised to 1,500,000, which gives a peak of 1,800,000 and a buffer
  // of 3,600,000 bits.
  const peak = Math.round(bitrate * 1.2)
  // Order matters to FFmpeg: options before -i describe the raw input, later ones the output. Raw
  // frames carry no header, so size, pixel format and rate must be told. vflip puts the
  // lowest-first rows upright, and +faststart moves the index to the front of the file.
  return [
    '-y', '-hide_banner', '-loglevel', 'error',
    '-f', 'rawvideo', '-pix_fmt', 'rgba', '-s:v', `${width}x${height}`, '-framerate', String(frameRate), '-i', 'pipe:0',
    '-vf', 'vflip', '-an',
    '-c:v', encoderName, '-g', String(Math.max(1, Math.round(frameRate * KEY_FRAME_SECONDS))),
    '-b:v', String(bitrate), '-maxrate', String(peak), '-bufsize', String(2 * peak),
    ...presetArgs(encoderName, encodingMode),
    '-pix_fmt', 'yuv420p', '-movflags', '+faststart', outputPath,
  ]
}

/** Whether the encoder turns one small frame into a file. */
async function probeEncoder(ffmpegPath: string, encoderName: string, encodingMode: string | undefined): Promise<boolean> {
  const outputPath = join(await createExportFolder(), 'probe.mp4')
  const options = { width: PROBE_SIZE, height: PROBE_SIZE, frameRate: 1, bitrate: LEAST_BITRATE, encodingMode }
  try {
    return await new Promise((settle) => {
      const child = spawn(ffmpegPath, buildRawVideoEncodeArgs(encoderName, options, outputPath), { stdio: ['pipe', 'ignore', 'pipe'], windowsHide: true })
      // A killed child closes with code null, so a probe that hangs counts as failed.
      const limit = setTimeout(() => child.kill('SIGKILL'), PROBE_LIMIT_MS)
      let errors = ''
      child.stderr.setEncoding('utf8').on('data', (text: string) => (errors += text))
      // An encoder that dies early breaks the pipe. Without a listener that error would be thrown
      // in the host.
      child.stdin.on('error', () => {})
      // 64 × 64 × 4 = 16,384 bytes, exactly one RGBA frame; the end of input lets FFmpeg finish
      // the file.
      child.stdin.end(Buffer.alloc(PROBE_SIZE * PROBE_SIZE * 4))
      child.on('error', () => settle(false))
      child.on('close', (code) => {
        clearTimeout(limit)
        if (code !== 0 && errors) console.warn(`[native-export] Encoder probe failed for ${encoderName}:`, errors.trim())
        settle(code === 0)
      })
    })
  } finally {
    await deleteExportTemp(outputPath)
  }
}

async function listEncoders(ffmpegPath: string): Promise<Set<string>> {
  const run = await runProgram(ffmpegPath, ['-hide_banner', '-encoders'], { timeLimitMs: PROBE_LIMIT_MS, maxOutputBytes: 20 * 1024 * 1024 })
  if (run.code !== 0) throw new Error(run.stderr.trim() || 'FFmpeg could not list its encoders')
  // Matches six flag characters, then the name: " V....D libx264 ..." gives libx264. Legend lines
  // such as " V..... = Video" drop out, as "=" is no word character.
  return new Set([...run.stdout.matchAll(/^\s*[A-Za-z.]{6}\s+(\w+)/gm)].map(([, name]) => name))
}

let lastSelection: { ffmpegPath: string; encodingMode?: string; encoderName: string } | null = null

export async function selectNativeEncoder(ffmpegPath: string, encodingMode?: string): Promise<string> {
  // The mode must match too, since the probe ran with that mode's preset.
  if (lastSelection?.ffmpegPath === ffmpegPath && lastSelection.encodingMode === encodingMode) return lastSelection.encoderName
  const listed = await listEncoders(ffmpegPath)
  for (const encoderName of [...(encodersByPlatform[process.platform] ?? []), 'libx264']) {
    // The list is asked first, so no process is started for an encoder that this FFmpeg doesn't
    // have.
    if (!listed.has(encoderName) || !(await probeEncoder(ffmpegPath, encoderName, encodingMode))) continue
    lastSelection = { ffmpegPath, encodingMode, encoderName }
    return encoderName
  }
  throw new Error('No usable FFmpeg encoder was available for native export')
}
