// Where FFmpeg and FFprobe are. Asked anew before each run: the user may install them while the application runs.

import { spawnSync } from 'node:child_process'
import { existsSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { runProgram, type ProgramResult } from '../../desktop/run-program'
import { saysDiskFull } from '../storage/plain-failure'
import { getBundledBinPath } from './native-programs'

/** By path, for those among which there is a choice. */
const films = new Map<string, boolean>()

/** What others bring along, as Python's environments do, may stand first on the path, and have been built without the screen. */
function canFilm(path: string): boolean {
  const known = films.get(path)
  if (known !== undefined) return known
  const { stdout, stderr } = spawnSync(path, ['-hide_banner', '-h', 'demuxer=x11grab'], { encoding: 'utf8', timeout: 5000 })
  const can = !`${stdout}${stderr}`.includes('Unknown format')
  films.set(path, can)
  return can
}

function findOnSystem(program: string): string | null {
  const isLinux = process.platform === 'linux'
  const lookup = spawnSync(process.platform === 'win32' ? 'where' : 'which', [...(isLinux ? ['-a'] : []), program], { encoding: 'utf8', windowsHide: true })
  const found = lookup.status === 0 ? lookup.stdout.split(/\r?\n/).map((line) => line.trim()).filter(Boolean) : []
  // An application started from the desktop may lack the folders that a shell has on its path.
  if (process.platform !== 'win32') found.push(...['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin'].map((folder) => join(folder, program)).filter(existsSync))
  const hasChoice = isLinux && program === 'ffmpeg' && new Set(found.map((path) => realpathSync(path))).size > 1
  return (hasChoice && found.find(canFilm)) || (found[0] ?? null)
}

function locate(program: 'ffmpeg' | 'ffprobe', name: string): string {
  const packaged = getBundledBinPath(process.platform === 'win32' ? `${program}.exe` : program)
  const path = existsSync(packaged) ? packaged : findOnSystem(program)
  if (path) return path
  throw new Error(
    `${name} binary is unavailable. Install the packaged static ${name} for this platform, or make ${program} available on the PATH.`,
  )
}

export const getFfmpegPath = () => locate('ffmpeg', 'FFmpeg')
export const getFfprobePath = () => locate('ffprobe', 'FFprobe')

/**
 * What FFmpeg may take a file for: films, sounds and pictures. Many files come from strangers, and a playlist, whatever it is
 * called, would have it read further files of the user.
 */
const readableFormats = [
  'mov', 'matroska', 'avi', 'asf', 'flv', 'mpeg', 'mpegts', 'dv', 'wav', 'w64', 'aiff', 'mp3', 'ogg', 'flac', 'aac', 'ac3', 'eac3', 'caf', 'amr',
  'gif', 'image2', 'png_pipe', 'jpeg_pipe', 'webp_pipe', 'bmp_pipe', 'tiff_pipe',
].join()

/** The arguments that have FFmpeg read a file. Options for the reading stand before them. */
export const inputOf = (path: string) => ['-format_whitelist', readableFormats, '-i', path]

/** Runs FFmpeg to its end. A failed run is told by its exit code, one that passed the limit by null. */
export async function runFfmpeg(args: string[], timeLimitMs: number): Promise<ProgramResult> {
  const run = await runProgram(getFfmpegPath(), args, { timeLimitMs })
  // It reports success also when the disk has no room for the end of the file, where a film has its index.
  return run.code === 0 && saysDiskFull(run.stderr) ? { ...run, code: 1 } : run
}

/** The seconds of a time such as "01:02:03.45", as FFmpeg writes them; NaN for any other text. */
export function readTime(text: string): number {
  const time = /^(\d+):(\d+):(\d+(?:\.\d+)?)$/.exec(text)
  return time ? Number(time[1]) * 3600 + Number(time[2]) * 60 + Number(time[3]) : NaN
}

/** The container's duration in seconds as FFmpeg prints it; 0 when it states none. */
export function printedDuration(ffmpegOutput: string): number {
  return readTime(/Duration:\s*([\d:.]+)/.exec(ffmpegOutput)?.[1] ?? '') || 0
}

const MEASURE_LIMIT_MS = 60_000

/** How long a file plays that states no length, as browsers and pipes leave them: its packets have to be counted. */
export async function measureLengthSec(path: string): Promise<number> {
  const { stderr } = await runFfmpeg(['-hide_banner', '-nostdin', ...inputOf(path), '-c', 'copy', '-f', 'null', '-'], MEASURE_LIMIT_MS)
  const reached = [...stderr.matchAll(/time=([\d:.]+)/g)].at(-1)?.[1]
  return reached ? readTime(reached) : printedDuration(stderr)
}
