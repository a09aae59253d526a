/*
 * Runs the updater against a local download server and real folders below the system's temporary
 * one. Tests of an installation lay out version 0.1.0 as the running one, publish an archive, go
 * through check, download and install, and compare the links and folders they find with the
 * expected ones. A refused archive, a stopped download or a full disk has to leave the starting
 * state as it was. Other tests drive the start script or `downloadRelease` alone. The server is
 * shared, so what a test publishes stays until the next `beforeEach` clears it.
 */
import { spawnSync } from 'node:child_process'
import { createPublicKey, randomBytes, verify } from 'node:crypto'
import { chmodSync, copyFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { makersKey, startDownloadServer } from '../../testing/download-server'
import { makeArchive, makeRelease, publishRelease } from '../../testing/release-archive'
import { mountSmallDisk } from '../../testing/small-disk'
import type { DownloadProgress } from '../desktop'
import { createReleaseUpdater, settleOn } from '.'
import { downloadRelease } from './download'
import { feedName } from './feed'

const server = await startDownloadServer()
afterAll(() => server.close())

let root: string
beforeEach(() => {
  server.files.clear()
  root = mkdtempSync(join(tmpdir(), 'tavrix-releases-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
})

/**
 * The smallest installation: one version's folder and a relative link `current` that names the
 * version to start.
 */
function lay(): void {
  mkdirSync(join(root, 'versions', '0.1.0'), { recursive: true })
  symlinkSync('versions/0.1.0', join(root, 'current'))
}

const updaterAt = (feedUrl: string, version = '0.1.0') => createReleaseUpdater({
  feedUrl, version, root,
  // Checks against the key of the test server's maker, so a signature made with another key is
  // refused as in real use.
  isSigned: async (content, signature) => verify(null, content, createPublicKey(makersKey), signature),
})

/**
 * Goes through all three steps in their order; a failure in any of them rejects, which lets the
 * tests below match its message.
 */
async function update(feedUrl = server.url): Promise<void> {
  const updater = updaterAt(feedUrl)
  if (!await updater.check()) throw new Error('Nothing is offered')
  await updater.download(() => {})
  await updater.install()
}

/**
 * `readlinkSync` gives the link's own text, so `starts` shows which version is named even if its
 * folder were missing. The lists are sorted to compare regardless of the order on disk.
 */
const installed = () => ({ starts: readlinkSync(join(root, 'current')), versions: readdirSync(join(root, 'versions')).sort(), around: readdirSync(root).sort() })
const untouched = { starts: 'versions/0.1.0', versions: ['0.1.0'], around: ['current', 'versions'] }

test('a newer release is loaded, unpacked beside the running one, and starts next; then the old one goes', async () => {
  lay()
  // 300,000 bytes are no multiple of 512: they fill 585 blocks and 480 bytes of another, so the 32
  // bytes of padding must not end up in the file.
  const film = randomBytes(300_000)
  publishRelease(server, '0.2.0', makeRelease('0.2.0', [{ name: 'deep/in/film', content: film }, { name: 'tavrix', content: '#!/bin/sh', mode: 0o755 }]))
  // The slash at the end is on purpose: a feed address works with it and, as further down, without
  // it.
  const updater = updaterAt(`${server.url}/`)
  expect(await updater.check()).toBe('0.2.0')
  const progress: DownloadProgress[] = []
  await updater.download((step) => progress.push(step))
  expect(progress.at(0)).toMatchObject({ percent: 0, transferredBytes: 0 })
  expect(progress.at(-1)).toMatchObject({ percent: 100, transferredBytes: progress[0].totalBytes })
  await updater.install()
  expect(installed()).toEqual({ starts: 'versions/0.2.0', versions: ['0.1.0', '0.2.0'], around: ['current', 'previous', 'versions'] })
  expect(readFileSync(join(root, 'current/deep/in/film')).equals(film)).toBe(true)
  expect(statSync(join(root, 'current/tavrix')).mode & 0o111).toBe(0o111)

  // `current` names 0.2.0 by now, but the old version still runs. Settling on the old one must
  // therefore remove neither; only settling on 0.2.0 lets 0.1.0 go.
  await settleOn('0.1.0', root)
  expect(installed().versions).toEqual(['0.1.0', '0.2.0'])
  const next = updaterAt(server.url, '0.2.0')
  await settleOn('0.2.0', root)
  expect(installed().versions).toEqual(['0.2.0'])
  expect(await next.check()).toBeNull()
})

// The last column tells whether the new version settled before it ended. Exit code 1 stands here
// twice: before the first window it brings the old version back, after it the new one stays.
test.each([
  ['an error before its first window', 'versions/0.1.0', 1, false],
  ['a program that this processor cannot run', 'versions/0.1.0', 132, false],
  ['the end of the session', 'versions/0.2.0', 143, false],
  ['a screen that nobody answers on', 'versions/0.2.0', 75, false],
  ['an error later on', 'versions/0.2.0', 1, true],
])('after an update that ended with %s the next start is that of %s', async (_end, starts, code, hasShownWindow) => {
  lay()
  writeFileSync(join(root, 'versions/0.1.0/tavrix'), '#!/bin/sh\necho "the old one with $1"', { mode: 0o755 })
  // Leads through `current`, so the same path starts whichever version that link names at the
  // moment.
  symlinkSync('current/tavrix', join(root, 'tavrix'))
  publishRelease(server, '0.2.0', makeRelease('0.2.0', [
    { name: 'tavrix', content: readFileSync(join(import.meta.dirname, '../../scripts/release/tavrix')), mode: 0o755 },
    { name: 'node', content: `#!/bin/sh\n[ "$2" = --needs ] || exit ${code}`, mode: 0o755 },
  ]))
  await update()
  if (hasShownWindow) await settleOn('0.2.0', root)
  // The argument holds a space, so the old program prints it whole only if the script hands it on
  // as one argument.
  const { status, stdout } = spawnSync(join(root, 'tavrix'), ['a link'], { encoding: 'utf8' })
  expect(readlinkSync(join(root, 'current'))).toBe(starts)
  // Going back happens within the same start: the old program has already run and its success is
  // what the caller sees.
  if (starts === 'versions/0.1.0') expect([status, stdout]).toEqual([0, expect.stringContaining('the old one with a link')])
  else expect(status).toBe(code)
})

test('a release says whether it can start here', () => {
  const scripts = join(import.meta.dirname, '../../scripts')
  copyFileSync(join(scripts, 'release/start.mjs'), join(root, 'start.mjs'))
  const programs = readFileSync(join(scripts, 'debian-packages.mjs'), 'utf8')
  // Rewrites the required version in a copy: 1 is met by any later one, 9999 by none. The searched
  // text has to match the one in `debian-packages.mjs`, or nothing is replaced.
  const ask = (atLeast: number) => {
    writeFileSync(join(root, 'debian-packages.mjs'), programs.replaceAll('atLeast: 130', `atLeast: ${atLeast}`))
    return spawnSync(process.execPath, [join(root, 'start.mjs'), '--needs'], { encoding: 'utf8' })
  }
  expect(ask(1)).toMatchObject({ status: 0, stderr: '' })
  expect(ask(9999)).toMatchObject({ status: 1, stdout: expect.stringContaining('chromium'), stderr: '' })
})

test('a slow download goes on for as long as something comes', async () => {
  // Only these two are faked; everything else that the stream and file code waits for goes on in
  // real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals())
  const pieces = ['a', 'b', 'c', 'd']
  const body = (signal: AbortSignal) => new ReadableStream<Uint8Array>({
    pull(stream) {
      // Every pull lets 40 seconds pass. Four pieces and the closing pull make 200 seconds in all,
      // so a limit has to start anew with each piece to let this through.
      vi.advanceTimersByTime(40_000)
      // Passes an abort on as a real response would, so a time limit that strikes makes the
      // download fail.
      if (signal.aborted) return stream.error(signal.reason)
      const piece = pieces.shift()
      if (piece) stream.enqueue(Buffer.from(piece))
      else stream.close()
    },
  }, { highWaterMark: 0 })
  vi.stubGlobal('fetch', async (_url: string, { signal }: { signal: AbortSignal }) => new Response(body(signal)))
  const path = await downloadRelease({ version: '0.2.0', url: server.url, size: pieces.length, signature: new Uint8Array() }, {
    folder: root, isSigned: async () => true, onProgress: () => {}, signal: new AbortController().signal,
  })
  expect(readFileSync(path, 'utf8')).toBe('abcd')
})

test('a download that is ended leaves nothing', async () => {
  lay()
  // Random bytes hardly shrink, so the archive stays near 3 MB and is not loaded at a stroke.
  publishRelease(server, '0.2.0', makeRelease('0.2.0', [{ name: 'film', content: randomBytes(3_000_000) }]))
  const updater = updaterAt(server.url)
  await updater.check()
  let begun = () => {}
  const running = new Promise<void>((resolve) => { begun = resolve })
  // The first progress report resolves `running`, so `stop` comes when the download has begun.
  const download = updater.download(begun)
  // Attached before the stop, since a rejection that nobody handles yet would be reported as an
  // error of its own.
  const refused = expect(download).rejects.toThrow()
  await running
  await updater.stop()
  await refused
  expect(installed()).toEqual(untouched)
})

// Only a higher version is offered: the same one and an older one both give null.
test.each([['0.1.0', null], ['0.0.99', null], ['0.1.1', '0.1.1'], ['0.10.0', '0.10.0'], ['1.0.0', '1.0.0']])('version 0.1.0 is offered %s as %s', async (version, offered) => {
  publishRelease(server, version, makeRelease(version))
  expect(await updaterAt(server.url).check()).toBe(offered)
})

const inVersion = (name: string) => `Tavrix/versions/0.2.0/${name}`
// Each row publishes one bad archive and names the message expected. An offered size of 5000 is
// more than the archive holds and 50 is less, so the same content breaks off in one row and is too
// long in the next.
test.each<[string, () => void, RegExp]>([
  ['breaks off', () => publishRelease(server, '0.2.0', makeRelease('0.2.0'), { size: 5000 }), /broke off/],
  ['is longer than offered', () => publishRelease(server, '0.2.0', makeRelease('0.2.0'), { size: 50 }), /another file/],
  ['is gone', () => {
    publishRelease(server, '0.2.0', makeRelease('0.2.0'))
    // The feed stays, so the check succeeds and it is the download that meets the 404.
    server.files.delete('/archive.tar.gz')
  }, /answered 404/],
  ['has the signature of somebody else', () => publishRelease(server, '0.2.0', makeRelease('0.2.0'), { signature: randomBytes(64).toString('base64') }), /signature/],
  ['is an old release offered as a new one', () => publishRelease(server, '0.2.0', makeRelease('0.0.9')), /is version 0\.0\.9, expected 0\.2\.0/],
  ['holds no version', () => publishRelease(server, '0.2.0', makeArchive([{ name: inVersion('file') }])), /is version unknown/],
  ['cannot start here', () => publishRelease(server, '0.2.0', makeRelease('0.2.0', [
    { name: 'node', content: '#!/bin/sh\necho "Missing on this machine: chromium 999"; exit 1', mode: 0o755 },
  ])), /can’t start on this machine\. Missing on this machine: chromium 999/],
  ['ends too soon', () => publishRelease(server, '0.2.0', makeRelease('0.2.0').subarray(0, 60)), /unexpected end of file/],
  ['is none', () => publishRelease(server, '0.2.0', Buffer.from('<html>')), /incorrect header/],
  ['reaches out of its folder', () => publishRelease(server, '0.2.0', makeArchive([{ name: inVersion('../../../../outside'), content: 'x' }])), /no part of a release/],
  ['holds a link', () => publishRelease(server, '0.2.0', makeArchive([
    { name: inVersion('link'), type: '2', content: '/tmp' }, { name: inVersion('link/outside'), content: 'x' },
  ])), /no part of a release/],
])('an archive that %s changes nothing', async (_what, publish, reason) => {
  lay()
  publish()
  await expect(update()).rejects.toThrow(reason)
  expect(installed()).toEqual(untouched)
  // Where the temporary folder is `/tmp`, this is the place that `link/outside` would reach
  // through the link.
  expect(existsSync(join(root, '..', 'outside'))).toBe(false)
})

test('without a server, with a strange feed and in a copied folder it says so', async () => {
  lay()
  // Started only for an address at which nothing answers once it is closed.
  const gone = await startDownloadServer()
  gone.close()
  await expect(updaterAt(gone.url).check()).rejects.toThrow('could not be reached')
  await expect(updaterAt(server.url).check()).rejects.toThrow('answered 404')
  // Versions become names of folders, so one with path parts must be refused at the check already.
  publishRelease(server, '../../0.2.0', makeRelease('0.2.0'))
  await expect(updaterAt(server.url).check()).rejects.toThrow('offers nothing that this version')
  publishRelease(server, '0.2.0', makeRelease('0.2.0'))
  // It might go on without end.
  const feed = `/${feedName}`
  // The feed is otherwise the one just published, so only its added 1 MiB can be the reason for
  // the refusal.
  server.files.set(feed, server.files.get(feed) + ' '.repeat(1024 ** 2))
  await expect(updaterAt(server.url).check()).rejects.toThrow('offers nothing that this version')
  // Puts a usable feed back; otherwise the missing link below would never be reached.
  publishRelease(server, '0.2.0', makeRelease('0.2.0'))
  rmSync(join(root, 'current'))
  await expect(update()).rejects.toThrow('does not lie in the folder')
})

// 400,000 random bytes stay too large for 200k even when packed. Four million zeros pack into a
// few kilobytes, so that archive fits into 300k and only its content does not.
test.each([
  ['while it loads', '200k', randomBytes(400_000)],
  ['while it unpacks', '300k', Buffer.alloc(4_000_000)],
])('a disk that is full %s keeps the old version', async (_when, size, content) => {
  // Where no small disk can be mounted, the test ends here without checking anything.
  if (!mountSmallDisk(root, size)) return
  lay()
  publishRelease(server, '0.2.0', makeRelease('0.2.0', [{ name: 'big', content }]))
  await expect(update()).rejects.toThrow('ENOSPC')
  expect(installed()).toEqual(untouched)
})

test('a folder that may not be written is told before anything is loaded', async () => {
  const isRoot = process.getuid?.() === 0
  if (isRoot && !mountSmallDisk(root, '1m')) return
  lay()
  // Nothing but the disk itself stops root.
  if (isRoot) spawnSync('mount', ['-o', 'remount,ro', root])
  else chmodSync(root, 0o555)
  publishRelease(server, '0.2.0', makeRelease('0.2.0'))
  // With the archive gone, an attempt to load it would fail with a 404; the message about the
  // folder shows that writing is tried first.
  server.files.delete('/archive.tar.gz')
  await expect(update()).rejects.toThrow(`Tavrix can’t write to ${root}`)
  // Deleting what lies in the folder needs the right to write to it, which the cleanup relies on.
  if (!isRoot) chmodSync(root, 0o755)
})

test('what a killed update has left is in nobody’s way, and goes', async () => {
  lay()
  // `spawnSync` returns after the program's end, so this number belongs to a process that has
  // gone, as with an update that was killed.
  const dead = spawnSync('true').pid
  mkdirSync(join(root, 'versions', `0.2.0.${dead}.new`))
  writeFileSync(join(root, 'versions', `Tavrix-0.2.0.${dead}.download`), 'half')
  symlinkSync('versions/0.2.0', join(root, `current.${dead}.new`))
  publishRelease(server, '0.2.0', makeRelease('0.2.0'))
  await update()
  // Killed just before the last step, it leaves a whole version that does not start yet.
  rmSync(join(root, 'current'))
  // Turns the link back by hand while `versions/0.2.0` stays, so the second update finds its
  // folder there already.
  symlinkSync('versions/0.1.0', join(root, 'current'))
  await update()
  await settleOn('0.1.0', root)
  // The three leftovers with the dead process's number are gone, while both versions remain
  // because 0.1.0 is still the running one.
  expect(installed()).toEqual({ starts: 'versions/0.2.0', versions: ['0.1.0', '0.2.0'], around: ['current', 'previous', 'versions'] })
})
