// Small JSON files in the user-data folder: written whole, through a temporary file, so that a crash or a full
// disk leaves the old content; never wiped because they could not be read.

import { randomUUID } from 'node:crypto'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'

export type JsonObject = Record<string, unknown>

/** Parses JSON that may begin with a byte-order mark. */
export function parseJsonText(text: string): unknown {
  return JSON.parse(text.charCodeAt(0) === 0xfeff ? text.slice(1) : text)
}

export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function isMissingFile(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'ENOENT'
}

/** Replaces a file in one step: readers see the old content or the new, never a part. */
export async function replaceFile(
  path: string, content: string | Uint8Array | readonly Uint8Array[], { mode }: { mode?: number } = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const temporary = join(dirname(path), `.${basename(path)}.${randomUUID()}.tmp`)
  try {
    await writeFile(temporary, content as string | Uint8Array | Iterable<Uint8Array>, { mode })
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

export function writeJsonFile(path: string, value: unknown): Promise<void> {
  return replaceFile(path, JSON.stringify(value, null, 2))
}

/** The name under which a file that cannot be parsed is kept, so that its content can still be rescued. */
export function brokenFileName(path: string, now = new Date()): string {
  return `${path}.broken-${now.toISOString().replace(/[:.]/g, '-')}`
}

/**
 * A settings file that holds one JSON object. Changes are made one after another, each on what the one before
 * left, so that several parts of the host can keep their keys in the same file.
 */
export class SettingsFile {
  readonly path: string
  private lastChange: Promise<unknown> = Promise.resolve()

  constructor(path: string) {
    this.path = path
  }

  /** The stored object; empty when there is none or it cannot be read. */
  async read(): Promise<JsonObject> {
    await this.lastChange.catch(() => {})
    try {
      const content = parseJsonText(await readFile(this.path, 'utf8'))
      return isJsonObject(content) ? content : {}
    } catch {
      return {}
    }
  }

  /** Lays the fields over the stored ones; `undefined` removes one. Rejects when the file is there but unreadable. */
  merge(fields: JsonObject): Promise<void> {
    return this.change((stored) => ({ ...stored, ...fields }))
  }

  change(edit: (stored: JsonObject) => JsonObject): Promise<void> {
    const change = this.lastChange.catch(() => {}).then(async () => {
      await writeJsonFile(this.path, edit(await this.readForChange()))
    })
    this.lastChange = change
    return change
  }

  private async readForChange(): Promise<JsonObject> {
    let text: string
    try {
      text = await readFile(this.path, 'utf8')
    } catch (error) {
      if (isMissingFile(error)) return {}
      throw error
    }
    try {
      const content = parseJsonText(text)
      if (isJsonObject(content)) return content
    } catch {
      // Falls through: kept beside the new file.
    }
    await rename(this.path, brokenFileName(this.path))
    return {}
  }
}
