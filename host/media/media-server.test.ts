import { eventually } from '../../testing/eventually'
import { userDataDir } from '../../testing/own-user-data'
import { mkdir, open, readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { get, type OutgoingHttpHeaders } from 'node:http'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Desktop } from '../../desktop/desktop'
import { askAlone } from '../../testing/ask-alone'
import { useDesktop } from '../running-desktop'
import { approveMediaFile, approveMediaPath, approveMediaOfCurrentVideo, approveRecordingSession, approveVideoForEditor, keepMediaWhile } from './approved-media'
import { buildMediaServerUrl, getMediaServerUrl, startMediaServer, stopMediaServer } from './media-server'

const pageOrigin = 'http://127.0.0.1:4321'
const outside = `${userDataDir}-elsewhere`
const clip = join(userDataDir, 'recordings', 'clip.mp4')
let base: string

let isOwnUser = true

const ask = (url: string, headers: OutgoingHttpHeaders = {}, method = 'GET') => askAlone(url, { headers, method })

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await mkdir(join(userDataDir, 'recordings'), { recursive: true })
  await mkdir(join(userDataDir, 'narrations'), { recursive: true })
  await mkdir(outside, { recursive: true })
  await writeFile(clip, Buffer.from(Array.from({ length: 1000 }, (_, index) => index % 251)))
  useDesktop({ system: { isOwnConnection: async () => isOwnUser } } as unknown as Desktop)
  base = await startMediaServer(pageOrigin)
})

afterAll(async () => {
  stopMediaServer()
  await rm(outside, { recursive: true, force: true })
})

test('the sounds of a project leave each port room for another request: a browser opens six connections to one', async () => {
  approveMediaPath(clip)
  const doors = Array.from({ length: 12 }, (_, index) => getMediaServerUrl(`/home/me/sound-${index}.wav`)!)
  for (const door of new Set(doors)) {
    expect(doors.filter((other) => other === door).length).toBeLessThan(6)
    expect((await ask(buildMediaServerUrl(door, clip))).status).toBe(200)
  }
  expect(getMediaServerUrl(clip)).toBe(getMediaServerUrl(clip))
})

test('serves one byte range of an approved file, and names the size when it cannot', async () => {
  approveMediaPath(clip)
  const url = buildMediaServerUrl(base, clip)
  const whole = await ask(url)
  expect([whole.status, whole.body.length, whole.headers['content-type']]).toEqual([200, 1000, 'video/mp4'])
  for (const [range, from, to] of [
    ['bytes=0-', 0, 999], ['bytes=900-5000', 900, 999], ['bytes=-200', 800, 999], ['bytes=-2000', 0, 999], ['bytes=5-5', 5, 5],
  ] as const) {
    const part = await ask(url, { range })
    expect([range, part.status, part.headers['content-range']]).toEqual([range, 206, `bytes ${from}-${to}/1000`])
    expect(part.body.equals(whole.body.subarray(from, to + 1))).toBe(true)
  }
  for (const range of ['bytes=500-100', 'bytes=1000-', 'bytes=-0', 'bytes=a-b', 'bytes=0-1,5-6', 'items=0-1', 'bytes=-']) {
    const refused = await ask(url, { range })
    expect([range, refused.status, refused.headers['content-range']]).toEqual([range, 416, 'bytes */1000'])
  }
  const headOnly = await ask(url, {}, 'HEAD')
  expect([headOnly.headers['content-length'], headOnly.body.length]).toEqual(['1000', 0])

  const empty = join(userDataDir, 'narrations', 'empty.wav')
  await writeFile(empty, '')
  expect((await ask(buildMediaServerUrl(base, empty))).status).toBe(200)
  expect((await ask(buildMediaServerUrl(base, empty), { range: 'bytes=0-' })).headers['content-range']).toBe('bytes */0')
})

test('gives nothing to other web pages and nothing that was not approved', async () => {
  const secret = join(outside, 'secret.txt')
  const secretClip = join(outside, 'secret.mp4')
  const disguised = join(userDataDir, 'recordings', 'disguised.mp4')
  const linked = join(userDataDir, 'recordings', 'linked.mp4')
  await Promise.all([secret, secretClip].map((path) => writeFile(path, 'secret')))
  await symlink(secret, disguised)
  await symlink(secretClip, linked)
  approveMediaPath(clip)
  approveMediaPath(linked)

  const refusals: [string, string, OutgoingHttpHeaders?][] = [
    ['a file that nobody approved', secretClip],
    ['an approved link to a file that nobody approved', linked],
    ['a way out of an open folder', join(userDataDir, 'narrations') + '/../recordings/other.mp4'],
    ['a file that is not there', join(outside, 'missing.mp4')],
    ['an approved file without the key of this run', clip],
    ['another page that reads', clip, { origin: 'http://evil.example' }],
    ['a page without an origin of its own', clip, { origin: 'null' }],
    ['another page that embeds', clip, { 'sec-fetch-site': 'cross-site' }],
    ['another page whose name leads here', clip, { host: 'evil.example' }],
  ]
  for (const [what, path, headers] of refusals) {
    const answer = await ask(`${base}/video?path=${encodeURIComponent(path)}`, headers)
    expect([what, answer.status, answer.body.toString()]).toEqual([what, 403, 'Forbidden'])
    expect(answer.headers['access-control-allow-origin']).toBeUndefined()
  }
  expect((await ask(`${base}/video`)).status).toBe(400)
  expect((await ask(`${base}/other?path=${encodeURIComponent(clip)}`)).status).toBe(404)
  expect((await ask(buildMediaServerUrl(base, secretClip), {}, 'OPTIONS')).status).toBe(403)

  isOwnUser = false
  expect((await ask(buildMediaServerUrl(base, clip))).status).toBe(403)
  isOwnUser = true

  // What a page asks for by name is media inside the application's folders, whatever a link calls itself.
  expect(await approveMediaFile(disguised)).toBeNull()
  await approveVideoForEditor(disguised, [secret])
  expect((await ask(buildMediaServerUrl(base, secret))).status).toBe(403)

  const own = await ask(buildMediaServerUrl(base, clip), { origin: pageOrigin, 'sec-fetch-site': 'same-site' })
  expect([own.status, own.headers['access-control-allow-origin']]).toEqual([200, pageOrigin])
})

test('another video in the editor takes the place of the earlier media, the same video only adds', async () => {
  const [first, second, music, picked] = ['first.mp4', 'second.mp4', 'music.mp3', 'picked.mp4'].map((name) => join(outside, name))
  await Promise.all([first, second, music, picked].map((path) => writeFile(path, 'media')))
  const served = async () => Promise.all([first, second, music, picked].map(async (path) => (await ask(buildMediaServerUrl(base, path))).status))
  approveMediaPath(picked)
  await approveVideoForEditor(first, [music])
  await approveVideoForEditor(first, [])
  expect(await served()).toEqual([200, 403, 200, 200])
  await approveVideoForEditor(second, [])
  expect(await served()).toEqual([403, 200, 403, 200])

  // A take that the recorder announces, whose project is read, and which is then chosen once more.
  await approveRecordingSession(first, null)
  await approveMediaOfCurrentVideo([music])
  await approveVideoForEditor(first, [])
  expect(await served()).toEqual([200, 200, 200, 200])

  // A film is still being made of it.
  keepMediaWhile(() => true)
  await approveVideoForEditor(second, [])
  expect(await served()).toEqual([200, 200, 200, 200])
  keepMediaWhile(() => false)
  await approveVideoForEditor(first, [])
  expect(await served()).toEqual([200, 403, 403, 200])
})

test('seeks in a huge file with flat memory, and aborted seeks leave no file open', async () => {
  const size = 3 * 1024 ** 3
  const huge = join(userDataDir, 'recordings', 'huge.webm')
  const file = await open(huge, 'w')
  await file.write('the end', size - 7)
  await file.close()
  approveMediaPath(huge)
  const url = buildMediaServerUrl(base, huge)
  const openFiles = async () => (await readdir('/proc/self/fd')).length

  const filesBefore = await openFiles()
  const memoryBefore = process.memoryUsage().rss
  for (let round = 0; round < 10; round++) {
    await Promise.all(Array.from({ length: 30 }, (_, index) => new Promise<void>((settle) => {
      const seek = get(url, { agent: false, headers: { range: `bytes=${(round * 30 + index) * 10 ** 7}-` } }, (response) => {
        response.once('data', () => seek.destroy())
        response.on('error', () => {})
        response.on('close', settle)
      })
      // Some go before they are answered.
      if (index % 3 === 0) setTimeout(() => seek.destroy(), index / 5)
      seek.on('error', () => settle())
    })))
  }
  expect((await ask(url, { range: 'bytes=-7' })).body.toString()).toBe('the end')
  const memoryGrowth = process.memoryUsage().rss - memoryBefore
  await eventually(async () => expect(await openFiles()).toBeLessThanOrEqual(filesBefore + 2))
  expect(memoryGrowth).toBeLessThan(200 * 1024 ** 2)
})
