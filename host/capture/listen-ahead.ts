import { spawn } from 'node:child_process'
import { defaultMonitor } from '../../native/x11-capture/default-output'
import { getFfmpegPath } from '../media/ffmpeg'
import { recordingsSettings } from '../storage/settings-files'
import { canCaptureX11 } from './x11-capture'

/** For the countdown's window, and for the capture program to begin. */
const LONGER_SEC = 5

/**
 * An output may prepare seconds of sound at a time, and whoever begins to listen hears only what comes after them. While
 * somebody listens closely it prepares little, so that the capture program hears the system's sound at once.
 */
export async function listenAhead(seconds: number): Promise<void> {
  if (!canCaptureX11() || (await recordingsSettings.read()).systemAudioEnabled !== true) return
  const monitor = await defaultMonitor()
  if (!monitor) return
  const lengthSec = seconds + LONGER_SEC
  spawn(getFfmpegPath(), [
    '-nostdin', '-f', 'pulse', '-fragment_size', '4096', '-i', monitor, '-t', String(lengthSec), '-f', 'null', '-',
  ], { stdio: 'ignore', timeout: lengthSec * 1000 }).on('error', () => {})
}
