import { userDataDir } from '../../testing/own-user-data'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { makersKey, makeZip, signByMaker, startDownloadServer } from '../../testing/download-server'
import { version } from '../../package.json'
import { downloadBrowserExtension, getBrowserExtensionState, refreshDownloadedExtension } from './browser-extension-download'

vi.mock('node:fs/promises', async (load) => {
  const files = await load<typeof import('node:fs/promises')>()
  return { ...files, rename: vi.fn(files.rename) }
})
vi.mock('../storage/folders', async (load) => ({ ...await load<object>(), APP_ROOT: process.env.TAVRIX_USER_DATA_DIR }))

const server = await startDownloadServer()
afterAll(() => server.close())

const downloads = join(userDataDir, 'Downloads')
const folder = join(downloads, 'wrenlow-extension')
const exactRelease = `/${version}/wrenlow-extension.zip`
const extension = (number: string) => makeZip({ 'manifest.json': JSON.stringify({ version: number }), 'code.js': number })
const installed = () => readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'))

beforeEach(() => {
  vi.stubEnv('TAVRIX_CDN_BASE', `${server.url}//`)
  vi.stubEnv('TAVRIX_DOWNLOADS_DIR', downloads)
  server.files.clear()
  rmSync(downloads, { recursive: true, force: true })
  rmSync(join(userDataDir, 'extension-install.json'), { force: true })
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'manifest.json'), '{"version":"0.9"}')
  writeFileSync(join(userDataDir, 'release-key.pem'), makersKey)
})

test('a whole, signed archive takes the place of the old copy; the next start leaves it alone', async () => {
  mkdirSync(join(userDataDir, 'chrome-extension'))
  writeFileSync(join(userDataDir, 'chrome-extension', 'manifest.json'), '{}')
  server.publish(exactRelease, extension('1.0'))
  expect(await refreshDownloadedExtension()).toEqual({ ok: true, path: folder, version: '1.0', movedFromLegacy: true })
  expect(installed()).toEqual(['1.0', '{"version":"1.0"}'])
  expect(readdirSync(downloads)).toEqual(['wrenlow-extension'])
  expect(await refreshDownloadedExtension()).toEqual({ ok: true, skipped: true })
})

const signed = (archive: Buffer) => () => server.publish(exactRelease, archive)
test.each([
  ['of somebody else', () => void server.files.set(exactRelease, extension('6.6')).set(`${exactRelease}.sig`, Buffer.alloc(64)), /signature/],
  ['with another archive’s signature', () => void server.files.set(exactRelease, extension('6.6')).set(`${exactRelease}.sig`, signByMaker(extension('1.0'))), /signature/],
  ['without a signature', () => void server.files.set(exactRelease, extension('6.6')), /signature/],
  ['for a build without a key', () => {
    rmSync(join(userDataDir, 'release-key.pem'))
    server.publish(exactRelease, extension('1.0'))
  }, /no key/],
  ['that is a web page', signed(Buffer.from('<html>')), /not a zip/],
  ['that breaks off', signed(extension('1.0').subarray(0, 60)), /unpacked/],
  ['without a manifest', signed(makeZip({ 'readme.txt': 'Hello' })), /no manifest\.json/],
  ['that nobody has published', () => {}, /The download server answered 404/],
  ['of a build that knows no server', () => void vi.stubEnv('TAVRIX_CDN_BASE', ''), /does not know where/],
])('an archive %s changes nothing', async (_what, offer, error) => {
  offer()
  expect(await downloadBrowserExtension()).toEqual({ ok: false, error: expect.stringMatching(error) })
  expect(installed()).toEqual(['{"version":"0.9"}'])
  expect(readdirSync(downloads)).toEqual(['wrenlow-extension'])
})

test('the old copy comes back when the new one cannot take its place', async () => {
  server.publish(exactRelease, extension('1.0'))
  const move = vi.mocked(rename).getMockImplementation()!
  vi.mocked(rename).mockImplementation((from, to) => to === folder && String(from).endsWith('.incoming')
    ? Promise.reject(new Error('The folder is in use')) : move(from, to))
  expect(await downloadBrowserExtension()).toEqual({ ok: false, error: 'The folder is in use' })
  vi.mocked(rename).mockImplementation(move)
  expect(installed()).toEqual(['{"version":"0.9"}'])
  expect(readdirSync(downloads)).toEqual(['wrenlow-extension'])
})

test('without one for this release a tester gets the latest, a start keeps what there is', async () => {
  server.files.set('/latest/extension.json', JSON.stringify({ version: '2.0', zipUrl: `${server.url}/elsewhere.zip?from=latest` }))
  server.files.set('/elsewhere.zip?from=latest', extension('2.0')).set('/elsewhere.zip.sig?from=latest', signByMaker(extension('2.0')))
  expect(await refreshDownloadedExtension()).toEqual({ ok: false, error: `No extension is published for Tavrix ${version}.` })
  expect(await getBrowserExtensionState()).toEqual({ installedPath: folder, installedVersion: '0.9', availableVersion: '2.0' })
  server.files.set('/latest/extension.json', server.files.get('/latest/extension.json') + ' '.repeat(1024 ** 2))
  expect(await getBrowserExtensionState()).toMatchObject({ availableVersion: null })
  server.files.set('/latest/extension.json', JSON.stringify({ version: '2.0', zipUrl: `${server.url}/elsewhere.zip?from=latest` }))
  // Two at once, as from two windows.
  const answers = await Promise.all([downloadBrowserExtension(), downloadBrowserExtension()])
  expect(answers.map((answer) => answer.ok && answer.version)).toEqual(['2.0', '2.0'])
  expect(installed()).toEqual(['2.0', '{"version":"2.0"}'])
})
