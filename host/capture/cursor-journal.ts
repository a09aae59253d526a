// Cursor samples on disk while the recording still runs, so that a crash of the host loses only the last moments. The
// file is complete JSON after each write: new samples overwrite the closing brackets and end with them again.

import type { FileHandle } from 'node:fs/promises'
import { steadySync } from '../../native/x11-capture/steady-sync'
import type { CursorTelemetrySample } from '../../pages/model/cursor'
import { open, rm } from '../storage/answering-files'
import { writeAll } from '../storage/write-all'

export const CURSOR_TELEMETRY_VERSION = 2
const HEAD = `{\n  "version": ${CURSOR_TELEMETRY_VERSION},\n  "samples": [`
const TAIL = '\n  ]\n}'

const sampleText = (sample: CursorTelemetrySample) => `\n${JSON.stringify(sample, null, 2).replace(/^/gm, '    ')}`

export class CursorJournal {
  private end = Buffer.byteLength(HEAD)
  private writing: Promise<void> = Promise.resolve()
  private file: FileHandle | null = null
  private sync = () => {}
  /** Samples that found no room on the disk, for the next write. */
  private waiting: CursorTelemetrySample[] = []

  constructor(private readonly path: string) {}

  add(samples: CursorTelemetrySample[]): void {
    if (samples.length === 0) return
    this.waiting.push(...samples)
    this.writing = this.writing.then(() => this.write()).catch((error) => console.warn('Cursor samples could not be kept:', error))
  }

  private async write(): Promise<void> {
    const samples = this.waiting.splice(0)
    const isFirst = this.file === null || this.end === Buffer.byteLength(HEAD)
    const text = Buffer.from(`${isFirst ? '' : ','}${samples.map(sampleText).join(',')}`)
    try {
      if (!this.file) {
        // A link that somebody has put there would have its file written over.
        await rm(this.path, { force: true })
        this.file = await open(this.path, 'wx')
        this.sync = steadySync(this.file)
      }
      if (isFirst) await writeAll(this.file, Buffer.from(HEAD), 0)
      await writeAll(this.file, Buffer.concat([text, Buffer.from(TAIL)]), this.end)
      this.end += text.length
    } catch (error) {
      this.waiting.unshift(...samples)
      await this.cutBack()
      throw error
    }
    this.sync()
  }

  /** What reached a full disk is half a list. Where its last good end lay there is room for that end again. */
  private async cutBack(): Promise<void> {
    if (!this.file) return
    const isEmpty = this.end === Buffer.byteLength(HEAD)
    if (!isEmpty) await writeAll(this.file, Buffer.from(TAIL), this.end)
    await this.file.truncate(isEmpty ? 0 : this.end + TAIL.length)
  }

  async close(): Promise<void> {
    await this.writing
    await this.file?.close()
  }
}

/** The whole samples of a list that broke off, as after a cut of power. */
export function samplesOfBrokenText(text: string): unknown[] {
  return (text.match(/\{[^{}]*\}/g) ?? []).flatMap((sample) => {
    try {
      return [JSON.parse(sample) as unknown]
    } catch {
      return []
    }
  })
}
