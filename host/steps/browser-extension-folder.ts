// The companion extension for testers: an unpacked copy in the Downloads folder, from where the browser runs it.

import { join } from 'node:path'
import { getDownloadsFolder } from '../storage/chosen-path'
import { readRecord } from '../storage/json-file'

export async function getBrowserExtensionDir(): Promise<string> {
  return join(process.env.TAVRIX_DOWNLOADS_DIR || await getDownloadsFolder(), 'wrenlow-extension')
}

async function readText(path: string, field: string): Promise<string | null> {
  const value = (await readRecord(path))[field]
  return typeof value === 'string' && value ? value : null
}

/** Null when the folder holds no extension. */
export const readExtensionVersion = (folder: string) => readText(join(folder, 'manifest.json'), 'version')
export const readDiskBuildId = (folder: string) => readText(join(folder, 'wl-build.json'), 'buildId')
