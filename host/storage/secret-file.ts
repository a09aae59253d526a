// Small records that only this user may read: encrypted, in files that nobody else can open.

import { readFile } from 'node:fs/promises'
import { isMissingFile, parsedOrNull, replaceFile } from './json-file'
import { getDesktop } from '../running-desktop'

export async function writeSecretFile(path: string, record: unknown): Promise<void> {
  await replaceFile(path, await getDesktop().system.encrypt(JSON.stringify(record)), { mode: 0o600, followsLink: true })
}

/** Null without a file, and while the system keeps the key locked. */
export async function readSecretFile(path: string): Promise<unknown> {
  const data = await readFile(path).catch((error) => {
    if (!isMissingFile(error)) console.warn(`${path} could not be read:`, error)
    return null
  })
  if (!data) return null
  const text = await getDesktop().system.decrypt(data).catch(() => null)
  if (text !== null) return parsedOrNull(text)
  // Earlier releases wrote plain text.
  const record = parsedOrNull(data.toString())
  if (record !== null) await writeSecretFile(path, record).catch((error) => console.warn(`${path} could not be encrypted:`, error))
  return record
}
