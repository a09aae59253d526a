/*
 * Writes takes through TakeFile and lets ffprobe and ffmpeg judge the files. Before the tests run,
 * one film is encoded, written whole, and copied just before its end as the broken-off take. The
 * tests share these, so they must leave both files as they are: they cut copies, or write the same
 * pictures to a disk of their own.
 */
import { execFile, execFileSync, spawnSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { eventually } from '../../testing/eventually'
import { mountDiskToPullOut, mountSmallDisk } from '../../testing/small-disk'
import { findBox, readBoxHeader } from './mp4-box'
import { completeTake, TakeFile } from './take-file'

const folder = mkdtempSync(join(tmpdir(), 'tavrix-take-'))
const whole = join(folder, 'whole.mp4')
let brokenOff: string
let film: ReturnType<typeof encode>

/** Ten seconds of real pictures, one a fragment. */
function encode(): { description: Buffer; pictures: Buffer[] } {
  // TakeFile stores no separate showing time, so pictures must come in the order they are shown:
  // `-bf 0` sees to that. `frag_every_frame` puts each picture into a media box of its own. The
  // output would exceed Node's default `maxBuffer` of 1 MiB if the film grew.
  const stream = execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=size=160x120:rate=30:duration=10', '-c:v', 'libx264',
    '-preset', 'ultrafast', '-g', '30', '-bf', '0', '-pix_fmt', 'yuv420p', '-f', 'mp4', '-movflags', 'frag_every_frame+empty_moov+default_base_moof', '-'],
  { maxBuffer: 1 << 28 })
  const pictures: Buffer[] = []
  for (let offset = 0; offset < stream.length;) {
    const header = readBoxHeader(stream, offset)!
    if (header.type === 'mdat') pictures.push(stream.subarray(offset + 8, offset + header.size))
    offset += header.size
  }
  return { description: findBox(stream, 'moov', 'trak', 'mdia', 'minf', 'stbl', 'stsd')!, pictures }
}

beforeAll(async () => {
  film = encode()
  const { description, pictures } = film
  // The grid has 60,000 / 1000 = 60 frames a second. The failure callback throws, which rejects
  // the chain of writes, so `finish` fails as well.
  const file = await TakeFile.create(whole, { size: { width: 160, height: 120 }, ticksPerSecond: 60_000, ticksPerFrame: 1000, description }, (error) => { throw error })
  // Every second frame of the grid, with a pause in which nothing came after the fifth second.
  pictures.forEach((data, index) => file.add({ frame: index * 2 + (index >= 150 ? 60 : 0), isKey: index % 30 === 0, data }))
  brokenOff = join(folder, 'broken-off.mp4')
  // All but the fragment that is not full yet.
  await eventually(async () => expect(Number((await probe(whole)).streams[0].nb_read_packets)).toBeGreaterThan(290))
  // Must come before `finish`: the copy still has the placeholder in front and no index. Fragments
  // hold 8 pictures, 6 before the pause, so 294 of 300 are written and 6 wait in memory.
  copyFileSync(whole, brokenOff)
  // The last picture lies at 299 * 2 + 60 = 658 and stays for two frames. 660 / 60 gives the 11
  // seconds expected below.
  await file.finish(660)
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/** Without holding up the writer of the file, which lives in this process. */
const probe = async (path: string) => JSON.parse((await promisify(execFile)('ffprobe', ['-v', 'error', '-count_packets', '-show_entries',
  'stream=nb_frames,nb_read_packets:format=duration', '-of', 'json', path])).stdout)
/**
 * Blocks this process, so the file must not have writes outstanding here.
 */
const complaints = (path: string) => spawnSync('ffmpeg', ['-v', 'warning', '-xerror', '-i', path, '-f', 'null', '-'], { encoding: 'utf8' }).stderr

test('a finished take has one index over all its pictures, and its length', async () => {
  expect(await probe(whole)).toMatchObject({ streams: [{ nb_frames: '300', nb_read_packets: '300' }], format: { duration: '11.000000' } })
  expect(complaints(whole)).toBe('')
  expect((await probe(brokenOff)).streams[0].nb_frames).toBeUndefined()
  // The fragments stay where they were, now inside one large media box.
  expect(readFileSync(whole).indexOf('moof')).toBeGreaterThan(0)
})

test('a full disk leaves the take as it was, and its index comes when there is space', async ({ skip }) => {
  const smallDisk = join(folder, 'small disk')
  if (!mountSmallDisk(smallDisk, '20m')) return skip()
  const path = join(smallDisk, 'take.mp4')
  const rubbish = join(smallDisk, 'rubbish')
  const { description, pictures } = film
  const file = await TakeFile.create(path, { size: { width: 160, height: 120 }, ticksPerSecond: 60_000, ticksPerFrame: 1000, description }, () => {})
  // Long enough for an index that does not fit into the last block.
  for (let frame = 0; frame < 6000; frame++) file.add({ frame, isKey: frame % 30 === 0, data: pictures[frame % 300] })
  // 6000 pictures are 20 rounds of the film. The last 15 wait for `finish`, so 19.95 rounds is the
  // most that can arrive.
  await eventually(() => expect(statSync(path).size).toBeGreaterThan(pictures.reduce((sum, { length }) => sum + length, 0) * 19.8))
  // Without a count, dd stops only when the disk is full.
  spawnSync('dd', ['if=/dev/zero', `of=${rubbish}`, 'bs=1k'])
  // A fragment that fails goes to the callback, ignored here; this rejection comes from adding the
  // index, which cuts its own part off again.
  await expect(file.finish(6000)).rejects.toThrow('ENOSPC')
  expect(complaints(path)).toBe('')
  rmSync(rubbish)
  expect(await completeTake(path)).toBe(true)
  expect(complaints(path)).toBe('')
})

test('a disk that is pulled out in the middle of a take holds it up to its last seconds', async ({ skip }) => {
  const disk = join(folder, 'disk')
  const pullOut = mountDiskToPullOut(disk)
  if (!pullOut) return skip()
  const { description, pictures } = film
  const file = await TakeFile.create(join(disk, 'take.mp4'), { size: { width: 160, height: 120 }, ticksPerSecond: 60_000, ticksPerFrame: 1000, description }, () => {})
  const add = (from: number, to: number) => {
    for (let frame = from; frame < to; frame++) file.add({ frame, isKey: frame % 30 === 0, data: pictures[frame] })
  }
  add(0, 270)
  await eventually(async () => expect(Number((await probe(join(disk, 'take.mp4'))).streams[0].nb_read_packets)).toBeGreaterThan(250))
  const now = performance.now()
  vi.spyOn(performance, 'now').mockReturnValue(now + 5000)
  // Frames 270 and 285 each push out a fragment, so writes happen after the clock has jumped.
  add(270, 300)
  let tries = 0
  // The system by itself would take half a minute.
  await vi.waitFor(async () => {
    const left = join(folder, `left-${tries++}`)
    pullOut(left)
    expect(Number((await probe(join(left, 'take.mp4'))).streams[0].nb_read_packets)).toBeGreaterThan(250)
  }, { timeout: 20_000, interval: 500 })
  vi.restoreAllMocks()
  await file.finish()
})

test('one that was cut off at any place plays as it is, and can be made whole', async () => {
  const size = statSync(brokenOff).size
  for (const share of [0.31, 0.5, 0.77, 0.999, 1]) {
    const path = join(folder, `cut-${share}.mp4`)
    copyFileSync(brokenOff, path)
    truncateSync(path, Math.floor(size * share))
    const playable = Number((await probe(path)).streams[0].nb_read_packets)
    expect(playable).toBeGreaterThan(300 * share - 45)

    expect(await completeTake(path)).toBe(true)
    const { streams: [{ nb_frames: pictures, nb_read_packets: read }] } = await probe(path)
    expect(read).toBe(pictures)
    // Completing drops a half-written fragment, of which ffprobe may still have read some
    // pictures.
    expect(playable - Number(pictures)).toBeLessThan(16)
    expect(complaints(path)).toBe('')
    const completed = readFileSync(path)
    // A media box now follows the file type, so the second call returns before writing anything.
    expect(await completeTake(path)).toBe(false)
    expect(readFileSync(path).equals(completed)).toBe(true)
  }
})
