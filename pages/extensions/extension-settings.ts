import { isRecord } from '../model/values'
import { readPageSetting, writePageSetting } from '../shell/app-setting'

const storageKey = 'tavrix.extension-settings.v1'
const writeDelayMs = 500

type Settings = Map<string, unknown>

/** What each extension has stored, kept beside the page's address. It outlives the extension. */
export class ExtensionSettings {
  private stored: Map<string, Settings> | null = null
  private delayedWrite: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly changed: (extensionId: string, key: string, value: unknown) => void) {
    globalThis.addEventListener?.('pagehide', () => this.flush())
  }

  get(extensionId: string, key: string): unknown {
    return this.read().get(extensionId)?.get(key)
  }

  all(extensionId: string): Record<string, unknown> {
    return Object.fromEntries(this.read().get(extensionId) ?? [])
  }

  set(extensionId: string, key: string, value: unknown): void {
    const store = this.read()
    const settings = store.get(extensionId) ?? new Map()
    store.set(extensionId, settings.set(key, value))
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

  private read(): Map<string, Settings> {
    this.stored ??= readStore()
    return this.stored
  }
}

const recordOf = (value: unknown) => (isRecord(value) && !Array.isArray(value) ? value : {})

function readStore(): Map<string, Settings> {
  try {
    const stored: unknown = JSON.parse(readPageSetting(storageKey) ?? '{}')
    return new Map(Object.entries(recordOf(stored)).map(([id, settings]) => [id, new Map(Object.entries(recordOf(settings)))]))
  } catch {
    return new Map()
  }
}
