/*
 * Checks the notes that lie beside takes and say which projects need them. One project names takes
 * in each role, along with films of other names and a file that is gone, and the folder is then
 * searched for whatever was added. After that come the answers for a missing note, an empty one
 * and a broken one.
 */
import { userDataDir } from '../../testing/own-user-data'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { noteEditedTake, noteTakeUses, readTakeUses } from './take-uses'

const folder = join(userDataDir, 'recordings')
const at = (name: string) => join(folder, name)

test('a project leaves its name beside each take it uses, and none beside the films of the user', async () => {
  await mkdir(folder, { recursive: true })
  const [screen, camera, clip, sound, untouched] = [1, 2, 3, 4, 5].map((digit) => `recording-179883863190${digit}`)
  const files = [`${screen}.mp4`, `${camera}-webcam.mp4`, `${clip}.mp4`, `${sound}.mic.wav`, `${untouched}.mp4`, 'holiday.mp4', 'recording-20240512.mp4']
  for (const name of files) await writeFile(at(name), 'x')

  const project = {
    videoPath: at(files[0]),
    editor: {
      webcam: { sourcePath: `file://${at(files[1])}` },
      introOutro: { intro: { videoPath: at(files[2]) }, outro: { videoPath: at(files[5]) } },
      audioRegions: [{ audioPath: at(files[3]) }, { audioPath: at(files[6]) }, { audioPath: '/gone/recording-1798838631906.mic.wav' }],
    },
  }
  // The repeated name finds itself in the note and adds nothing, so two projects remain.
  for (const path of ['/Film.tavrix', '/Offer.tavrix', '/Film.tavrix']) await noteTakeUses(path, project)
  // With `edited: false` the call returns before it looks at any file, which leaves the fifth take
  // without a note.
  await noteTakeUses(`${at(files[4])}.project.json`, { videoPath: at(files[4]), editor: {}, edited: false })
  expect((await readdir(folder)).filter((name) => !files.includes(name)).sort())
    .toEqual([screen, camera, clip, sound].map((take) => `${take}.used-by.json`))
  expect(await readTakeUses(at(files[1]))).toEqual(['/Film.tavrix', '/Offer.tavrix'])

  // Null means that no note exists. After `noteEditedTake` there is one with an empty list:
  // needed, but by no project.
  expect(await readTakeUses(at(files[4]))).toBeNull()
  await noteEditedTake(at(files[4]))
  expect(await readTakeUses(at(files[4]))).toEqual([])
  // A note that exists is left as it is when no project is given, so both names survive.
  await noteEditedTake(at(files[0]))
  expect(JSON.parse(await readFile(at(`${screen}.used-by.json`), 'utf8')).projects).toHaveLength(2)
  // A broken note counts as an empty one and not as a missing one, so the take still passes as
  // needed.
  await writeFile(at(`${clip}.used-by.json`), '{')
  expect(await readTakeUses(at(files[2]))).toEqual([])
})
