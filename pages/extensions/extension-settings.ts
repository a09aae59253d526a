/*
 * Keeps the extensions' settings in memory as maps within a map, filled from one stored JSON text
 * on first use. A change is visible to readers at once and reported to the owner, while writing
 * waits until changes pause; flush cuts the wait short. For the length of one call, reads can be
 * answered from other settings instead.
 */
import { isRecord } from '../model/values'
import { readPageSetting, writePageSetting } from '../shell/app-setting'

const storageKey = 'tavrix.extension-settings.v1'
const writeDelayMs = 500

type Settings = ReadonlyMap<string, unknown>
export type StoredSettings = ReadonlyMap<string, Settings>

/** What each extension has stored, kept beside the page's address. It outlives the extension. */
export class ExtensionSettings {
  private stored: StoredSettings | null = null
  /** What extensions read for the moment. */
  private shown: StoredSettings | null = null
  /**
   * Undefined means that nothing waits, which makes flush do nothing.
   */
  private delayedWrite: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly changed: (extensionId: string, key: string, value: unknown) => void) {
    globalThis.addEventListener?.('pagehide', () => this.flush())
  }

  get(extensionId: string, key: string): unknown {
    return (this.shown ?? this.read()).get(extensionId)?.get(key)
  }

  all(extensionId: string): Record<string, unknown> {
    return Object.fromEntries((this.shown ?? this.read()).get(extensionId) ?? [])
  }

  /** Has extensions read their settings as they once were. */
  showing<Answer>(settings: StoredSettings, run: () => Answer): Answer {
    // Holds only while run is executing: what it reads after an await comes from the stored
    // settings again.
    this.shown = settings
    try {
      return run()
    } finally {
      this.shown = null
    }
  }

  set(extensionId: string, key: string, value: unknown): void {
    // Both maps are copied, so whoever got the settings from read() earlier keeps them unchanged.
    const settings = new Map(this.read().get(extensionId)).set(key, value)
    this.stored = new Map(this.read()).set(extensionId, settings)
    clearTimeout(this.delayedWrite)
    this.delayedWrite = setTimeout(() => this.flush(), writeDelayMs)
    this.changed(extensionId, key, value)
  }

  /** Writes at once what still waits to be written. */
  flush(): void {
    if (this.delayedWrite === undefined) return
    clearTimeout(this.delayedWrite)
    this.delayedWrite = undefined
    const plain = Object.fromEntries([...this.read()].map(([id, settings]) => [id, Object.fromEntries(settings)]))
    writePageSetting(storageKey, JSON.stringify(plain))
  }

  read(): StoredSettings {
    this.stored ??= readStore()
    return this.stored
  }
}

const recordOf = (value: unknown) => (isRecord(value) && !Array.isArray(value) ? value : {})

function readStore(): StoredSettings {
  try {
    const stored: unknown = JSON.parse(readPageSetting(storageKey) ?? '{}')
    return new Map(Object.entries(recordOf(stored)).map(([id, settings]) => [id, new Map(Object.entries(recordOf(settings)))]))
  } catch {
    // Text that can't be parsed counts as no settings, so reading never throws.
    return new Map()
  }
}
