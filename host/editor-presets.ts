// The looks that the user has named and the backgrounds brought along: a file for each, and one for each uploaded picture
// that they name.

import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { appApiOperations } from '../bridge/operations'
import { handle } from './bridge'
import { USER_DATA_DIR } from './storage/folders'
import { isJsonObject, namesIn, parseJsonText, replaceFile, writeJsonFile } from './storage/json-file'
import { makeQueue } from './storage/queue'

export class EditorPresetFiles {
  /** A deletion must not take the picture of a preset that is just being saved. */
  private readonly inTurn = makeQueue()

  constructor(private readonly folder: string) {}

  /** One that cannot be read is left out, and stays. */
  async list(): Promise<unknown[]> {
    const presets = await Promise.all((await this.names('.json')).map(async (name) => {
      try {
        return parseJsonText(await this.read(name))
      } catch (error) {
        console.warn('Failed to read a preset:', error)
        return null
      }
    }))
    return presets.filter((preset) => preset !== null)
  }

  /** The picture first: no preset ever names one that is not there. Its name says its content, so it is written only once. */
  save(id: string, preset: unknown, picture?: { name: string; content: string }): Promise<void> {
    return this.inTurn(async () => {
      if (picture && !existsSync(this.picturePath(picture.name))) await replaceFile(this.picturePath(picture.name), picture.content)
      await writeJsonFile(this.presetPath(id), preset, { followsLink: true })
    })
  }

  delete(id: string): Promise<void> {
    return this.inTurn(async () => {
      await rm(this.presetPath(id), { force: true })
      await this.removeUnnamedPictures().catch((error) => console.warn('Failed to remove the background of a preset:', error))
    })
  }

  readPicture(name: string): Promise<string> {
    return readFile(this.picturePath(name), 'utf8')
  }

  /** Any text may be an id. */
  private presetPath(id: string): string {
    return join(this.folder, `${createHash('sha256').update(id).digest('hex')}.json`)
  }

  private picturePath(name: string): string {
    return join(this.folder, `${name}.picture`)
  }

  /** A preset that cannot be read may name any of them: then all stay. */
  private async removeUnnamedPictures(): Promise<void> {
    const presets = await Promise.all((await this.names('.json')).map((name) => this.read(name)))
    for (const picture of await this.names('.picture')) {
      if (!presets.some((text) => text.includes(picture.slice(0, -'.picture'.length)))) await rm(join(this.folder, picture), { force: true })
    }
  }

  private read(name: string): Promise<string> {
    return readFile(join(this.folder, name), 'utf8')
  }

  private async names(ending: string): Promise<string[]> {
    return (await namesIn(this.folder)).filter((name) => name.endsWith(ending))
  }
}

const backgroundsIn = (record: unknown): string[] =>
  (isJsonObject(record) ? [record.background, isJsonObject(record.snapshot) ? record.snapshot.wallpaper : null] : []).filter((background) => typeof background === 'string')

/** Films stay where the user has them: `approve` lets the pages of this run show those that were chosen in an earlier one. */
export function registerEditorPresets(approve: (path: string) => Promise<unknown>): void {
  const files = new EditorPresetFiles(join(USER_DATA_DIR, 'presets'))
  const list = async () => {
    const records = await files.list()
    await Promise.all(records.flatMap(backgroundsIn).map(approve))
    return records
  }
  // The next recording may begin with one before any page has asked for the list.
  void list().catch((error) => console.warn('Failed to read the backgrounds that are kept:', error))
  handle(appApiOperations.listEditorPresets, list)
  handle(appApiOperations.saveEditorPreset, (_page, id, preset, picture) => files.save(id, preset, picture))
  handle(appApiOperations.deleteEditorPreset, (_page, id) => files.delete(id))
  handle(appApiOperations.readPresetPicture, (_page, name) => files.readPicture(name))
}
