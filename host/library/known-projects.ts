// The projects that can be found without asking the user, and what they use.

import { basename, dirname, extname, join } from 'node:path'
import { isMissingFile, namesIn, parseJsonText } from '../storage/json-file'
import { readRegularText } from '../storage/regular-file'
import { AUTOMATIC_PROJECT_SUFFIX, automaticProjectPath, realPathOrNull, takeOf, webcamFilesOf } from '../media/recording-files'
import { isAnswering } from '../storage/answering-disks'
import { mediaFilesOfProject } from './project-media'
import { hasProjectExtension, readRecentProjects } from './recent-projects'
import { allRecordingsDirs, PROJECTS_DIR_NAME } from './recordings-folder'
import { readTakeUses } from './take-uses'

/** All projects that are known, whether they can be reached or not, also those that recordings keep by themselves. */
export async function knownProjects(): Promise<string[]> {
  const found = new Set(await readRecentProjects())
  for (const folder of await allRecordingsDirs()) {
    for (const name of await namesIn(folder)) if (takeOf(name) && name.endsWith(AUTOMATIC_PROJECT_SUFFIX)) found.add(join(folder, name))
    const projects = join(folder, PROJECTS_DIR_NAME)
    for (const name of await namesIn(projects)) {
      if (hasProjectExtension(name) || extname(name).toLowerCase() === '.json') found.add(join(projects, name))
    }
  }
  return [...found]
}

/** Whether a project that once used the file, or may, still does. One on a missing disk may. */
async function usesFile(project: string, videoPath: string, isNoted: boolean): Promise<boolean> {
  const take = takeOf(videoPath)
  if (!(await isAnswering(dirname(project)))) return isNoted
  try {
    const files = mediaFilesOfProject(parseJsonText(await readRegularText(project)))
    // The folder may have moved since; a take's name is like no other.
    return files.some((file) => (take ? takeOf(file) === take : file === videoPath))
  } catch (error) {
    return isNoted && !(isMissingFile(error) && (await realPathOrNull(dirname(project))))
  }
}

/** The projects that would lack something without this recording, also those that other recordings keep by themselves. */
export async function projectsUsing(videoPath: string): Promise<string[]> {
  const notes = await Promise.all([videoPath, ...(await webcamFilesOf(videoPath))].map(readTakeUses))
  const noted = new Set(notes.flatMap((projects) => projects ?? []))
  const found: string[] = []
  for (const project of new Set([...(await knownProjects()), ...noted])) {
    const isItsOwn = basename(project) === basename(automaticProjectPath(videoPath))
    if (!isItsOwn && (await usesFile(project, videoPath, noted.has(project)))) found.push(project)
  }
  return found
}
