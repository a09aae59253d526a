// Who needs a take is noted beside it, by whoever uses it. Nobody who clears up has to guess, wherever the projects lie
// and whichever disk is missing.

import { readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isJsonObject, isMissingFile, parseJsonText, writeJsonFile } from '../json-file'
import { realPathOrNull } from '../media/recording-files'
import { mediaFilesOfProject } from './project-media'

/** Null for files that no recorder has named. */
function takeUsesPath(path: string): string | null {
  const take = /^recording-\d{13}(?!\d)/.exec(basename(path))
  return take && join(dirname(path), `${take[0]}.used-by.json`)
}

/** The projects that were noted; null without a note. */
export async function readTakeUses(file: string): Promise<string[] | null> {
  const path = takeUsesPath(file)
  if (!path) return null
  try {
    const note = parseJsonText(await readFile(path, 'utf8'))
    const projects = isJsonObject(note) && Array.isArray(note.projects) ? note.projects : []
    return projects.filter((project) => typeof project === 'string')
  } catch (error) {
    // One that cannot be read says still that somebody needs the take.
    return isMissingFile(error) ? null : []
  }
}

async function noteUse(file: string, projectPath: string | null): Promise<void> {
  const real = await realPathOrNull(file)
  const path = real && takeUsesPath(real)
  if (!path) return
  const noted = await readTakeUses(real)
  if (noted && (!projectPath || noted.includes(projectPath))) return
  await writeJsonFile(path, { version: 1, projects: [...(noted ?? []), ...(projectPath ? [projectPath] : [])] })
}

const tellFailure = (error: unknown) => console.warn('The use of a take could not be noted beside it:', error)

/**
 * Notes beside each take that the project uses, as recording, clip, sound or camera, that it is needed. To be called
 * whenever a project is opened or saved, also the one that a recording keeps by itself; never rejects.
 */
export async function noteTakeUses(projectPath: string, document: unknown): Promise<void> {
  // What a recording's own project holds is no use of it before somebody has changed something.
  if (isJsonObject(document) && document.edited === false) return
  for (const file of new Set(mediaFilesOfProject(document))) await noteUse(file, projectPath).catch(tellFailure)
}

/** Notes that somebody has worked on the take in another way than in a project, as on the text of its narration. */
export const noteEditedTake = (videoPath: string): Promise<void> => noteUse(videoPath, null).catch(tellFailure)
