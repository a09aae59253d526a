// Each file of a take follows one rule: readable after every write, mended at the next start. A new kind of file is a row.

import { userDataDir } from '../../testing/own-user-data'
import { execFile, execFileSync } from 'node:child_process'
import { copyFile, mkdir, open, readFile, rm, stat, truncate, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { EncodedStream, ENCODED_STREAM_OUTPUT } from '../../native/x11-capture/encoded-stream'
import { SoundFile } from '../../native/x11-capture/sound-file'
import { TakeFile } from '../../native/x11-capture/take-file'
import type { DesktopWindow } from '../../desktop/desktop'
import { sourceMs } from '../../pages/model/time'
import { eventually } from '../../testing/eventually'
import { mountSmallDisk } from '../../testing/small-disk'
import { unfinishedMarkPath } from '../media/recording-files'
import { CursorJournal } from './cursor-journal'
import { getCursorTelemetry } from './cursor-telemetry'
import { rescueNarrations } from './microphone-side-track'
import { appendPageRecording, endPieces, receivePieces, repairUnfinishedRecordings } from './page-recordings'
import { WebmRecording } from './webm-recording'
import { completeBrokenOffTakes } from './x11-capture'

/**
 * Runs the same two trials on each kind of file that a take leaves behind. A row of the table
 * knows how to write its file up to the end, how to mend it and how to measure the seconds that
 * can be read. One test cuts a copy at several lengths, mends it and mends it again; the other
 * copies what was written to a disk that is too small. Copies are taken before the recorder may
 * finish, so they lack whatever finishing adds.
 */
const folder = join(userDataDir, 'recordings')

const SECONDS = 8

/**
 * The tests choose the path for write, and later copy the file to where mend is to find it, so a
 * row must not assume that both are the same place.
 */
interface KindOfFile {
  name: string
  /** Begins the file, as its recorder does, and writes all of it but the end, for which it hands back the way. */
  write(path: string): Promise<() => Promise<unknown>>
  /** What a recorder that broke off leaves beside it. */
  mark?(path: string): Promise<void>
  /** What the next start does for it. */
  mend(): Promise<void>
  /** The name that it gets then. */
  mendedName?: string
  /** How much of it can be read; fails when a reader complains. */
  secondsIn(path: string): number | Promise<number>
}

/**
 * A window that is never gone and never calls its listeners, so the pieces end only through
 * endPieces.
 */
const page = { isGone: () => false, on: () => () => {} } as unknown as DesktopWindow
const PIECE_SIZE = 8000

/** As a page hands over what its recorder gives; later pieces find no room where an earlier one did not. */
async function receive(path: string, bytes: Buffer, isWebm = false): Promise<() => Promise<unknown>> {
  const file = await open(path, 'w+')
  const id = receivePieces(page, { path, file, webm: isWebm ? new WebmRecording(file) : null, remove: async () => {} }, async () => {})
  // Each piece is awaited before the next is sent, which keeps them in order; 20000 bytes go as
  // 8000, 8000 and 4000.
  for (let at = 0; at < bytes.length; at += PIECE_SIZE) await appendPageRecording(id, bytes.subarray(at, at + PIECE_SIZE))
  return async () => {
    await endPieces(id)
    await file.close()
  }
}

/**
 * Node stops a child whose output exceeds 1 MiB by default; this allows 256 MiB.
 */
const streamed = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', ...args, '-'], { maxBuffer: 1 << 28 })
const picture = `testsrc2=size=160x120:rate=30:duration=${SECONDS}`
const markUnfinished = (path: string) => writeFile(unfinishedMarkPath(path), '')

/** Without holding up the writers of the files, which live in this process. */
const media = async (path: string) => {
  const { stderr } = await promisify(execFile)('ffmpeg', ['-hide_banner', '-nostats', '-xerror', '-i', path, '-f', 'null', '-'])
  // Some damage is only logged while ffmpeg still exits with 0, so its messages are searched as
  // well.
  expect(stderr).not.toMatch(/error|invalid|corrupt|partial/i)
  // The greedy start makes this match the last time that ffmpeg reports: 00:00:07.96 becomes 7.96.
  const [hours, minutes, seconds] = /.*time=(\d+):(\d+):([\d.]+)/s.exec(stderr)!.slice(1).map(Number)
  return hours * 3600 + minutes * 60 + seconds
}

const kinds: KindOfFile[] = [
  {
    name: 'recording-1000000000001.mp4',
    async write(path) {
      const film = execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `testsrc2=size=320x240:rate=30:duration=${SECONDS}`,
        '-c:v', 'libx264', '-preset', 'ultrafast', '-g', '30', '-bf', '0', '-pix_fmt', 'yuv420p', ...ENCODED_STREAM_OUTPUT], { maxBuffer: 1 << 28 })
      let file: Promise<TakeFile> | undefined
      let frame = 0
      new EncodedStream({
        onDescription(description) {
          // 30000 ticks a second at 1000 a frame are the 30 frames a second of the film made
          // above.
          file = TakeFile.create(path, { size: { width: 320, height: 240 }, ticksPerSecond: 30_000, ticksPerFrame: 1000, description }, () => {})
        },
        onSample(_timeMs, data) {
          // The number is read before it is raised, so frames 0, 30, 60 and so on are the key
          // frames, in step with the "-g 30" of the encoder.
          const next = { frame, isKey: frame++ % 30 === 0, data }
          // Callbacks on one promise run in the order they were attached, so samples that arrive
          // while the file is still being created are added in sequence.
          void file!.then((opened) => opened.add(next))
        },
      }).add(film)
      const opened = await file!
      return () => opened.finish()
    },
    mend: completeBrokenOffTakes,
    secondsIn: media,
  },
  {
    name: 'recording-1000000000001.system.m4a',
    async write(path) {
      const file = new SoundFile('ffmpeg', path, () => {})
      // Eight seconds of 16 bit stereo at 48000 Hz are 1536000 bytes, again above the default
      // output limit.
      file.write(execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `anoisesrc=duration=${SECONDS}:sample_rate=48000`, '-ac', '2', '-f', 's16le', '-'],
        { maxBuffer: 1 << 28 }))
      return () => file.finish()
    },
    mend: completeBrokenOffTakes,
    secondsIn: media,
  },
  {
    name: 'recording-1000000000001-webcam.mp4',
    // The header comes first and fragments of a quarter second follow, so a cut costs the fragment
    // it hits and those after it, not the whole film.
    write: (path) => receive(path, streamed(picture, '-c:v', 'libx264', '-preset', 'ultrafast', '-g', '30', '-bf', '0', '-pix_fmt', 'yuv420p',
      '-f', 'mp4', '-movflags', 'empty_moov+default_base_moof', '-frag_duration', '250000')),
    mark: markUnfinished,
    mend: repairUnfinishedRecordings,
    secondsIn: media,
  },
  {
    name: 'recording-1000000000001.webm',
    write: (path) => receive(path, streamed(picture, '-c:v', 'libvpx', '-deadline', 'realtime', '-b:v', '1M', '-g', '30', '-f', 'webm', '-live', '1'), true),
    mark: markUnfinished,
    mend: repairUnfinishedRecordings,
    secondsIn: media,
  },
  {
    name: 'recording-1000000000001.mic.source.webm.tmp',
    // A constant bit rate makes bytes stand for time: a cut at 0.3 of the file leaves about 0.3 of
    // the sound.
    write: (path) => receive(path, streamed(`anoisesrc=duration=${SECONDS}:sample_rate=48000`, '-c:a', 'libopus', '-b:a', '256k', '-vbr', 'off', '-f', 'webm', '-live', '1')),
    mend: rescueNarrations,
    mendedName: 'recording-1000000000001.mic.webm',
    secondsIn: media,
  },
  {
    name: 'recording-1000000000001.mp4.cursor.json',
    async write(path) {
      const journal = new CursorJournal(path)
      for (let timeMs = 0; timeMs <= SECONDS * 1000; timeMs += 5) {
        journal.add([{ timeMs: sourceMs(timeMs), cx: 0.25, cy: 0.75, interactionType: 'move' }])
        // Every 50 samples the loop yields, so that pending timers and writes get their turn while
        // samples are still coming.
        if (timeMs % 250 === 0) await pause(10)
      }
      return () => journal.close()
    },
    // Its reader takes the whole samples of a list that broke off.
    mend: async () => {},
    async secondsIn(path) {
      const { samples = [] } = await getCursorTelemetry(path.replace('.cursor.json', ''))
      // A list without samples counts as 0 seconds, which fails the comparisons in the tests.
      return (samples.at(-1)?.timeMs ?? 0) / 1000
    },
  },
]

/** Until so much can be read, as it can before the end, and nothing more is written. */
async function whenWritten({ secondsIn }: KindOfFile, path: string, seconds: number): Promise<void> {
  await eventually(async () => expect(await secondsIn(path)).toBeGreaterThan(seconds))
  // No file has this size, so the first look always fails and it takes two equal sizes in a row to
  // pass.
  let size = -1
  await vi.waitFor(async () => {
    const before = size
    size = (await stat(path)).size
    expect(size).toBe(before)
  }, { timeout: 40_000, interval: 200 })
}

beforeAll(() => mkdir(folder, { recursive: true }))
afterAll(() => rm(folder, { recursive: true, force: true }))

async function startAgain({ mend, mendedName }: KindOfFile, path: string): Promise<string> {
  // Long after the end of whoever wrote it.
  await utimes(path, 0, 0).catch(() => {})
  await mend()
  return mendedName ? join(folder, mendedName) : path
}

describe.each(kinds)('$name', (kind) => {
  const path = join(folder, kind.name)

  test('holds what was written until everything was killed at once', async () => {
    const whole = join(userDataDir, kind.name)
    const end = await kind.write(whole)
    await whenWritten(kind, whole, SECONDS - 1.5)
    const brokenOff = join(userDataDir, 'broken off')
    // The copy must be made before end is called, or it would be a finished file and not a broken
    // one.
    await copyFile(whole, brokenOff)
    const { size } = await stat(brokenOff)
    await end()
    // The least that must be readable is 0.9, 3.7 and 6.5 seconds; the 1.5 allowed for loss still
    // leaves something to prove at the shortest cut.
    for (const share of [0.3, 0.65, 1]) {
      // Mending changes or renames the file, so each round begins with a fresh copy.
      await copyFile(brokenOff, path)
      await truncate(path, Math.floor(size * share))
      await kind.mark?.(path)
      const mendedPath = await startAgain(kind, path)
      expect(await kind.secondsIn(mendedPath)).toBeGreaterThan(SECONDS * share - 1.5)
      const mended = await readFile(mendedPath)
      // A second start must leave the mended file as it is, byte for byte. Where mending gave it a
      // new name, the old path may be gone by now.
      await startAgain(kind, path)
      expect(mended.equals(await readFile(mendedPath))).toBe(true)
    }
  })

  test('holds what a disk could take that then was full', async ({ skip }) => {
    const smallDisk = join(folder, 'small disk')
    if (!mountSmallDisk(smallDisk, '100k')) return skip()
    // The recorders say so of every batch that the disk does not take.
    const said = [vi.spyOn(console, 'warn'), vi.spyOn(console, 'error')].map((spy) => spy.mockImplementation(() => {}))
    // Runs after a failure too; otherwise the console would stay silent for the tests that follow.
    onTestFinished(() => said.forEach((spy) => spy.mockRestore()))
    const small = join(smallDisk, kind.name)
    const end = await kind.write(small)
    await whenWritten(kind, small, 0.2)
    await copyFile(small, path)
    await kind.mark?.(path)
    // Finishing may fail on a full disk, and that is no failure of the test: the copy to be mended
    // was taken before.
    await end().catch(() => {})
    expect(await kind.secondsIn(await startAgain(kind, path))).toBeGreaterThan(0.2)
  })
})
