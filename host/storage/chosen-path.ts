// What the user answers in a save dialog, and where such dialogs begin.

import { homedir } from 'node:os'
import { extname, join, parse } from 'node:path'
import { readFile, stat } from './answering-files'

const exists = (path: string) => stat(path).then(() => true, () => false)

/** A name as it is, then with a number, for whoever looks for a free one. */
export const numberedName = (name: string, copy: number) => (copy > 1 ? `${name} (${copy})` : name)

/** A name typed without one of these extensions gets the first. That never leads to a file which the dialog has not asked about. */
export async function withExtension(path: string, extensions: readonly string[]): Promise<string> {
  if (extensions.includes(extname(path).slice(1).toLowerCase())) return path
  for (let copy = 1; ; copy++) {
    const extended = `${numberedName(path, copy)}.${extensions[0]}`
    if (!(await exists(extended))) return extended
  }
}

/** A path for this name, or for the next that no file has. */
export async function freePath(folder: string, fileName: string): Promise<string> {
  const { name, ext } = parse(fileName)
  for (let copy = 1; ; copy++) {
    const path = join(folder, numberedName(name, copy) + ext)
    if (!(await exists(path))) return path
  }
}

/** The user's folder for downloads; on Linux it may have any name. */
export async function getDownloadsFolder(): Promise<string> {
  const home = homedir()
  const settings = await readFile(join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'), 'utf8').catch(() => '')
  const named = /^\s*XDG_DOWNLOAD_DIR="(.+)"/m.exec(settings)?.[1].replace(/^\$HOME/, home)
  for (const folder of [named, join(home, 'Downloads')]) if (folder && (await exists(folder))) return folder
  return home
}
