// What belongs to a recording beside its edits, such as the words of its narration. It lies beside the recording and is
// deleted with it.

import type { SuccessResult } from '../../bridge/records'
import { errorText } from '../../bridge/error-text'
import { isJsonObject, readJson, SettingsFile, type JsonObject } from '../json-file'
import { narrationNotesPath } from '../media/recording-files'
import { toLocalPath } from '../paths'
import { whyNotWritten } from '../plain-failure'
import { requireNamedVideo } from './side-files'
import { noteEditedTake } from './take-uses'

/** By path: the changes of one file follow one another. */
const files = new Map<string, SettingsFile>()

function fileOf(video: string): SettingsFile {
  const path = narrationNotesPath(toLocalPath(video) ?? video)
  const file = files.get(path) ?? new SettingsFile(path)
  files.set(path, file)
  return file
}

/** A broken file counts as none; the next change keeps it under another name. */
export async function loadRecordingNotes(video: string): Promise<SuccessResult<{ notes?: JsonObject }>> {
  try {
    const file = fileOf(video)
    await file.whenWritten()
    const stored = await readJson(file.path)
    return { success: true, notes: typeof stored === 'object' && isJsonObject(stored.value) ? stored.value : {} }
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}

export async function saveRecordingNotes(video: string, notes: JsonObject): Promise<SuccessResult> {
  try {
    await requireNamedVideo(video)
    await fileOf(video).merge(notes)
    if (Object.values(notes).some((note) => note !== null)) void noteEditedTake(toLocalPath(video) ?? video)
    return { success: true }
  } catch (error) {
    return { success: false, error: whyNotWritten(error) }
  }
}
