// The project files that were used last, newest first.

import { extname, join } from 'node:path'
import { USER_DATA_DIR } from '../storage/folders'
import { isJsonObject, readJson, writeJsonFile } from '../storage/json-file'
import { resolvePath } from '../storage/paths'
import { makeQueue } from '../storage/queue'
import { PROJECT_EXTENSIONS } from '../media/recording-files'
import { noteUsesOfFile } from './take-uses'

const RECENT_PROJECTS_PATH = join(USER_DATA_DIR, 'recent-projects.json')
const MAX_RECENT_PROJECTS = 16

const inTurn = makeQueue()

export const hasProjectExtension = (path: string) =>
  PROJECT_EXTENSIONS.some((extension) => extname(path).toLowerCase() === `.${extension}`)

/** Rejects while the list cannot be read. */
async function readList(): Promise<string[]> {
  const stored = await readJson(RECENT_PROJECTS_PATH)
  const paths = typeof stored === 'object' && isJsonObject(stored.value) && Array.isArray(stored.value.paths) ? stored.value.paths : []
  return paths.filter((path) => typeof path === 'string' && path.trim() !== '')
}

export const readRecentProjects = () => inTurn(readList)

/** Changes follow one another, each on what the one before left. */
export function changeRecentProjects(edit: (paths: string[]) => string[] | Promise<string[]>): Promise<void> {
  return inTurn(async () => {
    const paths = [...new Set((await edit(await readList())).map(resolvePath))]
    const kept = paths.slice(0, MAX_RECENT_PROJECTS)
    // Nobody would ask one that is forgotten what recordings it needs; until it has said so, it is not.
    for (const path of paths.slice(MAX_RECENT_PROJECTS)) if (!(await noteUsesOfFile(path))) kept.push(path)
    await writeJsonFile(RECENT_PROJECTS_PATH, { paths: kept }, { followsLink: true })
  })
}

export async function addRecentProject(path: string): Promise<void> {
  if (hasProjectExtension(path)) await changeRecentProjects((paths) => [path, ...paths])
}
