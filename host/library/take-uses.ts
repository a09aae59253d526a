// Who needs a take is noted beside it, by whoever uses it. Nobody who clears up has to guess, wherever the projects lie
// and whichever disk is missing.

import { dirname } from 'node:path'
import { isJsonObject, isMissingFile, parseJsonText, writeJsonFile } from '../storage/json-file'
import { readRegularText } from '../storage/regular-file'
import { realPathOrNull, takeUsesPath } from '../media/recording-files'
import { isAnswering } from '../storage/answering-disks'
import { filesOfSameName, mediaFilesOfProject } from './project-media'

/** The projects that were noted; null without a note. */
export async function readTakeUses(file: string): Promise<string[] | null> {
  const path = takeUsesPath(file)
  if (!path) return null
  try {
    const note = parseJsonText(await readRegularText(path))
    const projects = isJsonObject(note) && Array.isArray(note.projects) ? note.projects : []
    return projects.filter((project) => typeof project === 'string')
  } catch (error) {
    // One that cannot be read says still that somebody needs the take.
    return isMissingFile(error) ? null : []
  }
}

async function noteUse(file: string, projectPath: string | null): Promise<void> {
  const real = (await isAnswering(dirname(file))) && (await realPathOrNull(file))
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
  for (const file of new Set(mediaFilesOfProject(document))) {
    for (const path of [file, ...(await filesOfSameName(file, projectPath))]) await noteUse(path, projectPath).catch(tellFailure)
  }
}

/**
 * The same for a project on disk. False when it does not say what it uses: it is broken, or may lie on a disk that is
 * missing now.
 */
export async function noteUsesOfFile(projectPath: string): Promise<boolean> {
  if (!(await isAnswering(dirname(projectPath)))) return false
  try {
    await noteTakeUses(projectPath, parseJsonText(await readRegularText(projectPath)))
    return true
  } catch (error) {
    return isMissingFile(error) && (await realPathOrNull(dirname(projectPath))) !== null
  }
}

/** Notes that somebody has worked on the take in another way than in a project, as on the text of its narration. */
export const noteEditedTake = (videoPath: string): Promise<void> => noteUse(videoPath, null).catch(tellFailure)
