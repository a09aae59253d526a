import { userDataDir } from '../../testing/own-user-data'
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { appApiOperations as operations } from '../../bridge/operations'
import type { Desktop, DesktopWindow, PageChannels } from '../../desktop/desktop'
import { useChannels } from '../bridge'
import { useDesktop } from '../running-desktop'
import { registerExportIpc } from './export-ipc'

// Many runs of FFmpeg, on a machine that may be busy.
vi.setConfig({ testTimeout: 60_000 })

const WIDTH = 96
const HEIGHT = 64
const FPS = 30
const temporary = join(userDataDir, 'tmp')
const handlers = new Map<string, (page: DesktopWindow, ...args: never[]) => unknown>()
let dialogAnswer: string | null = null

const page = { isGone: () => false, on: () => () => {}, send: () => {} } as unknown as DesktopWindow

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each operation answers something else
const ask = (operation: { channel: string }, ...args: unknown[]): Promise<any> => Promise.resolve(handlers.get(operation.channel)!(page, ...(args as never[])))
const temporaryFiles = () => readdirSync(temporary).filter((name) => name.startsWith('tavrix-'))
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-y', '-v', 'error', ...args], { maxBuffer: 2 ** 28 })

beforeAll(() => {
  mkdirSync(temporary)
  vi.stubEnv('TMPDIR', temporary)
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  useDesktop({ windows: () => [], dialogs: { save: async () => dialogAnswer } } as unknown as Desktop)
  const keep = (channel: string, handler: never) => (handlers.set(channel, handler), () => {})
  useChannels({ answer: keep, listen: keep, answerSync: keep } as unknown as PageChannels)
  registerExportIpc()
  ffmpeg('-f', 'lavfi', '-i', 'sine=f=600:d=5', '-af', 'volume=4', join(userDataDir, 'card.wav'))
})
afterAll(() => void vi.restoreAllMocks())

const card = (durationMs: number, sound: object = {}) => ({ enabled: true, durationMs, text: { brandName: 'Card' }, audio: { volume: 1, ...sound } })

async function stage(color: string, frames: number): Promise<string> {
  const picture = ffmpeg('-f', 'lavfi', '-i', `color=${color}:size=${WIDTH}x${HEIGHT},format=rgb24`, '-frames:v', '1', '-f', 'image2pipe', '-c:v', 'png', '-')
  const half = Math.floor(frames / 2)
  const { dir } = await ask(operations.stageIntroOutroFrames, Array.from({ length: half }, () => picture))
  const dataUrl = `data:image/png;base64,${picture.toString('base64')}`
  expect(await ask(operations.stageIntroOutroFrames, Array.from({ length: frames - half }, () => dataUrl), dir)).toEqual({ success: true, dir })
  return dir
}

async function exportTemp(film: string): Promise<string> {
  const { streamId, tempPath } = await ask(operations.openExportStream)
  await ask(operations.writeExportStreamChunk, streamId, 0, readFileSync(film))
  await ask(operations.closeExportStream, streamId)
  return tempPath
}

/** The colour in the middle of each frame, as players show it. */
function colorsOf(path: string): string[] {
  const picture = ffmpeg('-i', path, '-fps_mode', 'passthrough', '-vf', 'scale=1:1:flags=area,format=rgb24', '-f', 'rawvideo', '-')
  const nameOf = ([red, green, blue]: Uint8Array) => (red > 240 && green < 12 && blue < 12 ? 'red' : blue > 240 && green < 12 && red < 12 ? 'blue' : green > 240 && red < 12 && blue < 12 ? 'lime' : `${red},${green},${blue}`)
  return Array.from({ length: picture.length / 3 }, (_, frame) => nameOf(picture.subarray(frame * 3, frame * 3 + 3)))
}

/** Where there is something to hear, in seconds. */
function soundsIn(path: string): { fromSec: number; toSec: number; level: number }[] {
  const bytes = ffmpeg('-i', path, '-vn', '-af', 'aresample=async=1:first_pts=0,pan=mono|c0=c0', '-ar', '8000', '-f', 's16le', '-')
  const found: { fromSec: number; toSec: number; level: number }[] = []
  for (let index = 0; index < bytes.length / 2; index++) {
    const height = Math.abs(bytes.readInt16LE(index * 2)) / 32768
    if (height < 0.1) continue
    const atSec = index / 8000
    const last = found.at(-1)
    if (last && atSec - last.toSec < 0.02) Object.assign(last, { toSec: atSec, level: Math.max(last.level, height) })
    else found.push({ fromSec: atSec, toSec: atSec, level: height })
  }
  return found
}

const films = [
  { film: 'High with pictures out of order', video: ['-profile:v', 'high', '-bf', '2'], sound: ['-c:a', 'aac'] },
  { film: 'Main', video: ['-profile:v', 'main'], sound: ['-c:a', 'aac', '-ar', '44100', '-ac', '2'] },
  { film: 'Constrained Baseline with copied MP3', video: ['-profile:v', 'baseline'], sound: ['-c:a', 'libmp3lame', '-ar', '44100'] },
  { film: 'a silent film', video: ['-profile:v', 'high'], sound: ['-an'] },
]

test.each(films)('$film', async ({ video, sound }) => {
  const film = join(userDataDir, 'film.mp4')
  ffmpeg('-f', 'lavfi', '-i', `color=blue:size=${WIDTH}x${HEIGHT}:rate=${FPS}:duration=1.5`, '-f', 'lavfi', '-i', "aevalsrc='0.5*sin(1000*2*PI*t)*lt(mod(t+0.25,0.5),0.05)':d=1.5:s=48000",
    '-vf', 'scale=out_color_matrix=bt709:out_range=tv,format=yuv420p', '-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-color_range', 'tv',
    '-c:v', 'libx264', ...video, ...sound, film)
  dialogAnswer = join(userDataDir, 'saved.mp4')
  const wav = `data:audio/wav;base64,${readFileSync(join(userDataDir, 'card.wav')).toString('base64')}`
  const answer = await ask(operations.finalizeExportedVideo, {
    tempPath: await exportTemp(film), fileName: 'film.mp4',
    introOutro: { intro: card(1250, { mode: 'upload', dataUrl: wav }), outro: card(500, { mode: 'upload', dataUrl: wav }) },
    introOutroFrameDirs: { intro: await stage('red', 38), outro: await stage('lime', 15) },
  })
  expect(answer).toEqual({ success: true, path: dialogAnswer, canceled: false, message: 'Video exported successfully' })
  const colors = colorsOf(dialogAnswer)
  if (!sound.includes('-an')) console.info(JSON.stringify([soundsIn(film), soundsIn(dialogAnswer)]))
  expect(temporaryFiles()).toEqual([])
  const stripped = join(userDataDir, 'stripped.mp4')
  ffmpeg('-i', dialogAnswer, '-c', 'copy', '-bsf:v', 'filter_units=remove_types=7-8', stripped)
  for (const path of [dialogAnswer, stripped]) {
    const decoded = spawnSync('ffmpeg', ['-v', 'warning', '-i', path, '-f', 'null', '-'], { encoding: 'utf8' })
    expect(decoded.stderr).toBe('')
  }
  expect(colorsOf(stripped)).toEqual(colors)
  execFileSync('cp', [dialogAnswer, `/tmp/cj/joined-${video[1]}-${sound[1] ?? 'none'}.mp4`])
})
