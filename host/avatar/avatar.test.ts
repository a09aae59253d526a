/*
 * Drives the host's avatar channels from end to end: a request goes in through `host.ask`, a local
 * avatar service answers over real HTTP, and the tests look at the answer, the progress texts, the
 * disk and what the service has received. One service, one host and one user data folder serve the
 * whole run, so the tests depend on their order: the first leaves the key in the environment, and
 * later ones count requests and files from where the earlier ones stopped. A route that
 * `service.steer` has made to misbehave stays so until it is steered back. The minutes a clip
 * takes are passed with a faked clock.
 */
import { userDataDir } from '../../testing/own-user-data'
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { AvatarJobRequest, AvatarResult } from '../../bridge/avatar-records'
import { startAvatarService, type AvatarService } from '../../testing/avatar-service/service'
import { askAlone } from '../../testing/ask-alone'
import { speak } from '../../testing/companion-service/voice'
import { eventually } from '../../testing/eventually'
import { freePort } from '../../testing/free-port'
import { useHostDesktop, type HostDesktop } from '../../testing/host-desktop'
import { getDebugLogPath } from '../debug-log'

let service: AvatarService
let host: HostDesktop
const avatarsDir = join(userDataDir, 'avatars')
const audioPath = join(userDataDir, 'narrations', 'narration-1.wav')

/** Requests that wait for their answer. */
let asking = 0
/**
 * Taken before the stub goes in: calling the global from within the stub would call the stub again
 * without end.
 */
const realFetch = globalThis.fetch
// Counts down on failure as well, or one broken connection would stop the clock of `askForClip`
// for good.
vi.stubGlobal('fetch', (...request: Parameters<typeof fetch>) => {
  asking++
  return realFetch(...request).finally(() => asking--)
})

beforeAll(async () => {
  service = await startAvatarService()
  // `avatar-service.ts` reads this address once, while it loads. That is why `avatar-ipc` is
  // imported only further down, after the environment is set; an import at the top would fix the
  // public addresses.
  vi.stubEnv('TAVRIX_AVATAR_URL', service.url)
  vi.stubEnv('TAVRIX_AVATAR_AUTH_PORT', String(await freePort()))
  // An empty key counts as none, so the host goes on to `tts/.env` under APP_ROOT, which is not
  // there until the first test writes it.
  vi.stubEnv('HEYGEN_API_KEY', '')
  vi.stubEnv('APP_ROOT', userDataDir)
  // Without `recursive`, this throws if a folder is there already: the run needs a user data
  // folder of its own.
  for (const folder of ['narrations', 'avatars', 'recordings']) mkdirSync(join(userDataDir, folder))
  writeFileSync(audioPath, speak('Hello there.').wav)
  host = useHostDesktop(userDataDir)
  const { registerAvatarIpc } = await import('./avatar-ipc')
  registerAvatarIpc()
})
afterAll(() => service.close())
// `askForClip` leaves the clock faked when it is done, since some tests still move it by hand
// afterwards.
afterEach(() => vi.useRealTimers())

/** Minutes pass in a moment, but only while nothing else happens than waiting. */
const generate = (request: Partial<AvatarJobRequest>) => askForClip('avatar:generate', { audioPath, ...request })

/**
 * Asks for a clip while a faked clock runs ahead. `setInterval` is not faked, so the pusher below
 * ticks in real time: every 5 ms it may add 5 seconds, and the ten minutes a clip may take are
 * over after 120 ticks, in little more than half a second.
 */
function askForClip(channel: string, about: unknown): Promise<AvatarResult> {
  host.sent.length = 0
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const passing = setInterval(() => {
    // Time stands still while a request is open, while the service films, and during uploads,
    // downloads and cutting out; otherwise limits would run out during real work. Before the first
    // progress text the last one reads as "undefined", which does not match either.
    if (asking === 0 && /^(Starting|Generating)/.test(String(host.sent.at(-1)?.[1])) && !service.isFilming()) vi.advanceTimersByTime(5000)
  }, 5)
  // The interval is a real one and would go on pushing the clock of the tests that follow.
  return host.ask<AvatarResult>(channel, about).finally(() => clearInterval(passing))
}

const told = () => host.sent.map(([, text]) => text)

/** Of a clip's first picture, at a place in it: red, green, blue and how much hides what is behind. */
function pixelOf({ path }: { path: string }, x: number, y: number): number[] {
  // `libvpx-vp9` is named because it decodes the alpha of a WebM too, on which the check for a
  // see-through corner rests. It has to stand before `-i` to apply to the input.
  const decoder = path.endsWith('.webm') ? ['-c:v', 'libvpx-vp9'] : []
  // One pixel as raw RGBA is exactly four bytes, which become the four numbers.
  return [...execFileSync('ffmpeg', ['-v', 'error', ...decoder, '-i', path, '-frames:v', '1', '-vf', `format=rgba,crop=1:1:${x}:${y}`, '-f', 'rawvideo', '-'])]
}

/**
 * The corner has to be wholly see-through and the middle wholly opaque. Colours may be off by less
 * than 24, as video coding loses some: a red of 224 passes from 201 to 247.
 */
const expectCutOut = (clip: { path: string }) => {
  expect(pixelOf(clip, 5, 5)[3]).toBe(0)
  const [red, green, blue, alpha] = pixelOf(clip, 90, 90)
  expect(alpha).toBe(255)
  for (const [value, wanted] of [[red, 0xe0], [green, 0xa0], [blue, 0x78]]) expect(Math.abs(value! - wanted!)).toBeLessThan(24)
}

test('without a key nothing is asked of the service, and the key may stand in a file', async () => {
  expect(await host.ask('avatar:key-status')).toEqual({ hasKey: false })
  expect(await host.ask('avatar:search-groups', '')).toEqual({ ok: false, error: 'HEYGEN_API_KEY not set' })
  expect(await generate({ talkingPhotoId: 'ada-office' })).toEqual({ ok: false, error: 'HEYGEN_API_KEY not set in the environment' })
  // Holds only as the first test, before anything else has reached the shared service.
  expect(service.received).toEqual([])
  mkdirSync(join(userDataDir, 'tts'))
  // Each line tries the reader: another name gives nothing, an empty key is passed over, and the
  // last has spaces, quotes and a carriage return to be taken off.
  writeFileSync(join(userDataDir, 'tts', '.env'), `OTHER=1\nHEYGEN_API_KEY=\n HEYGEN_API_KEY = "${service.key}" \r\n`)
  expect(await host.ask('avatar:key-status')).toEqual({ hasKey: true })
  // Read from the file before each request, it would let minutes pass in the tests below.
  vi.stubEnv('HEYGEN_API_KEY', service.key)
})

test('the library is searched by any part of a name', async () => {
  const names = async (filter: string) => (await host.ask<{ groups: { name: string }[] }>('avatar:search-groups', filter)).groups.map(({ name }) => name)
  // The filter is trimmed and put in small letters: "  aD " becomes "ad", which is in "ada" but
  // not in "tom".
  expect(await names('  aD ')).toEqual(['Ada'])
  expect(await names('')).toEqual(['Ada', 'Tom'])
  expect(await host.ask('avatar:group-looks', 'group-ada')).toMatchObject({ ok: true, looks: [{ id: 'ada-office', name: 'Office' }, { id: 'ada-red' }] })
  // The group's id has to stay one segment of the path. With its slashes and question mark
  // encoded, it cannot turn the request, which carries the key, to another route.
  await host.ask('avatar:group-looks', '../../v1/asset?')
  expect(service.received.at(-1)!.path).toBe('/v2/avatar_group/..%2F..%2Fv1%2Fasset%3F/avatars')
})

test('by key, a look speaks the narration, and a photo is cut out of the green that was asked for', async () => {
  const boxed = await generate({ talkingPhotoId: 'ada-office', useMcp: false })
  if (!boxed.ok) throw new Error(boxed.error)
  expect(boxed).toEqual({ ok: true, format: 'mp4', path: expect.stringMatching(/avatars\/avatar-[\w-]+\.mp4$/), takePath: audioPath, lookId: 'ada-office' })
  expect(service.to('POST /v1/talking_photo')).toEqual([])

  const photoPath = join(userDataDir, 'recordings', 'me.png')
  // No real picture is needed: the content type comes from the ending `.png` alone.
  writeFileSync(photoPath, 'a picture')
  // Without a look there is no account to ask, whatever the page says.
  const cutOut = await generate({ photoPath, transparent: true, useMcp: true })
  if (!cutOut.ok) throw new Error(cutOut.error)
  expect(cutOut.format).toBe('webm')
  expectCutOut(cutOut)
  expect(told()).toEqual(['Uploading photo…', 'Uploading narration…', 'Starting avatar…', 'Downloading…', 'Cutting out the background…'])
  expect(service.to('POST /v1/talking_photo')[0]!.headers['content-type']).toBe('image/png')
  // One file for each of the two clips so far: the green take from which the second was cut has
  // not stayed behind.
  expect(readdirSync(avatarsDir)).toHaveLength(2)
  expect(readFileSync(getDebugLogPath(), 'utf8')).not.toContain(service.key)
})

// The last two rows name an avatar only to get past the check for nobody chosen, which comes
// before the one for the narration.
test.each<[string, Partial<AvatarJobRequest>, string]>([
  ['nobody chosen', {}, 'Choose a photo or a HeyGen avatar'],
  ['a photo that is gone', { photoPath: join(userDataDir, 'recordings', 'gone.png') }, 'Photo file not found'],
  ['a voice that is gone', { avatarId: 'x', audioPath: `${audioPath}.gone` }, 'Narration audio not found — generate narration first'],
  ['a file that pages may not have', { avatarId: 'x', audioPath: join(userDataDir, 'heygen-mcp-auth.enc') }, 'Tavrix may not read this file. Choose it again.'],
])('%s is told before anything is sent', async (_, request, error) => {
  const before = service.received.length
  expect(await generate(request)).toEqual({ ok: false, error })
  expect(service.received).toHaveLength(before)
})

/**
 * Steers a route to answer with a record as JSON. A refusal by the service can lie in such a body
 * rather than in the HTTP status.
 */
const answered = (record: unknown) => ({ answer: { content: JSON.stringify(record), headers: { 'content-type': 'application/json' } } })
const STATUS = 'GET /v1/video_status.get'

// None of these requests names a recording, so the bare reason is told. With a `recordingPath`, a
// clip that is merely late gets a text about opening the recording again, as tested further down.
test.each([
  ['POST /v1/asset', { answer: { status: 413 } }, /^Upload asset 413 /],
  ['POST /v2/video/generate', answered({ data: null, error: { message: 'No credits left' } }), /^No credits left$/],
  [STATUS, { answer: { status: 500 } }, /^Status 500$/],
  [STATUS, answered({ data: { status: 'failed', error: { message: 'No face found' } } }), /^No face found$/],
  [STATUS, { answer: 'cut' as const }, /^HeyGen cannot be reached\./],
  ['GET /clips/:id', { answer: { content: '<p>This link has expired.</p>', headers: { 'content-type': 'text/html' } } }, /^What HeyGen sent is no video/],
  [STATUS, answered({ data: { status: 'waiting' } }), /^Timed out waiting for HeyGen \(10 min\)$/],
  ['GET /clips/:id', { answer: { status: 404 } }, /^Download 404$/],
  ['POST /v1/asset', { answer: 'cut' as const }, /^HeyGen cannot be reached\./],
])('a failure at %s is told, and leaves no file behind', async (route, steering, error) => {
  const before = readdirSync(avatarsDir)
  service.steer(route, steering)
  expect(await generate({ talkingPhotoId: 'ada-office' })).toEqual({ ok: false, error: expect.stringMatching(error) })
  service.steer(route)
  expect(readdirSync(avatarsDir)).toEqual(before)
})

test('a clip that has been paid for is fetched once the connection is back', async () => {
  const before = service.to('GET /clips/:id').length
  service.steer('GET /clips/:id', { answer: 'cut' })
  const clip = generate({ talkingPhotoId: 'ada-office' })
  // Mended only after the broken request has arrived; sooner, the clip might come through without
  // any break and the test would prove nothing.
  await eventually(() => expect(service.to('GET /clips/:id').length).toBeGreaterThan(before))
  service.steer('GET /clips/:id')
  expect(await clip).toMatchObject({ ok: true })
})

test('a clip that stops on its way is fetched anew', async () => {
  const before = service.to('GET /clips/:id').length
  // A promise that never settles holds the answer back for good, without breaking the connection.
  service.steer('GET /clips/:id', { after: new Promise(() => {}) })
  const clip = generate({ talkingPhotoId: 'ada-office' })
  await eventually(() => expect(service.to('GET /clips/:id').length).toBeGreaterThan(before))
  service.steer('GET /clips/:id')
  // Moved by hand, because the interval in `askForClip` does not push the clock during a download.
  // The route is mended first, so that the new try gets a whole clip.
  vi.advanceTimersByTime(60_000)
  expect(await clip).toMatchObject({ ok: true })
})

test('a connection that breaks again and again loses no clip, as long as it comes back', async () => {
  let asked = 0
  const waiting = answered({ data: { status: 'waiting' } }).answer
  // Odd requests are cut and even ones answered: 1 cut, 2 waiting, 3 cut. By the 31st, 16 have
  // failed, though never two in a row, so failures must not be added up over the whole wait.
  service.steer(STATUS, { answer: () => (++asked % 2 ? 'cut' : waiting) })
  const clip = generate({ talkingPhotoId: 'ada-office' })
  await eventually(() => expect(asked).toBeGreaterThan(30))
  service.steer(STATUS)
  expect(await clip).toMatchObject({ ok: true })
})

test.each([
  ['that nobody can reach', 'cut' as const, /^HeyGen cannot be reached/],
  ['that has too much to do', { status: 503 }, /^HeyGen cannot be reached/],
  ['that no longer takes the key', { status: 401 }, /^HeyGen does not take the key/],
  ['that takes its time', answered({ data: { status: 'waiting' } }).answer, /^HeyGen needs more than 10 minutes/],
])('a clip of a service %s comes when the recording is opened again', async (_, answer, why) => {
  const recordingPath = join(userDataDir, 'recordings', 'recording-1.mp4')
  service.steer(STATUS, { answer })
  const late = await generate({ talkingPhotoId: 'ada-office', transparent: true, recordingPath })
  expect(late).toEqual({ ok: false, error: expect.stringMatching(why) })
  expect(late).toEqual({ ok: false, error: expect.stringContaining('open this recording again') })
  service.steer(STATUS)
  // Only the recording's path is given. That the clip is see-through, and which narration and look
  // it has, must come from the order kept on disk.
  expect(await askForClip('avatar:resume', recordingPath)).toMatchObject({ ok: true, format: 'webm', takePath: audioPath, lookId: 'ada-office' })
  // A clip is handed over once. This also clears the way for the next row, which uses the same
  // recording.
  expect(await host.ask('avatar:resume', recordingPath)).toBeNull()
})

test('a clip that came while nobody had its recording open is taken from the disk, without asking anybody', async () => {
  const recordingPath = join(userDataDir, 'recordings', 'recording-4.mp4')
  const fetched = service.to('GET /clips/:id').length
  let deliver = () => {}
  service.steer('GET /clips/:id', { after: new Promise<void>((done) => { deliver = done }) })
  const making = generate({ talkingPhotoId: 'ada-office', recordingPath })
  await eventually(() => expect(service.to('GET /clips/:id').length).toBeGreaterThan(fetched))
  // The page goes while the download is still held back, so the finished clip reaches nobody and
  // has to stay noted for the recording.
  host.isPageGone = true
  service.steer('GET /clips/:id')
  deliver()
  const made = await making
  host.isPageGone = false
  expect(made).toMatchObject({ ok: true })
  const before = service.received.length
  // With no key at hand, the clip can come only from the disk. The key is put back at once, as
  // later tests need it.
  vi.stubEnv('HEYGEN_API_KEY', '')
  expect(await host.ask('avatar:resume', recordingPath)).toEqual(made)
  vi.stubEnv('HEYGEN_API_KEY', service.key)
  expect(service.received).toHaveLength(before)
  expect(await host.ask('avatar:resume', recordingPath)).toBeNull()
})

test('a clip on its way outlasts another wish that is refused', async () => {
  const recordingPath = join(userDataDir, 'recordings', 'recording-3.mp4')
  const wish = { talkingPhotoId: 'ada-office', recordingPath }
  service.steer(STATUS, { answer: 'cut' })
  expect(await generate(wish)).toMatchObject({ ok: false, error: expect.stringContaining('open this recording again') })
  service.steer(STATUS)
  service.steer('POST /v2/video/generate', answered({ data: null, error: { message: 'No credits left' } }))
  // The refusal comes before a new order is kept, so the first order for the same recording is
  // still there to be resumed.
  expect(await generate(wish)).toEqual({ ok: false, error: 'No credits left' })
  service.steer('POST /v2/video/generate')
  expect(await askForClip('avatar:resume', recordingPath)).toMatchObject({ ok: true })
})

test("a clip's name never leads out of its folder, and only clips there tell their age", async () => {
  service.steer('POST /v2/video/generate', answered({ data: { video_id: '../../../evil' } }))
  // The service has no clip under the invented id, so the status points to one it has already
  // delivered.
  service.steer(STATUS, answered({ data: { status: 'completed', video_url: service.url + service.to('GET /clips/:id').at(-1)!.path } }))
  expect(await generate({ talkingPhotoId: 'ada-office' })).toMatchObject({ ok: true, format: 'mp4', path: join(avatarsDir, 'avatar-evil.mp4') })
  for (const route of ['POST /v2/video/generate', STATUS]) service.steer(route)

  const ageOf = async (path: unknown) => (await host.ask<{ createdMs: number | null }>('avatar:clip-created-at', path)).createdMs
  expect(Math.abs((await ageOf(join(avatarsDir, 'avatar-evil.mp4')))! - Date.now())).toBeLessThan(60_000)
  // Its path begins with the same letters as the clips' folder, so comparing the bare start of the
  // path would wrongly let it in.
  mkdirSync(`${avatarsDir}-more`)
  writeFileSync(join(`${avatarsDir}-more`, 'clip.mp4'), '')
  for (const other of [audioPath, join(`${avatarsDir}-more`, 'clip.mp4'), join(avatarsDir, '..', 'tts', '.env'), join(avatarsDir, 'none.mp4'), 5]) {
    expect(await ageOf(other)).toBeNull()
  }
})

/** As the user does in the browser; answers where the service then sends it. */
async function allowInBrowser(): Promise<URL> {
  // `shift` takes the address away again, so that the next sign-in can also wait for exactly one.
  // The link is only returned, not visited: the caller decides whether and when the sign-in is
  // finished.
  await eventually(() => expect(host.openedUrls).toHaveLength(1))
  const page = await (await fetch(host.openedUrls.shift()!)).text()
  return new URL(/href="([^"]+)"/.exec(page)![1]!.replaceAll('&amp;', '&'))
}

test('by account, the user signs in once in the browser, and only their own answer counts', async () => {
  expect(await host.ask('heygen-mcp:status')).toEqual({ connected: false })
  // A panel that opens asks who it is, and opens no browser for that.
  expect(await host.ask('heygen-mcp:user')).toMatchObject({ ok: false, reason: 'signed-out' })
  expect(host.openedUrls).toEqual([])

  // Not awaited here: the answer comes only after the browser has been sent back.
  const connecting = host.ask('heygen-mcp:connect')
  const back = await allowInBrowser()
  const foreign = new URL(back)
  foreign.searchParams.set('state', 'somebody-else')
  await eventually(async () => expect((await fetch(foreign)).status).toBe(404))
  // Another user has read in the process list what the browser was started with.
  host.isAskedByUser = false
  expect((await askAlone(back)).status).toBe(404)
  host.isAskedByUser = true
  expect(await (await fetch(back)).text()).toContain('HeyGen connected ✓')
  const account = { ok: true, email: 'ada@example.com', plan: 'creator', creditsRemaining: 120 }
  expect(await connecting).toEqual(account)
  // Once the sign-in is done, nothing listens at the return address any more.
  await expect(fetch(back)).rejects.toThrow()

  const file = join(userDataDir, 'heygen-mcp-auth.enc')
  const [token] = service.signIns.tokens
  expect(readFileSync(file).includes(token!)).toBe(false)
  // Neither group nor others have any right to the file: 0o600 gives 0 here, while 0o644 would
  // give 0o044.
  expect(statSync(file).mode & 0o077).toBe(0)
  expect(readFileSync(getDebugLogPath(), 'utf8')).not.toContain(token)

  const clip = await generate({ talkingPhotoId: 'ada-office', transparent: true, useMcp: true })
  if (!clip.ok) throw new Error(clip.error)
  expect(clip.format).toBe('webm')
  expectCutOut(clip)
  // By account the service is asked for a see-through WebM itself, where the way by key orders a
  // green background.
  expect(service.received.some(({ body }) => JSON.stringify(body)?.includes('"outputFormat":"webm"'))).toBe(true)

  const [recordingPath, calls, clips] = [join(userDataDir, 'recordings', 'recording-2.mp4'), 'POST /mcp/v1/', 'GET /clips/:id']
  service.steer(clips, { answer: 'cut' })
  expect(await generate({ talkingPhotoId: 'ada-office', useMcp: true, recordingPath })).toMatchObject({ ok: false })
  service.steer(clips)
  // One that has too much to do, one that has forgotten the connection, and one that asks who it is.
  for (const status of [503, 404, 401]) {
    service.steer(calls, { answer: { status } })
    // Each of these failures must leave the order in place, or the next round and the resume after
    // the loop would find nothing.
    expect(await askForClip('avatar:resume', recordingPath)).toMatchObject({ ok: false, error: expect.stringContaining('open this recording again') })
  }
  service.steer(calls)
  expect(await askForClip('avatar:resume', recordingPath)).toMatchObject({ ok: true })

  // The service has ended the sign-in.
  service.signIns.tokens.clear()
  vi.useRealTimers()
  expect(await generate({ talkingPhotoId: 'ada-office', useMcp: true })).toMatchObject({ ok: false, error: expect.stringContaining('Connect your account again') })
  // A clip that finds the sign-in ended only says so; it opens no browser.
  expect(host.openedUrls).toEqual([])
  expect(await host.ask('heygen-mcp:disconnect')).toEqual({ ok: true })
  expect(await host.ask('heygen-mcp:status')).toEqual({ connected: false })
})

test('a sign-in that nobody finishes ends, and one begun anew takes its place', async () => {
  const first = host.ask('heygen-mcp:connect')
  // Takes the first address off the list and leaves its link unvisited, so the first sign-in stays
  // open.
  await allowInBrowser()
  // Faked before the second sign-in begins, so that its time limit is set on the clock that is
  // moved below.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const second = host.ask('heygen-mcp:connect')
  expect(await first).toMatchObject({ ok: false, error: 'The sign-in has begun anew.' })
  await eventually(() => expect(host.openedUrls).toHaveLength(1))
  vi.advanceTimersByTime(5 * 60_000)
  expect(await second).toMatchObject({ ok: false, error: expect.stringContaining('within five minutes') })
})
