// What pages keep across windows and starts: theme, language, editor preferences, presets. A slider may write 60
// times a second while presets with pictures make the file several megabytes long. So the settings live in memory,
// each with its JSON text ready; changes that follow each other closely are written together.

import { readFileSync, renameSync } from 'node:fs'
import { brokenFileName, isJsonObject, isMissingFile, parsedOrNull, replaceFile, replaceFileNow } from './json-file'

const WRITE_DELAY_MS = 400

interface Setting {
  value: unknown
  /** `"key": value` as it stands in the file. */
  text: Buffer
}

function toSetting(key: string, value: unknown): Setting | null {
  const json = JSON.stringify(value, null, 2) as string | undefined
  if (json === undefined) return null
  return { value, text: Buffer.from(`  ${JSON.stringify(key)}: ${json.replaceAll('\n', '\n  ')}`) }
}

export class AppSettings {
  private settings: Map<string, Setting> | null = null
  private timer: NodeJS.Timeout | null = null
  private writing: Promise<void> | null = null
  private changed = false
  /** The stored file makes no sense: it is kept under another name before the first write takes its place. */
  private broken = false

  constructor(private readonly path: string) {}

  /** Null when nothing is stored under the key, also while the file cannot be read. */
  get(key: string): unknown {
    try {
      return this.load().get(key)?.value ?? null
    } catch (error) {
      console.error('Failed to read app setting:', error)
      return null
    }
  }

  /** Throws when there are stored settings that cannot be read: a write would wipe them. */
  set(key: string, value: unknown): void {
    const settings = this.load()
    const setting = toSetting(key, value)
    const stored = settings.get(key)
    if (setting ? stored?.text.equals(setting.text) : !stored) return
    if (setting) settings.set(key, setting)
    else settings.delete(key)
    this.changed = true
    this.timer ??= setTimeout(() => void this.write(), WRITE_DELAY_MS)
  }

  /** Writes what is still waiting, before the process ends. */
  async flush(): Promise<void> {
    while (this.writing) await this.writing
    if (this.changed) await this.write()
  }

  /** The same for a process that has no time left. */
  flushNow(): void {
    // A write that is under way would end with the process.
    if (!(this.changed || this.writing) || !this.settings) return
    try {
      this.moveBrokenAside()
      replaceFileNow(this.path, Buffer.concat(this.fileContent()), { followsLink: true })
      this.changed = false
    } catch (error) {
      console.error('Failed to save app setting:', error)
    }
  }

  private load(): Map<string, Setting> {
    if (this.settings) return this.settings
    const settings = new Map<string, Setting>()
    let text: string | null = null
    try {
      text = readFileSync(this.path, 'utf8')
    } catch (error) {
      if (!isMissingFile(error)) throw error
    }
    if (text !== null) {
      const content = parsedOrNull(text)
      if (isJsonObject(content)) {
        for (const [key, value] of Object.entries(content)) {
          const setting = toSetting(key, value)
          if (setting) settings.set(key, setting)
        }
      } else {
        this.broken = true
      }
    }
    this.settings = settings
    return settings
  }

  private fileContent(): Buffer[] {
    const texts = [...(this.settings ?? new Map<string, Setting>()).values()].map(({ text }) => text)
    if (texts.length === 0) return [Buffer.from('{}')]
    const between = Buffer.from(',\n')
    return [Buffer.from('{\n'), ...texts.flatMap((text, index) => (index === 0 ? [text] : [between, text])), Buffer.from('\n}')]
  }

  private moveBrokenAside(): void {
    if (!this.broken) return
    const aside = brokenFileName(this.path)
    renameSync(this.path, aside)
    this.broken = false
    console.warn(`The app settings were broken and start afresh; the old file is kept as ${aside}`)
  }

  private async replace(): Promise<void> {
    this.moveBrokenAside()
    await replaceFile(this.path, this.fileContent(), { followsLink: true })
  }

  private async write(): Promise<void> {
    if (this.timer) clearTimeout(this.timer)
    this.timer = null
    if (this.writing) {
      // One write at a time; the later one has everything.
      this.timer = setTimeout(() => void this.write(), WRITE_DELAY_MS)
      return
    }
    this.changed = false
    this.writing = this.replace()
      .catch((error) => {
        // Still in memory: the next change or the end of the application writes it.
        this.changed = true
        console.error('Failed to save app setting:', error)
      })
      .finally(() => {
        this.writing = null
      })
    await this.writing
  }
}
