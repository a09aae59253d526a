import type { InstalledExtension } from '../../bridge/extension-records'
import { pageObjects, withoutPageObjects } from '../shell/page-objects'
import { createExtensionApi, redrawPicture, type ExtensionAPI, type ExtensionRun } from './extension-api'
import { extensionModuleUrl } from './extension-path'
import { ExtensionSettings } from './extension-settings'
import { loadIconSet, missedIcons, onMissedIcons } from './icon-set'
import { attempt, Registrations } from './registrations'
import {
  emptyScene, type ExtensionCursorSample, type ExtensionPlaybackState, type ExtensionShadowConfig, type ExtensionVideoInfo,
  type ExtensionVideoLayout, type ExtensionZoomState, type SmoothedCursorSnapshot,
} from './scene-state'

/** What an entry script exports. */
interface ExtensionModule {
  activate(api: ExtensionAPI): unknown
  deactivate?(): unknown
}

interface ActiveExtension {
  run: ExtensionRun
  module: ExtensionModule
}

/** An extension that has not answered by then has failed. */
const answerLimitMs = 10_000

/** Runs the active extensions in this page and keeps what they register. */
export class ExtensionHost extends Registrations {
  /** In order of activation. */
  private readonly activeExtensions = new Map<string, ActiveExtension>()
  readonly settings = new ExtensionSettings((...change) => this.settingChanged(...change))
  private readonly scene = emptyScene()
  /** The last of the switches that wait for each other, by the extension's id. */
  private readonly switches = new Map<string, Promise<unknown>>()
  private autoActivation: Promise<void> | null = null

  constructor() {
    super()
    onMissedIcons(() => {
      for (const frame of this.frames) attempt(() => redrawPicture(frame))
      this.notifyListeners()
    })
  }

  getActiveExtensions = () => [...this.activeExtensions.values()].map(({ run }) => run.info)

  /** Starts an extension, anew if it runs. Rejects with the extension's failure. */
  activateExtension(info: InstalledExtension, moduleUrl?: string): Promise<void> {
    return this.switchInTurn(info.manifest.id, async () => {
      await this.stop(info.manifest.id)
      await this.start(info, moduleUrl)
    })
  }

  deactivateExtension(id: string): Promise<void> {
    return this.switchInTurn(id, () => this.stop(id))
  }

  /** Runs exactly those of the extensions that are switched on. One that fails stays off in this page. */
  async syncConfiguredExtensions(extensions: InstalledExtension[]): Promise<void> {
    const wanted = extensions.filter(({ status }) => status === 'active')
    const isWanted = (id: string) => wanted.some(({ manifest }) => manifest.id === id)
    for (const id of [...this.activeExtensions.keys()]) if (!isWanted(id)) await this.deactivateExtension(id)
    for (const info of wanted) {
      const { id } = info.manifest
      await this.switchInTurn(id, async () => {
        if (!this.activeExtensions.has(id)) await this.start(info)
      }).catch((error: unknown) => console.warn(`[extensions] ${id} did not start:`, error))
    }
  }

  /** Starts what is switched on, once in this page; the built-in extensions are until the user decides otherwise. */
  autoActivateBuiltins(): Promise<void> {
    this.autoActivation ??= (async () => {
      const extensions = await pageObjects.appApi?.extensionsDiscover()
      await this.syncConfiguredExtensions(extensions ?? [])
    })().catch((error: unknown) => console.warn('[extensions] Could not be listed:', error)).finally(() => void performance.mark('extensions-started'))
    return this.autoActivation
  }

  /** Settles when all that is switched on runs and has its icons. Unlike the preview, a film can't draw a frame again that lacked one. */
  async readyForFilm(): Promise<void> {
    await this.autoActivateBuiltins()
    await (this.draws() ? loadIconSet() : missedIcons())
  }

  getExtensionSetting = (id: string, key: string) => this.settings.get(id, key)
  setExtensionSetting = (id: string, key: string, value: unknown) => this.settings.set(id, key, value)

  getVideoInfoSnapshot = () => this.scene.videoInfo
  setVideoInfo = (info: ExtensionVideoInfo | null) => void (this.scene.videoInfo = info)
  setVideoLayout = (layout: ExtensionVideoLayout | null) => void (this.scene.videoLayout = layout && { ...layout, padding: sidesOf(layout.padding) })
  setZoomState = (zoom: ExtensionZoomState | null) => void (this.scene.zoom = zoom)
  setShadowConfig = (shadow: ExtensionShadowConfig) => void (this.scene.shadow = shadow)
  setCursorTelemetry = (samples: readonly ExtensionCursorSample[]) => void (this.scene.cursorTelemetry = samples)
  setSmoothedCursor = (cursor: SmoothedCursorSnapshot | null) => void (this.scene.smoothedCursor = cursor)
  setActiveFrame = (id: string | null) => void (this.scene.activeFrame = id)
  setPlaybackState = (playback: ExtensionPlaybackState | null) => void (this.scene.playback = playback)

  /** Two switches of one extension never overlap, or what the first has registered would stay for good. */
  private switchInTurn(id: string, change: () => Promise<void>): Promise<void> {
    const turn = (this.switches.get(id) ?? Promise.resolve()).then(change)
    const done = turn.catch(() => {}).then(() => {
      if (this.switches.get(id) === done) this.switches.delete(id)
    })
    this.switches.set(id, done)
    return turn
  }

  private async start(info: InstalledExtension, moduleUrl?: string): Promise<void> {
    const run: ExtensionRun = { info, disposables: new Set(), hasEnded: false }
    let module: ExtensionModule | undefined
    const load = async () => {
      const loaded = (await import(/* @vite-ignore */ moduleUrl ?? extensionModuleUrl(info))) as ExtensionModule
      // Its time may have run out meanwhile.
      if (run.hasEnded) return
      module = loaded
      if (typeof module.activate !== 'function') throw new Error(`${info.manifest.main} exports no activate function`)
      await module.activate(createExtensionApi(run, {
        registrations: this, settings: this.settings, scene: this.scene, isExtensionActive: (id) => this.activeExtensions.has(id),
      }))
    }
    try {
      await withoutPageObjects(() => answerInTime(load))
      this.activeExtensions.set(info.manifest.id, { run, module: module! })
    } catch (error) {
      run.hasEnded = true
      for (const dispose of [...run.disposables].reverse()) attempt(dispose)
      await answerInTime(() => module?.deactivate?.()).catch(() => {})
      throw error
    } finally {
      this.notifyListeners()
    }
  }

  private async stop(id: string): Promise<void> {
    const active = this.activeExtensions.get(id)
    if (!active) return
    const { run, module } = active
    await answerInTime(() => module.deactivate?.()).catch(() => {})
    run.hasEnded = true
    for (const dispose of [...run.disposables]) attempt(dispose)
    this.activeExtensions.delete(id)
    this.settings.flush()
    this.notifyListeners()
  }
}

function sidesOf(padding: ExtensionVideoLayout['padding']): ExtensionVideoLayout['padding'] {
  if (typeof padding === 'number') return padding
  const { top, right, bottom, left } = padding
  return { top, right, bottom, left }
}

async function answerInTime(ask: () => unknown): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const tooLate = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(new Error(`The extension did not answer within ${answerLimitMs / 1000} seconds`)), answerLimitMs)
  })
  try {
    await Promise.race([(async () => ask())(), tooLate])
  } finally {
    clearTimeout(timer)
  }
}

/** The page's one host. */
export const extensionHost = new ExtensionHost()
