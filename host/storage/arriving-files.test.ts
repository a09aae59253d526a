/*
 * Checks that half-written files are cleaned up when a save fails or its application is killed.
 * Real saves run into a temporary folder outside the user data, where they are noted. `breakOff`
 * then turns a finished save back into an interrupted one, and `removeNotedFiles` plays the next
 * start. What counts afterwards is which files and which notes remain. The tests share `outside`
 * and `folder`, made anew for each, and the notes folder, which has to be empty before `breakOff`
 * runs.
 */
import { userDataDir } from '../../testing/own-user-data'
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeNotedFiles } from './arriving-files'
import { writeIntoPlace } from '../export/into-place'
import { writeWhole } from './json-file'

const notesDir = join(userDataDir, 'arriving')
const notes = () => (existsSync(notesDir) ? readdirSync(notesDir) : [])
/**
 * `spawnSync` returns once the program has exited, so this number belongs to a process that is
 * gone.
 */
const ended = spawnSync('true').pid

let outside = ''
let folder = ''
beforeEach(() => {
  outside = mkdtempSync(join(tmpdir(), 'tavrix-arriving-'))
  folder = join(outside, 'disk')
  mkdirSync(folder)
})
afterEach(() => {
  for (const path of [outside, notesDir]) rmSync(path, { recursive: true, force: true })
})

/** Leaves what a save leaves whose application was killed in its middle: the part, and its note with the process that is gone. */
async function breakOff(write: (path: string, write: (arriving: string) => Promise<void>) => Promise<void>, target: string, changes: object = { process: ended }): Promise<string> {
  let part = ''
  let note = ''
  // The save runs to its end, as its note and the name of its part can only be seen while it is
  // under way. Afterwards the target is renamed back to the part and the note is written again.
  // `changes` replaces the default as a whole: with `{}` the note keeps the mark of this running
  // process.
  await write(target, async (arriving) => {
    expect(existsSync(arriving)).toBe(false)
    note = readFileSync(join(notesDir, notes()[0]), 'utf8')
    part = arriving
    await writeFile(arriving, 'film')
  })
  expect(notes()).toEqual([])
  renameSync(target, part)
  writeFileSync(join(notesDir, 'note.json'), JSON.stringify({ ...JSON.parse(note), ...changes }))
  return part
}

// The film strip takes four bytes in UTF-8, so the long name has 60 × 4 + 4 = 244 bytes. Many file
// systems stop at 255, which leaves little room for a part's additions.
test.each([
  ['a film', writeIntoPlace, 'My film, the "last" one.mp4'],
  ['a film with a long name', writeIntoPlace, `${'🎬'.repeat(60)}.mp4`],
  ['a project', writeWhole, 'Project.tavrix'],
])('what a killed application has left of %s goes at the next start, once its disk is there', async (_what, write, name) => {
  const part = await breakOff(write, join(folder, name))
  writeFileSync(join(folder, 'other.mp4'), 'mine')
  // First the folder is missing, then it is there but empty. Both times the part cannot be found,
  // yet the note must outlast it, or the part would stay for good once the disk is back.
  renameSync(folder, `${folder} away`)
  await removeNotedFiles()
  // The place where a disk is mounted stays.
  mkdirSync(folder)
  await removeNotedFiles()
  expect(notes()).toHaveLength(1)
  rmSync(folder, { recursive: true })
  renameSync(`${folder} away`, folder)
  expect(existsSync(part)).toBe(true)
  await removeNotedFiles()
  expect(readdirSync(folder)).toEqual(['other.mp4'])
  expect(notes()).toEqual([])
})

test('what somebody still writes is left alone', async () => {
  // Age decides only where the process cannot be asked about: one hour keeps the part of another
  // machine, nine give it up. This run keeps its part even after nine hours, and a different
  // `started` loses it at once.
  for (const [who, changes, hours, isLeft] of [
    ['this run', {}, 9, true],
    ['an earlier run with the number of this one', { started: '1' }, 0, false],
    ['another machine', { machine: 'another', process: ended }, 1, true],
    ['another machine, given up', { machine: 'another' }, 9, false],
  ] as const) {
    const part = await breakOff(writeIntoPlace, join(folder, 'film.mp4'), changes)
    const changed = new Date(Date.now() - hours * 3_600_000)
    utimesSync(part, changed, changed)
    await removeNotedFiles()
    expect([existsSync(part), notes().length], who).toEqual([isLeft, Number(isLeft)])
    // A note that was left would break the next `breakOff`, which takes the first note it finds
    // and expects none after the save.
    rmSync(notesDir, { recursive: true })
  }
})

test('whatever stands in a note, nothing goes but a file on its way', async () => {
  const part = await breakOff(writeIntoPlace, join(folder, 'film.mp4'))
  const [note] = notes().map((name) => readFileSync(join(notesDir, name), 'utf8'))
  rmSync(part)
  // The last name is the part's without its leading dot: `+ 2` skips the separator and the dot,
  // while `+ 1` further down keeps the dot.
  const names = ['film.mp4', '.tavrix-partial-film.mp4', '.hidden', 'a.tmp', part.slice(folder.length + 2)]
  for (const name of names) writeFileSync(join(folder, name), 'mine')
  // A folder now bears the part's name. That name passes the check, but `unlink` doesn't remove
  // folders, so what is in it survives.
  const nested = join(part, 'folder')
  mkdirSync(nested, { recursive: true })
  const paths = [...names.map((name) => join(folder, name)), folder, part, nested, `${part}/../film.mp4`, `${part}\0`, '', '.', '/', 7, null, [part], {}]
  const texts = [...paths.map((path) => JSON.stringify({ ...JSON.parse(note), path })), note.slice(0, -9), '', 'null', '[]', '7']
  texts.forEach((text, index) => writeFileSync(join(notesDir, `${index}.json`), text))
  await removeNotedFiles()
  expect(readdirSync(folder).sort()).toEqual([...names, part.slice(folder.length + 1)].sort())
  expect(existsSync(nested)).toBe(true)
})

test('a save that fails leaves neither a part nor a note, and one that cannot be noted succeeds', async () => {
  const broken = async (arriving: string) => {
    await writeFile(arriving, 'fi')
    throw new Error('The disk is full')
  }
  for (const write of [writeIntoPlace, writeWhole]) {
    await expect(write(join(folder, 'film.mp4'), broken)).rejects.toThrow('full')
    // Here no part was ever made. The note may still go, because the folder is on the same disk as
    // before the save.
    await expect(write(join(folder, 'film.mp4'), () => Promise.reject(new Error('closed')))).rejects.toThrow('closed')
  }
  expect([...readdirSync(folder), ...notes()]).toEqual([])

  rmSync(notesDir, { recursive: true })
  // A file in place of the notes folder makes `mkdir` fail, so the saves go on with only a
  // warning, and the clean-up finds no list to read.
  writeFileSync(notesDir, 'in the way')
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  for (const write of [writeIntoPlace, writeWhole]) await write(join(folder, `${write.name}.mp4`), (arriving) => writeFile(arriving, 'film'))
  await removeNotedFiles()
  expect(readdirSync(folder).sort()).toEqual(['writeIntoPlace.mp4', 'writeWhole.mp4'])
  warn.mockRestore()
})
