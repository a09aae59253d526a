import { join } from 'node:path'
import { readdir, rm, stat } from '../storage/answering-files'
import { ARRIVING } from '../storage/arriving-files'
import { USER_DATA_DIR } from '../storage/folders'
import { timeIn } from '../storage/process-mark'
import { allRecordingsDirs, PROJECTS_DIR_NAME } from './recordings-folder'

/** A younger half-written file may be the work of another machine that shares the folder. */
const LEFT_BEHIND_AFTER_MS = 60 * 60 * 1000

/** Removes what writes left that were killed on their way. */
export async function removeLeftoverFiles(): Promise<void> {
  const kept = await readdir(USER_DATA_DIR, { withFileTypes: true }).catch(() => [])
  const folders = new Set([
    USER_DATA_DIR, ...kept.filter((entry) => entry.isDirectory()).map(({ name }) => join(USER_DATA_DIR, name)),
    ...(await allRecordingsDirs()).flatMap((folder) => [folder, join(folder, PROJECTS_DIR_NAME)]),
  ])
  for (const folder of folders) {
    const names = (await readdir(folder).catch(() => [])).filter((name) => ARRIVING.test(name))
    const now = names.length > 0 ? await timeIn(folder) : 0
    for (const name of names) {
      const path = join(folder, name)
      const status = await stat(path).catch(() => null)
      if (status && now - status.mtimeMs > LEFT_BEHIND_AFTER_MS) await rm(path, { force: true }).catch(() => {})
    }
  }
}
