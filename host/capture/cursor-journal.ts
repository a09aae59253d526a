// Cursor samples on disk while the recording still runs, so that a crash of the host loses only the last moments. The
// file is complete JSON after each write: new samples overwrite the closing brackets and end with them again.

import { open, type FileHandle } from 'node:fs/promises'
import type { CursorTelemetrySample } from '../../bridge/records'

export const CURSOR_TELEMETRY_VERSION = 2
const HEAD = `{\n  "version": ${CURSOR_TELEMETRY_VERSION},\n  "samples": [`
const TAIL = '\n  ]\n}'

const sampleText = (sample: CursorTelemetrySample) => `\n${JSON.stringify(sample, null, 2).replace(/^/gm, '    ')}`

export class CursorJournal {
  private end = Buffer.byteLength(HEAD)
  private writing: Promise<void> = Promise.resolve()
  private file: FileHandle | null = null

  constructor(private readonly path: string) {}

  add(samples: CursorTelemetrySample[]): void {
    if (samples.length === 0) return
    const text = samples.map(sampleText).join(',')
    this.writing = this.writing.then(async () => {
      const isFirst = this.file === null
      this.file ??= await open(this.path, 'w')
      if (isFirst) await this.file.write(HEAD, 0)
      const added = Buffer.from(isFirst ? text : `,${text}`)
      await this.file.write(Buffer.concat([added, Buffer.from(TAIL)]), 0, null, this.end)
      this.end += added.length
    }).catch((error) => console.warn('Cursor samples could not be kept:', error))
  }

  async close(): Promise<void> {
    await this.writing
    await this.file?.close()
  }
}
