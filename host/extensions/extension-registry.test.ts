/*
 * Runs the extension registry and the file lookup against real folders on disk. Each test gets a
 * temporary folder of its own, which holds the user's data, the built-in extensions and the
 * sources to install from. The tests write extensions there, let the registry read, install or
 * remove them, and then compare its answers with what lies on disk. Since the registry keeps its
 * list in memory and the chosen states in a file, some checks ask the registry and others read the
 * file directly.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findFileInside } from './extension-manifest'
import { ExtensionRegistry } from './extension-registry'

let folder = ''
let registry: ExtensionRegistry

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrix-extensions-'))
  // Neither folder exists yet. Discovery creates the user's one and takes a built-in folder that
  // cannot be read as empty.
  registry = new ExtensionRegistry(join(folder, 'data'), join(folder, 'builtin'))
  // Refused manifests and failed installs write to the console, which the tests bring about on
  // purpose.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * A manifest that passes every check. The tests spread it and change one field or a few, so that a
 * refusal can be traced to that change.
 */
const marker = { id: 'marker', name: 'Marker', version: '1', main: 'main.js', permissions: ['render'] }

/** Writes an extension to a place in the test's folder. */
function put(place: string, manifest: unknown, files: Record<string, string> = { 'main.js': 'export const activate = () => {}' }): string {
  const path = join(folder, place)
  mkdirSync(path, { recursive: true })
  // Text is written as it stands, which lets a test put down broken JSON.
  const text = typeof manifest === 'string' ? manifest : JSON.stringify(manifest)
  // Passing an empty object for the files leaves only the manifest, and so an extension whose
  // script is missing. Files already in the place are not removed.
  for (const [name, content] of Object.entries({ 'tavrix-extension.json': text, ...files })) writeFileSync(join(path, name), content)
  return path
}

const own = (name: string) => `data/extensions/${name}`
const storedStates = () => JSON.parse(readFileSync(join(folder, 'data', 'extension-state.json'), 'utf8'))

// The folder is always called `here`, so an id of `here` shows that the manifest was replaced by a
// placeholder named after the folder. Unknown permissions such as `fly` and 7 are dropped one by
// one, and a permission text that is no list gives none. An empty version passes, a number does
// not.
test.each<[string, unknown, { manifest?: object; status?: string; error?: string }]>([
  ['a whole one', { ...marker, id: 'my.ext_1-a', permissions: ['render', 'fly', 7, 'ui'], contributes: [1] }, { manifest: { id: 'my.ext_1-a', permissions: ['render', 'ui'] }, status: 'installed' }],
  ['one without a version or list', { ...marker, version: '', permissions: 'ui' }, { manifest: { id: 'marker', permissions: [] }, status: 'installed' }],
  ['an id that begins with a dot', { ...marker, id: '.marker' }, { manifest: { id: 'here', description: 'Invalid manifest' }, error: 'Invalid or incomplete manifest' }],
  ['a number for the version', { ...marker, version: 2 }, { error: 'Invalid or incomplete manifest' }],
  ['a script above the folder', { ...marker, main: '../main.js' }, { error: 'Invalid or incomplete manifest' }],
  ['a script from the root', { ...marker, main: '/etc/hostname' }, { error: 'Invalid or incomplete manifest' }],
  ['a script that is not there', { ...marker, main: 'gone.js' }, { manifest: { name: 'Marker' }, error: 'Entry file not found: gone.js' }],
  ['text that is no JSON', '{', { manifest: { id: 'here', description: 'Failed to load' }, status: 'error' }],
])('reads %s', async (_name, manifest, expected) => {
  put(own('here'), manifest)
  // The spread comes after `status`, so a row without a status expects an error. The manifest is
  // set last, because the row's own partial one would otherwise have to match exactly.
  expect(await registry.discover()).toEqual([expect.objectContaining({
    status: 'error', builtin: false, ...expected, manifest: expect.objectContaining(expected.manifest ?? {}),
  })])
})

test('runs what is built in until the user decides otherwise, and prefers what the user has installed', async () => {
  put('builtin/ripple', { ...marker, id: 'ripple' })
  put('builtin/marker', marker)
  put(own('marker'), { ...marker, name: 'Mine' })
  // Shares the id `marker` with the folder above. The folder named after its id is sorted last and
  // so overwrites this one in the map, which is why `Mine` wins over `Older`.
  put(own('older-marker'), { ...marker, name: 'Older' })
  // Holds both manifest names with different ids; the one looked for first decides.
  put(own('both'), { ...marker, id: 'both', name: 'New' }, { 'main.js': '', 'kestova-extension.json': JSON.stringify({ ...marker, id: 'old' }) })
  // A link is not followed when folders are scanned. Otherwise `ripple` would show up a second
  // time, as the user's own, and hide the built-in one.
  symlinkSync(join(folder, 'builtin', 'ripple'), join(folder, own('link')))
  const shown = async () => Object.fromEntries((await registry.discover()).map(({ manifest, status, builtin }) => [manifest.id, [manifest.name, status, builtin]]))
  expect(await shown()).toEqual({ ripple: ['Marker', 'active', true], marker: ['Mine', 'installed', false], both: ['New', 'installed', false] })

  // The three calls may start together because the registry queues them. The unknown id answers
  // false and leaves no entry in the state file.
  expect(await Promise.all([registry.setStatus('ripple', 'disabled'), registry.setStatus('marker', 'active'), registry.setStatus('gone', 'active')])).toEqual([true, true, false])
  // Discovery builds its entries anew, so these states can only have come from the file.
  expect(await shown()).toMatchObject({ ripple: ['Marker', 'disabled', true], marker: ['Mine', 'active', false] })
  expect(storedStates()).toEqual({ ripple: 'disabled', marker: 'active' })

  expect(await registry.uninstall('ripple')).toBe(false)
  expect(await registry.uninstall('both')).toBe(true)
  expect([existsSync(join(folder, 'builtin/ripple')), existsSync(join(folder, own('both')))]).toEqual([true, false])
})

test('a new version takes the place of the old one as a whole, and one that is of no use leaves it there', async () => {
  // Only this version has `old.png`, so its absence later proves that the folder was replaced and
  // not merged.
  const first = put('first', marker, { 'main.js': 'first', 'old.png': '' })
  expect(await registry.install(first)).toMatchObject({ success: true, extension: { status: 'installed', builtin: false, path: join(folder, own('marker')) } })
  // An install stores `installed`, so a state of `active` further down shows that the refused ones
  // changed nothing.
  await registry.setStatus('marker', 'active')
  const installed = () => readdirSync(join(folder, own('marker'))).sort()

  const noManifest = 'Invalid extension: missing or invalid tavrix-extension.json in'
  // The first has a usable manifest, so the missing script is named. Broken JSON and a folder
  // without a manifest both get the general reason, with the path of the source.
  const refusals: [string, string][] = [
    [put('no-script', marker, {}), 'Entry file not found: main.js'],
    [put('no-json', '{'), `${noManifest} ${join(folder, 'no-json')}`],
    [folder, `${noManifest} ${folder}`],
  ]
  for (const [source, reason] of refusals) expect(await registry.install(source)).toEqual({ success: false, reason })
  // What cannot be copied: a folder into itself.
  expect(await registry.install(put('data', marker))).toMatchObject({ success: false })
  expect(installed()).toEqual(['main.js', 'old.png', 'tavrix-extension.json'])
  expect(registry.get('marker')?.status).toBe('active')

  expect(await registry.install(put('second', marker, { 'main.js': 'second' }))).toMatchObject({ success: true })
  expect(installed()).toEqual(['main.js', 'tavrix-extension.json'])
  // Its own folder is a source like any other.
  expect(await registry.install(join(folder, own('marker')))).toMatchObject({ success: true })
  // The source is copied to the workshop before the installed folder is moved away, so the files
  // survive being their own replacement.
  expect(readFileSync(join(folder, own('marker'), 'main.js'), 'utf8')).toBe('second')
  // The earlier `active` is gone: a new version has to be switched on again.
  expect(storedStates()).toEqual({ marker: 'installed' })
  expect(existsSync(join(folder, 'data/extension-installs'))).toBe(false)
})

test('an extension has no files but those in its own folder', async () => {
  const path = put('marker', marker, { 'main.js': '', 'a b.png': '' })
  writeFileSync(join(folder, 'secret.txt'), '')
  mkdirSync(join(path, 'pictures'))
  // Link targets count from the link's own folder, so this one leads out of the extension and the
  // next one stays inside.
  symlinkSync('../secret.txt', join(path, 'link.txt'))
  symlinkSync('main.js', join(path, 'inner.js'))
  const found = await Promise.all(['a b.png', './inner.js', '../secret.txt', 'link.txt', join(folder, 'secret.txt'), 'pictures', 'gone', 'a\0'].map((name) => findFileInside(path, name)))
  // The answer is the real path, which is why `inner.js` comes back as `main.js`. `pictures` lies
  // inside but is a folder, so it gives null too.
  expect(found.map((file) => file?.slice(path.length) ?? null)).toEqual(['/a b.png', '/main.js', null, null, null, null, null, null])
})
