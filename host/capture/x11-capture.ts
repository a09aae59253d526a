// Recording on Linux through our own program for X11. It leaves the pointer out, so that the editor can draw its own.

import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { completeTake } from '../../native/x11-capture/take-file'
import { DEV_SERVER_MODE, MAIN_DIST } from '../folders'
import { getDesktop } from '../running-desktop'
import { getHudWindow } from '../window-registry'
import { isWaylandSession } from './capture-sources'
import { captureTarget, displayOfSource, physicalBounds } from './captured-source'
import type { DirectSystem } from './direct-capture'
import { explainFailure } from './recording-interruption'
import { getFfmpegPath } from '../media/ffmpeg'
import { allRecordingsDirs, getRecordingsDirWithSpace } from '../library/recordings-folder'
import { nameTake } from './take-name'

const programPath = () => join(MAIN_DIST, 'x11-capture.js')

/** Under Wayland an X display shows only some of the windows; the page then records through the system's portal. */
export const canCaptureX11 = () =>
  process.platform === 'linux' && Boolean(process.env.DISPLAY) && !isWaylandSession() && existsSync(programPath())

export const x11Capture: DirectSystem = {
  backend: 'linux-x11',
  names: { recorder: 'the screen recorder', program: 'The screen recorder' },
  failedStart: 'Failed to start the screen recording',
  failedStop: 'Failed to stop the screen recording',

  async prepare(source, options) {
    const target = captureTarget(source)
    if (target.kind === 'invalid-window') {
      return { success: false, message: 'Selected window is no longer available. Please choose the window again.' }
    }
    const windowId = target.kind === 'window' ? target.windowHandle : null
    if (!DEV_SERVER_MODE && windowId !== null && getDesktop().windows().some(({ systemId }) => systemId === windowId)) {
      return { success: false, message: 'Cannot record Tavrix windows. Please select another app window.' }
    }
    const folder = await getRecordingsDirWithSpace()
    const base = join(folder, options.takeName ?? nameTake())
    const outputPath = `${base}.mp4`
    const systemAudioPath = options.capturesSystemAudio ? `${base}.system.m4a` : null
    const order = {
      fps: 60,
      outputPath,
      ffmpegPath: getFfmpegPath(),
      startsWhenTold: true,
      ...(systemAudioPath && { systemAudioOutputPath: systemAudioPath }),
      ...(windowId ? { windowId } : { area: physicalBounds(displayOfSource(source)), hiddenWindow: getHudWindow()?.systemId ?? undefined }),
    }
    return {
      command: { program: process.execPath, args: [programPath(), JSON.stringify(order)], folder },
      outputPath,
      systemAudioPath,
      microphonePath: null,
      displayId: target.kind === 'display' ? target.displayId : null,
      windowHandle: windowId,
    }
  },

  readStart(program, { outputPath, windowHandle }) {
    const startedAtMs = Number(/First picture at: ([\d.]+)/.exec(program.output)?.[1] ?? Date.now())
    const size = /Picture size: (\d+)x(\d+)/.exec(program.output)
    return {
      videoPath: outputPath,
      startedAtMs,
      windowPicture: windowHandle && size ? { width: Number(size[1]), height: Number(size[2]) } : null,
    }
  },

  /** The program never records it. */
  needsPageMicrophone: (_program, options) => Boolean(options.capturesMicrophone),

  async answerFailure(error) {
    const { reason, message } = explainFailure(error)
    if (reason === 'capture-stopped') return { success: false, message: 'The screen recorder did not start. Please try again.' }
    // The page's own recorder would fail over the same.
    return { success: false, message, isFinal: true }
  },

  tellsMoments: true,
  startsWhenTold: true,
  mend: completeTake,
}

/** A program writes several times a second; one whose host was killed has ended long before. */
const QUIET_AFTER_MS = 5000

/** Waits until nobody writes the file any more. */
async function whenQuiet(path: string): Promise<void> {
  for (;;) {
    const quietMs = Date.now() - (await stat(path)).mtimeMs
    if (quietMs < 0 || quietMs >= QUIET_AFTER_MS) return
    await pause(QUIET_AFTER_MS - quietMs)
  }
}

/** Takes that a crash cut off play already; this makes them as quick to seek in as any other. */
export async function completeBrokenOffTakes(): Promise<void> {
  // None that this host records: the names are read before it can.
  const folders = await Promise.all((await allRecordingsDirs()).map(async (folder) =>
    (await readdir(folder).catch(() => [])).map((name) => join(folder, name))))
  for (const path of folders.flat()) {
    if (!/^recording-\d+(\.mp4|\.system\.m4a)$/.test(basename(path))) continue
    // The capture program of a host that was killed a moment ago may still be writing the end itself.
    await whenQuiet(path).then(() => completeTake(path)).catch((error) => console.warn('A recording could not be mended:', path, error))
  }
}
