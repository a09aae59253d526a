// What belongs to a recording beside its edits, such as the words of its narration. It lies beside the recording and is
// deleted with it. Where nothing can be written there, it waits in the user-data folder.

import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { NotesSaveResult, SuccessResult } from '../../bridge/records'
import { errorText } from '../../bridge/error-text'
import { access, rm, writeFile } from '../storage/answering-files'
import { USER_DATA_DIR } from '../storage/folders'
import { isJsonObject, readJson, SettingsFile, writeJsonFile, type JsonObject } from '../storage/json-file'
import { basePath, narrationNotesPath, takeOf } from '../media/recording-files'
import { toLocalPath } from '../storage/paths'
import { whyNotWritten } from '../storage/plain-failure'
import { makeQueues } from '../storage/queue'
import { getProjectsDir } from './recordings-folder'
import { nameOfOtherVersion } from './save-project'
import { requireNamedVideo } from './side-files'
import { noteEditedTake } from './take-uses'

/** A disk may come back under another name; a take's is like no other. */
export const waitingNotesPath = (videoPath: string) =>
  join(USER_DATA_DIR, 'narration', `${createHash('sha1').update(takeOf(videoPath) ? basename(videoPath) : videoPath).digest('hex')}.json`)

/** By recording: what is done to its notes follows one another. */
const inTurn = makeQueues()

/** A broken file counts as none; the next change keeps it under another name. */
async function readNotes(path: string): Promise<JsonObject> {
  const stored = await readJson(path)
  return typeof stored === 'object' && isJsonObject(stored.value) ? stored.value : {}
}

/** `over`: what lay beside the recording when they were written. */
async function readWaitingNotes(videoPath: string): Promise<{ notes: JsonObject; over: JsonObject }> {
  const { notes, over } = await readNotes(waitingNotesPath(videoPath))
  return { notes: isJsonObject(notes) ? notes : {}, over: isJsonObject(over) ? over : {} }
}

export async function loadRecordingNotes(video: string): Promise<SuccessResult<{ notes?: JsonObject }>> {
  const videoPath = toLocalPath(video) ?? video
  try {
    return await inTurn(videoPath, async () => {
      const [beside, waiting] = [await readNotes(narrationNotesPath(videoPath)), await readWaitingNotes(videoPath)]
      return { success: true, notes: { ...beside, ...waiting.notes } }
    })
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null)

/** What somebody else has written meanwhile goes into a text file of its own, its words first. */
async function keepOthersNotes(videoPath: string, notes: JsonObject, known: JsonObject): Promise<string | undefined> {
  const beside = await readNotes(narrationNotesPath(videoPath))
  const others = Object.keys(notes).map((key) => ({ key, note: beside[key] ?? null }))
    .filter(({ key, note }) => note !== null && !isSame(note, known[key]) && !isSame(note, notes[key]))
  if (others.length === 0) return undefined
  const texts = others.map(({ note }) => [...(isJsonObject(note) && typeof note.script === 'string' ? [note.script] : []), JSON.stringify(note, null, 2)])
  const path = nameOfOtherVersion(join(await getProjectsDir(), `${basename(basePath(videoPath))} narration`), 'txt')
  await writeFile(path, texts.flat().join('\n\n'), { flag: 'wx' })
  return path
}

/** Answers where the version of somebody else lies now. */
async function writeBeside(videoPath: string, notes: JsonObject, known: JsonObject): Promise<string | undefined> {
  const path = narrationNotesPath(videoPath)
  // A missing disk's folder is not made anew, and where nothing can be written nothing has to be kept.
  await access(dirname(path), constants.W_OK)
  const keptVersion = await keepOthersNotes(videoPath, notes, known)
  await new SettingsFile(path, { followsLink: false }).merge(notes)
  return keptVersion
}

/** `known`: the notes as the page has last read or written them. */
export async function saveRecordingNotes(video: string, changed: JsonObject, known: JsonObject = {}): Promise<NotesSaveResult> {
  const videoPath = toLocalPath(video) ?? video
  try {
    await requireNamedVideo(video)
    return await inTurn(videoPath, async () => {
      const waiting = await readWaitingNotes(videoPath)
      const notes = { ...waiting.notes, ...changed }
      const over = { ...known, ...waiting.over }
      if (Object.values(changed).some((note) => note !== null)) void noteEditedTake(videoPath)
      try {
        const keptVersion = await writeBeside(videoPath, notes, over)
        await forgetWaitingNotes(videoPath)
        return { success: true, ...(keptVersion && { keptVersion }) }
      } catch (error) {
        console.warn('The narration of a recording cannot be stored beside it:', error)
        await writeJsonFile(waitingNotesPath(videoPath), { notes, over })
        return { success: true }
      }
    })
  } catch (error) {
    return { success: false, error: whyNotWritten(error) }
  }
}

export const forgetWaitingNotes = (videoPath: string) => rm(waitingNotesPath(videoPath), { force: true })
