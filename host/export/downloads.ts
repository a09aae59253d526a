// For an agent, who answers no dialog: what it saves goes to the folder for downloads.

import { basename, join, parse } from 'node:path'
import { open, rm, stat } from '../storage/answering-files'
import { getDownloadsFolder, numberedName } from '../storage/chosen-path'

/**
 * An empty file of this name, or of the next that is free: until the film is there, nobody else takes the place. Nobody has been
 * asked about the name, and where there is no folder for downloads it lies in the user's own: only a film's will do.
 */
async function reserveInDownloads(fileName: string): Promise<string> {
  const folder = await getDownloadsFolder()
  const { name, ext } = parse(basename(/\.(mp4|gif)$/i.test(fileName) ? fileName : `${fileName}.mp4`))
  for (let copy = 1; ; copy++) {
    const path = join(folder, numberedName(name, copy) + ext)
    try {
      await (await open(path, 'wx')).close()
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

export async function deliverToDownloads<Result>(fileName: string, deliver: (target: string) => Promise<Result>): Promise<Result> {
  const target = await reserveInDownloads(fileName)
  try {
    return await deliver(target)
  } catch (error) {
    // Not a film that has arrived before something else failed.
    if ((await stat(target)).size === 0) await rm(target)
    throw error
  }
}
