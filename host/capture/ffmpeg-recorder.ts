// Recording by FFmpeg's own grabbers: another way beside the capture programs, which no page takes at present.

import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { join } from 'node:path'
import type { CaptureSource, StoredRecordingResult, SuccessResult } from '../../bridge/records'
import type { Rectangle } from '../../desktop/desktop'
import { evenSize } from '../../native/x11-capture/window-fit'
import { errorText } from '../../bridge/error-text'
import { displayOfSource, isWindowSource, windowNumber, windowTitle } from './captured-source'
import { getFfmpegPath } from '../media/ffmpeg'
import { finaliseRecording } from './finalise-recording'
import { isFile } from '../media/recording-files'
import { getRecordingsDir } from '../library/recordings-folder'
import { nameTake } from './take-name'
import { findWindowBounds } from './window-bounds'

/** An FFmpeg that lives this long has found its input. */
const START_MS = 900
/**
 * After "q" FFmpeg still has to encode what is waiting and rewrite the file for `+faststart`, so
 * the stop gets far longer than the start. Past this limit the process is killed.
 */
const STOP_LIMIT_MS = 45_000

/**
 * No sound is recorded. `yuv420p` is what common players can decode, and `+faststart` moves the
 * index to the front once the recording ends, so the file is complete only after FFmpeg has exited
 * by itself.
 */
const encoding = ['-an', '-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', '-movflags', '+faststart']

interface Recording {
  ffmpeg: ChildProcessWithoutNullStreams
  /**
   * Everything from stdout and stderr, for error messages and for recognising a normal end.
   */
  output: string
  path: string
  /**
   * Never rejects: a failed spawn arrives as `error` with a null code, so a start and a later stop
   * can both await it. A null code without `error` means that a signal ended the process.
   */
  closed: Promise<{ code: number | null; error?: Error }>
  /**
   * False until the start has been confirmed; a stop before that is refused.
   */
  isActive: boolean
}

let recording: Recording | null = null
let isStarting = false

function x11Area({ x, y, width, height }: Rectangle): string[] {
  // With `yuv420p`, libx264 refuses an odd width or height.
  const size = evenSize({ width, height })
  const display = process.env.DISPLAY || ':0.0'
  // The offset follows the display's name: x 1920 and y 0 on ":0.0" give ":0.0+1920,0".
  return ['-video_size', `${size.width}x${size.height}`, '-i', `${display}+${Math.round(x)},${Math.round(y)}`]
}

async function grabbingInput(source: CaptureSource): Promise<string[]> {
  const isWindow = isWindowSource(source)
  // These options must stand before `-i`, as FFmpeg applies them to the input that follows. The
  // pointer is left out of the picture.
  const grabber = (name: string) => ['-y', '-f', name, '-framerate', '60', '-draw_mouse', '0']
  switch (process.platform) {
    case 'win32': {
      if (!isWindow) return [...grabber('gdigrab'), '-i', 'desktop']
      const [number, title] = [windowNumber(source), windowTitle(source)]
      if (!number && !title) throw new Error('Missing window identifier for FFmpeg window capture')
      // The number wins over the title, which several windows may share: 4660 gives "hwnd=4660".
      return [...grabber('gdigrab'), '-i', number ? `hwnd=${number}` : `title=${title}`]
    }
    case 'linux': {
      // Looked up once, before FFmpeg starts: the grabbed area stays where it is even if the
      // window moves.
      const bounds = isWindow ? await findWindowBounds(source) : displayOfSource(source)?.physicalBounds
      if (!bounds) throw new Error(`Unable to resolve Linux ${isWindow ? 'window' : 'screen'} bounds for FFmpeg capture`)
      return [...grabber('x11grab'), ...x11Area(bounds)]
    }
    case 'darwin':
      return ['-y', '-f', 'avfoundation', '-capture_cursor', '0', '-framerate', '60', '-i', '1:none']
    default:
      throw new Error(`FFmpeg capture is not supported on ${process.platform}`)
  }
}

export const ffmpegRecorderArguments = async (source: CaptureSource, outputPath: string) =>
  [...await grabbingInput(source), ...encoding, outputPath]

export async function startFfmpegRecording(source: CaptureSource): Promise<SuccessResult> {
  // `recording` is set only after several awaits, so `isStarting` refuses a second call in the
  // meantime.
  if (recording || isStarting) return { success: false, message: 'An FFmpeg recording is already active.' }
  isStarting = true
  try {
    const folder = await getRecordingsDir()
    const path = join(folder, `${nameTake()}.mp4`)
    const ffmpeg = spawn(getFfmpegPath(), await ffmpegRecorderArguments(source, path), { cwd: folder, windowsHide: true })
    const started: Recording = {
      ffmpeg,
      output: '',
      path,
      closed: new Promise((resolve) => {
        ffmpeg.once('error', (error) => resolve({ code: null, error }))
        ffmpeg.once('close', (code) => resolve({ code }))
      }),
      isActive: false,
    }
    recording = started
    // Reading also keeps the pipes from filling up, which would bring FFmpeg to a halt.
    for (const stream of [ffmpeg.stdout, ffmpeg.stderr]) stream.on('data', (text: Buffer) => { started.output += text })
    // Writing to a process that has ended raises an error on this stream, and without a listener
    // that would end the host.
    ffmpeg.stdin.on('error', () => {})
    // An exit after 200 ms gives the result of `closed` and fails the start; a process still
    // running after 900 ms gives null and counts as started.
    const end = await Promise.race([started.closed, new Promise<null>((resolve) => setTimeout(() => resolve(null), START_MS))])
    if (end) throw end.error ?? new Error(started.output.trim() || `FFmpeg exited before recording started (code ${end.code ?? 'unknown'})`)
    started.isActive = true
    return { success: true }
  } catch (error) {
    console.error('Failed to start FFmpeg recording:', error)
    recording = null
    return { success: false, message: 'Failed to start FFmpeg recording', error: errorText(error) }
  } finally {
    isStarting = false
  }
}

export async function stopFfmpegRecording(): Promise<StoredRecordingResult> {
  const stopping = recording
  if (!stopping?.isActive) return { success: false, message: 'No FFmpeg recording is active.' }
  const limit = setTimeout(() => stopping.ffmpeg.kill('SIGKILL'), STOP_LIMIT_MS)
  try {
    stopping.ffmpeg.stdin.write('q\n')
    const { code, error } = await stopping.closed
    if (error) throw error
    // The exit code alone does not decide: FFmpeg's own closing words count as well.
    const endedWell = code === 0 || stopping.output.includes('Exiting normally')
    if (!endedWell || !await isFile(stopping.path)) throw new Error(stopping.output.trim() || `FFmpeg exited with code ${code}`)
    // Awaited here so that a failed validation reaches the catch below, and `recording` stays
    // taken until the file is finalised.
    return await finaliseRecording(stopping.path)
  } catch (error) {
    console.error('Failed to stop FFmpeg recording:', error)
    stopping.ffmpeg.kill('SIGKILL')
    return { success: false, message: 'Failed to stop FFmpeg recording', error: errorText(error) }
  } finally {
    clearTimeout(limit)
    recording = null
  }
}
