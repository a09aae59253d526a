// Recording on Linux through our own program for X11. It leaves the pointer out, so that the editor can draw its own.

import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { NativeRecordingOptions } from '../../bridge/records'
import type { PictureSize } from '../../native/x11-capture/window-fit'
import { completeTake, takeState } from '../../native/x11-capture/take-file'
import { readdir, rm, stat } from '../storage/answering-files'
import { DEV_SERVER_MODE, MAIN_DIST } from '../storage/folders'
import { timeIn } from '../storage/process-mark'
import { isRegularFile } from '../storage/regular-file'
import { getDesktop } from '../running-desktop'
import { getHudWindow } from '../windows/window-registry'
import type { CaptureProgram } from './capture-program'
import { captureTarget, refuseMissing } from './captured-source'
import type { DirectOrder, DirectSystem } from './direct-capture'
import { explainFailure } from './recording-interruption'
import { getFfmpegPath } from '../media/ffmpeg'
import { takeOf, unfinishedMarkPath } from '../media/recording-files'
import { isGivenUp, isInWork, whenQuiet } from '../library/files-in-work'
import { allRecordingsDirs, getRecordingsDirWithSpace } from '../library/recordings-folder'
import { nameTake } from './take-name'

const programPath = () => join(MAIN_DIST, 'x11-capture.js')

/** Under Wayland an X display shows only some of the windows: there the desktop hands over what is shared. */
export const canCaptureX11 = () =>
  process.platform === 'linux' && Boolean(process.env.DISPLAY) && !getDesktop().abilities.asksWhatToRecord && existsSync(programPath())

/** What the program is told, whatever it is to film. */
export async function orderFilm(options: NativeRecordingOptions, film: object): Promise<DirectOrder> {
  const folder = await getRecordingsDirWithSpace()
  const base = join(folder, options.takeName ?? nameTake())
  const outputPath = `${base}.mp4`
  const systemAudioPath = options.capturesSystemAudio ? `${base}.system.m4a` : null
  const order = {
    fps: 60, outputPath, ffmpegPath: getFfmpegPath(), startsWhenTold: true,
    ...(systemAudioPath && { systemAudioOutputPath: systemAudioPath }),
    ...film,
  }
  return {
    command: { program: process.execPath, args: [programPath(), JSON.stringify(order)], folder },
    outputPath, systemAudioPath, microphonePath: null, displayId: null, windowHandle: null,
  }
}

export function pictureSize({ output }: CaptureProgram): PictureSize | null {
  const [, width, height] = /Picture size: (\d+)x(\d+)/.exec(output) ?? []
  return height ? { width: Number(width), height: Number(height) } : null
}

export const x11Capture: DirectSystem = {
  backend: 'linux-x11',
  names: { recorder: 'the screen recorder', program: 'The screen recorder' },
  failedStart: 'Failed to start the screen recording',
  failedStop: 'Failed to stop the screen recording',

  async prepare(source, options) {
    const target = captureTarget(source)
    if (target.kind === 'missing') return refuseMissing(target.what)
    const windowId = target.kind === 'window' ? target.windowHandle : null
    if (!DEV_SERVER_MODE && windowId !== null && getDesktop().windows().some(({ systemId }) => systemId === windowId)) {
      return { success: false, message: 'Cannot record Tavrix windows. Please select another app window.' }
    }
    const hiddenWindow = getHudWindow()?.systemId ?? undefined
    const film = target.kind === 'window' ? { windowId } : { area: target.physicalBounds, hiddenWindow }
    return {
      ...await orderFilm(options, film),
      displayId: target.kind === 'display' ? target.displayId : null,
      windowHandle: windowId,
    }
  },

  readStart(program, { outputPath, windowHandle }) {
    const startedAtMs = Number(/First picture at: ([\d.]+)/.exec(program.output)?.[1] ?? Date.now())
    return {
      videoPath: outputPath,
      startedAtMs,
      windowPicture: windowHandle ? pictureSize(program) : null,
    }
  },

  /** The program never records it. */
  needsPageMicrophone: (_program, options) => Boolean(options.capturesMicrophone),

  async answerFailure(error) {
    const { reason, message } = explainFailure(error)
    if (reason === 'capture-stopped') return { success: false, message: 'The screen recorder did not start. Please try again.' }
    // The page's own recorder would fail over the same.
    return { success: false, message, isFinal: true, chooseAgain: reason === 'window-unavailable' }
  },

  tellsMoments: true,
  startsWhenTold: true,
  mend: completeTake,
}

/** A capture program whose host was killed has ended long before. */
const LONG_AGO_MS = 60_000

async function completeBrokenOff(path: string): Promise<void> {
  if (!(await isRegularFile(path))) return
  const videoPath = path.replace('.system.m4a', '.mp4')
  const state = await takeState(path)
  if (state === 'other' || (await isInWork(videoPath))) return
  if (state === 'cut off') {
    // The capture program of a host that was killed a moment ago may still be writing the end itself.
    if (Math.abs((await timeIn(dirname(path))) - (await stat(path)).mtimeMs) < LONG_AGO_MS) await whenQuiet(path)
    if (!(await isGivenUp(videoPath))) return
    await completeTake(path)
  }
  await rm(unfinishedMarkPath(path), { force: true })
}

/** Takes that a crash cut off play already; this makes them as quick to seek in as any other. */
export async function completeBrokenOffTakes(): Promise<void> {
  for (const folder of await allRecordingsDirs()) {
    for (const name of await readdir(folder).catch(() => [])) {
      if (!takeOf(name) || !/^[^.]+(\.mp4|\.system\.m4a)$/.test(name)) continue
      const path = join(folder, name)
      await completeBrokenOff(path).catch((error) => console.warn('A recording could not be mended:', path, error))
    }
  }
}
