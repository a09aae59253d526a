/*
 * Runs the host's settings storage against the real disk: the app settings held in memory,
 * settings files that are changed in place, editor presets with their pictures, and the file
 * replacement below them. Most tests work in a temporary folder made for each, and list its names
 * to show that no temporary file stays behind and that a broken file is kept. Throughout, changes
 * made at once must all arrive, broken content is set aside before it is replaced, and what cannot
 * be read is never overwritten.
 */
import { userDataDir } from '../testing/own-user-data'
import { lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { PageChannels } from '../desktop/desktop'
import { eventually } from '../testing/eventually'
import { AppSettings } from './storage/app-settings'
import { useChannels } from './bridge'
import { EditorPresetFiles, registerEditorPresets } from './editor-presets'
import { approveNamedFile, isReadableMediaPath } from './media/approved-media'
import { replaceFile, SettingsFile } from './storage/json-file'

let folder = ''
let path = ''

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrix-settings-'))
  path = join(folder, 'settings.json')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const stored = () => JSON.parse(readFileSync(path, 'utf8'))
/**
 * Sorted, because the order in which a folder is listed is not promised.
 */
const names = () => readdirSync(folder).sort()

describe('app settings', () => {
  test('50 writes at once lose none, and plain keys may have any name', async () => {
    const settings = new AppSettings(path)
    for (let index = 0; index < 50; index += 1) settings.set(`key ${index}`, { index })
    // On a plain object this assignment would change the prototype and store no key. For the same
    // reason constructor has to read as null below and not as the inherited function.
    settings.set('__proto__', ['a', { b: 'line\nbreak' }])
    // A stored false must come back as false and not be taken for a missing value.
    settings.set('off', false)
    await settings.flush()
    const next = new AppSettings(path)
    expect(Array.from({ length: 50 }, (_, index) => next.get(`key ${index}`))).toEqual(Array.from({ length: 50 }, (_, index) => ({ index })))
    expect([next.get('__proto__'), next.get('off'), next.get('constructor')]).toEqual([['a', { b: 'line\nbreak' }], false, null])
    expect(readFileSync(path, 'utf8')).toBe(JSON.stringify(stored(), null, 2))
    expect(names()).toEqual(['settings.json'])
  })

  test('a later value wins over one that is being written, and a value without JSON form removes the key', async () => {
    const settings = new AppSettings(path)
    settings.set('theme', 'light')
    // Not awaited, so the first write is under way with light when dark arrives.
    const first = settings.flush()
    settings.set('theme', 'dark')
    settings.set('gone', 1)
    // undefined has no JSON form, so setting it takes the key away again.
    settings.set('gone', undefined)
    await Promise.all([first, settings.flush()])
    await settings.flush()
    expect(stored()).toEqual({ theme: 'dark' })
  })

  test('a process that ends in the middle of a write keeps its values', async () => {
    const settings = new AppSettings(path)
    settings.set('theme', 'dark')
    const underWay = settings.flush()
    settings.flushNow()
    // Read without an await in between, so flushNow must have written before it returned, whatever
    // the other write was doing.
    expect(stored()).toEqual({ theme: 'dark' })
    // Lets the earlier write finish before afterEach removes the folder.
    await underWay
  })

  test('what could not be written is tried again', async () => {
    const profile = join(folder, 'profile')
    const settings = new AppSettings(join(profile, 'settings.json'))
    settings.set('theme', 'dark')
    vi.spyOn(console, 'error').mockImplementation(() => {})
    // A file stands where the folder would have to be, so the write cannot succeed.
    writeFileSync(profile, 'in the way of the folder')
    // Resolves in spite of the failure. The second flush, with the obstacle gone, writes the value
    // without anybody setting it again.
    await settings.flush()
    rmSync(profile)
    await settings.flush()
    expect(JSON.parse(readFileSync(join(profile, 'settings.json'), 'utf8'))).toEqual({ theme: 'dark' })
  })

  test('reads a file with a byte-order mark', () => {
    // JSON.parse refuses a leading byte-order mark, so it has to be taken off before parsing.
    writeFileSync(path, '\uFEFF{"theme":"dark"}')
    expect(new AppSettings(path).get('theme')).toBe('dark')
  })

  test('a broken file reads as empty and is kept aside by the first write', async () => {
    writeFileSync(path, '{"presets": [1, 2')
    const settings = new AppSettings(path)
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    expect(settings.get('presets')).toBe(null)
    // Reading alone moves nothing; only the first write sets the broken file aside.
    expect(names()).toEqual(['settings.json'])
    settings.set('theme', 'dark')
    await settings.flush()
    expect(stored()).toEqual({ theme: 'dark' })
    const aside = names().find((name) => name.includes('broken'))!
    expect(readFileSync(join(folder, aside), 'utf8')).toBe('{"presets": [1, 2')
  })

  test('an unreadable file refuses writes and stays as it is', async () => {
    // A folder under the file's name exists but cannot be read as a file. That differs from broken
    // content: nothing may be moved or replaced, so set throws and the name stays as it was.
    mkdirSync(path)
    const settings = new AppSettings(path)
    vi.spyOn(console, 'error').mockImplementation(() => {})
    expect(settings.get('theme')).toBe(null)
    expect(() => settings.set('theme', 'dark')).toThrow()
    await settings.flush()
    expect(names()).toEqual(['settings.json'])
  })

  test('what still waits is written when the process has no time left, and a broken file is kept aside then, too', () => {
    writeFileSync(path, '{"presets": [1, 2')
    const settings = new AppSettings(path)
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    settings.set('theme', 'dark')
    // Synchronous, so setting the broken file aside and writing the new one both have to happen
    // without an await.
    settings.flushNow()
    expect(stored()).toEqual({ theme: 'dark' })
    expect(names().filter((name) => name.includes('broken'))).toHaveLength(1)
  })
})

describe('a shared settings file', () => {
  test('changes made at once all arrive', async () => {
    const file = new SettingsFile(path)
    // Each merge reads the file and writes it back. If two overlapped, the later write would lose
    // the key of the earlier and fewer than 50 would remain.
    await Promise.all(Array.from({ length: 50 }, (_, index) => file.merge({ [`key${index}`]: index })))
    expect(Object.keys(stored())).toHaveLength(50)
    expect((await file.read()).key49).toBe(49)
  })

  test('a broken file is kept aside; an unreadable one refuses the change', async () => {
    // Valid JSON, but a list and not an object, so it counts as broken too.
    writeFileSync(path, '[]')
    await new SettingsFile(path).merge({ microphoneEnabled: true })
    expect(stored()).toEqual({ microphoneEnabled: true })
    expect(names().some((name) => name.includes('broken'))).toBe(true)

    const folderInTheWay = join(folder, 'folder.json')
    mkdirSync(folderInTheWay)
    const blocked = new SettingsFile(folderInTheWay)
    expect(await blocked.read()).toEqual({})
    await expect(blocked.merge({ microphoneEnabled: true })).rejects.toThrow()
    // Asked twice, because a refused change must neither block the next one nor let it through.
    await expect(blocked.merge({ microphoneEnabled: true })).rejects.toThrow()
  })

  test('a write that fails leaves the old content and no temporary file', async () => {
    const file = new SettingsFile(path)
    await file.merge({ delay: 3 })
    // A BigInt has no JSON form, so the write fails while the content is being made.
    await expect(file.merge({ delay: 10n })).rejects.toThrow()
    expect([stored(), names()]).toEqual([{ delay: 3 }, ['settings.json']])
  })
})

test('presets keep an uploaded background once, for as long as one of them names it', async () => {
  const presets = new EditorPresetFiles(folder)
  const [sea, woods] = ['picture-sea', 'picture-woods'].map((name) => ({ name, content: `data:${name}` }))
  // The picture's name inside the snapshot is what ties a preset to its picture.
  const save = (id: string, picture: { name: string; content: string }) => presets.save(id, { id, snapshot: { wallpaper: picture.name } }, picture)
  const pictures = () => names().filter((name) => name.endsWith('.picture'))
  // All four are started together, and an id with slashes must not lead out of the folder. One
  // user of the sea picture is deleted while two still names it, so that picture has to stay.
  await Promise.all([save('a/../b', sea), save('two', sea), presets.delete('a/../b'), save('three', woods)])
  expect((await presets.list()).map((preset) => (preset as { id: string }).id).sort()).toEqual(['three', 'two'])
  expect([pictures(), await presets.readPicture(sea.name)]).toEqual([['picture-sea.picture', 'picture-woods.picture'], sea.content])
  // The last preset that names the sea goes, and its picture with it.
  await presets.delete('two')
  expect(pictures()).toEqual(['picture-woods.picture'])

  // One that cannot be read may name any picture.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // A folder named like a preset file cannot be read, so what it names is unknown. The woods
  // picture therefore stays although three, the only readable preset that named it, is deleted.
  mkdirSync(join(folder, 'unreadable.json'))
  await presets.delete('three')
  expect([await presets.list(), pictures()]).toEqual([[], ['picture-woods.picture']])
})

test('films that were chosen as backgrounds in an earlier run can be shown in this one', async () => {
  const films = ['sea.mp4', 'woods.mp4', 'other.mp4'].map((name) => join(userDataDir, name))
  for (const film of films) writeFileSync(film, 'film')
  const presets = new EditorPresetFiles(join(userDataDir, 'presets'))
  // A background may stand at the top of a preset or as the wallpaper of its snapshot; one film is
  // stored in each way.
  await presets.save('sea', { background: films[0], place: 1 })
  await presets.save('woods', { name: 'Woods', snapshot: { wallpaper: films[1] } })
  const register = () => () => {}
  // Channels that take handlers and do nothing with them, enough for registerEditorPresets to run
  // without a desktop.
  useChannels({ answer: register, listen: register, answerSync: register } as unknown as PageChannels)
  // Saving a preset approves nothing by itself. After registering, the two named films are
  // readable, while other.mp4 in the same folder is not, since no preset names it.
  expect(await Promise.all(films.map(isReadableMediaPath))).toEqual([false, false, false])
  registerEditorPresets((background) => approveNamedFile(background, 'project'))
  // Polled, because the presets are read from disk after registerEditorPresets has returned.
  await eventually(async () => expect(await Promise.all(films.map(isReadableMediaPath))).toEqual([true, true, false]))
})

test('a file is written under any name that the disk takes', async () => {
  // Each letter takes 3 bytes in UTF-8, so the name has 83 × 3 + 5 = 254 bytes. Many file systems
  // allow 255, which leaves no room for a temporary name made by adding to this one.
  const longest = join(folder, `${'न'.repeat(83)}.json`)
  await replaceFile(longest, 'long')
  expect(readFileSync(longest, 'utf8')).toBe('long')
})

test('settings are written behind a link that the user has made', async () => {
  const link = join(folder, 'link.json')
  symlinkSync(path, link)
  const change = async (write: (settings: AppSettings) => unknown) => {
    const settings = new AppSettings(link)
    settings.set('theme', 'dark')
    await write(settings)
  }
  // Every way of writing is tried, as each could replace the link itself by a plain file.
  for (const write of [
    () => change((settings) => settings.flush()),
    () => change((settings) => settings.flushNow()),
    () => new SettingsFile(link).merge({ theme: 'dark' }),
    () => replaceFile(link, '{"theme":"dark"}', { followsLink: true }),
  ]) {
    // Emptied before each round, so that the content checked below comes from this writer and not
    // from the one before.
    writeFileSync(path, '{}')
    await write()
    // lstat looks at the link and not at its target. The list of names also shows that no
    // temporary file is left beside either.
    expect([lstatSync(link).isSymbolicLink(), stored(), names()]).toEqual([true, { theme: 'dark' }, ['link.json', 'settings.json']])
  }
})
