/*
 * Builds the object through which one run of an extension reaches the application. Every
 * registration passes through `register`, which adds it to a shared list and leaves the function
 * that undoes it in the run's `disposables`. Methods that need a permission call `demand` before
 * they do anything else. Settings and scene values are read when the extension asks, not when the
 * object is built. Frames that are drawn become data URLs here, and `redrawPicture` can renew them
 * later.
 */
import type { ExtensionPermission, InstalledExtension } from '../../bridge/extension-records'
import type { ContributedFrame, CursorStyleDefinition, DrawFrame, FrameDefinition, SettingsPanelDefinition, WallpaperDefinition } from './contributions'
import { extensionAddress, resolveExtensionPath } from './extension-path'
import type { ExtensionSettings } from './extension-settings'
import { drawIcon } from './icon-set'
import { playSound } from './play-sound'
import type { ExtensionEvent, Registrations } from './registrations'
import type { CursorEffect, RenderHook, RenderHookPhase } from './render-hook'
import { cursorAt, type SceneForExtensions } from './scene-state'

type Unregister = () => void

/** One run of an extension: from before its `activate` until it has stopped or failed. */
export interface ExtensionRun {
  info: InstalledExtension
  /** What takes back its registrations, in their order. */
  disposables: Set<Unregister>
  /**
   * Once true, `register` throws, so a callback that outlives the run can't add anything.
   * Unregistering still works.
   */
  hasEnded: boolean
}

/** What the API reads of the page's extension host and adds to it. */
export interface ExtensionSurroundings {
  registrations: Registrations
  settings: ExtensionSettings
  scene: SceneForExtensions
  isExtensionActive(id: string): boolean
}

/**
 * Derived from the returned object, so a method added or changed there changes this type as well.
 */
export type ExtensionAPI = ReturnType<typeof createExtensionApi>

/** All that an extension gets of the application. Its functions need no `this`. */
export function createExtensionApi(run: ExtensionRun, { registrations, settings, scene, isExtensionActive }: ExtensionSurroundings) {
  const { manifest, path: folder } = run.info
  const extensionId = manifest.id
  // `resolveAsset` builds on this address, while registered files and sounds are resolved against
  // `folder`.
  const address = extensionAddress(run.info)

  // Throws instead of returning a result, so a refused call stops before it has changed any list.
  function demand(permission: ExtensionPermission, method: string): void {
    if (manifest.permissions.includes(permission)) return
    throw new Error(`Extension '${extensionId}' lacks '${permission}' permission required for ${method}()`)
  }

  // `changed` runs after adding and again after removing, each time when the list is already up to
  // date.
  function register<Registration>(list: Registration[], registration: Registration, changed?: () => void): Unregister {
    if (run.hasEnded) throw new Error(`Extension '${extensionId}' is not running and can register nothing`)
    const unregister = () => {
      // A second call ends here. Without this check `indexOf` would give -1, and `splice(-1, 1)`
      // would remove the last entry, which may belong to another extension.
      if (!run.disposables.delete(unregister)) return
      list.splice(list.indexOf(registration), 1)
      changed?.()
    }
    list.push(registration)
    run.disposables.add(unregister)
    changed?.()
    return unregister
  }

  // Used for frames, wallpapers, cursor styles and settings panels, whose changes are announced to
  // listeners. Hooks, cursor effects, event handlers and setting callbacks use `register` directly
  // and announce nothing.
  const contribute = <Contribution>(list: Contribution[], contribution: Contribution) =>
    register(list, contribution, () => registrations.notifyListeners())
  // Extension `tools` with a frame `phone` gives `tools/phone`, so two extensions can use the same
  // short id without a clash.
  const contributedId = (definition: { id: string }) => `${extensionId}/${definition.id}`
  const inFolder = (path: string) => resolveExtensionPath(folder, path)

  return {
    registerRenderHook(phase: RenderHookPhase, hook: RenderHook): Unregister {
      demand('render', 'registerRenderHook')
      return register(registrations.renderHooks, { extensionId, phase, hook })
    },

    registerCursorEffect(effect: CursorEffect): Unregister {
      demand('cursor', 'registerCursorEffect')
      return register(registrations.cursorEffects, { extensionId, effect })
    },

    registerFrame(definition: FrameDefinition): Unregister {
      demand('ui', 'registerFrame')
      // Done before registering: a definition without a picture throws here and leaves no entry
      // behind.
      const filePath = framePicture(definition, inFolder)
      const { label, category, thumbnail, screenInsets, appearance, draw } = definition
      // Without a thumbnail both paths hold the same string, which is how `redrawPicture`
      // recognises this case.
      return contribute(registrations.frames, {
        id: contributedId(definition), extensionId, label, category, filePath,
        thumbnailPath: thumbnail ? inFolder(thumbnail) : filePath,
        screenInsets, appearance, draw,
      })
    },

    registerWallpaper(wallpaper: WallpaperDefinition): Unregister {
      demand('assets', 'registerWallpaper')
      const resolvedUrl = inFolder(wallpaper.file)
      return contribute(registrations.wallpapers, {
        id: contributedId(wallpaper), extensionId, wallpaper, resolvedUrl,
        resolvedThumbnailUrl: wallpaper.thumbnail ? inFolder(wallpaper.thumbnail) : resolvedUrl,
      })
    },

    registerCursorStyle(cursorStyle: CursorStyleDefinition): Unregister {
      demand('assets', 'registerCursorStyle')
      return contribute(registrations.cursorStyles, {
        id: contributedId(cursorStyle), extensionId, cursorStyle,
        resolvedDefaultUrl: inFolder(cursorStyle.defaultImage),
        resolvedClickUrl: cursorStyle.clickImage ? inFolder(cursorStyle.clickImage) : undefined,
      })
    },

    on(type: string, handler: (event: ExtensionEvent) => void): Unregister {
      // For `export:frame` the part before the colon is `export`, which needs the `export`
      // permission. A first part that isn't in the table needs none.
      const permission = eventPermissions[type.split(':')[0]!]
      if (permission && type.includes(':')) demand(permission, `on(${type})`)
      return register(registrations.eventHandlers, { extensionId, type, handler })
    },

    registerSettingsPanel(panel: SettingsPanelDefinition): Unregister {
      demand('ui', 'registerSettingsPanel')
      return contribute(registrations.settingsPanels, { extensionId, panel })
    },

    // The extension's id is filled in here, so an extension names just the key and reaches its own
    // settings.
    getSetting: (key: string) => settings.get(extensionId, key),
    getAllSettings: () => settings.all(extensionId),
    setSetting: (key: string, value: unknown) => settings.set(extensionId, key, value),
    onSettingChange: (callback: (key: string, value: unknown) => void): Unregister =>
      register(registrations.settingCallbacks, { extensionId, callback }),

    resolveAsset(path: string): string {
      demand('assets', 'resolveAsset')
      return resolveExtensionPath(address, path)
    },

    playSound(path: string, options?: { volume?: number }): () => void {
      demand('audio', 'playSound')
      // Inside the method this name means the imported function, not the method itself, so it
      // doesn't call itself.
      return playSound(inFolder(path), options?.volume)
    },

    /** For extensions that were written with it; says nothing. */
    log(..._values: unknown[]): void {},

    // Cloned, so that an extension that changes the result doesn't change the page's scene.
    getVideoInfo: () => structuredClone(scene.videoInfo),
    getVideoLayout: () => structuredClone(scene.videoLayout),
    getCursorAt: (timeMs: number) => cursorAt(scene.cursorTelemetry, timeMs),
    getSmoothedCursor: () => structuredClone(scene.smoothedCursor),
    getZoomState: () => structuredClone(scene.zoom),
    getShadowConfig: () => structuredClone(scene.shadow),
    /** Keystrokes are not recorded. */
    getKeystrokesInRange: (_startMs: number, _endMs: number): { timeMs: number }[] => [],
    // While there is no layout, that missing value is returned as it is. A canvas of 1920 by 1080
    // gives about 1.78.
    getAspectRatio: () => scene.videoLayout && scene.videoLayout.canvasWidth / scene.videoLayout.canvasHeight,
    getActiveFrame: () => scene.activeFrame,
    isExtensionActive,
    getPlaybackState: () => structuredClone(scene.playback),
    drawIcon,
    getCanvasDimensions: () => scene.videoLayout && { width: scene.videoLayout.canvasWidth, height: scene.videoLayout.canvasHeight },
  }
}

/** By the first part of an event's type. */
const eventPermissions: Partial<Record<string, ExtensionPermission>> = {
  cursor: 'cursor',
  playback: 'timeline',
  timeline: 'timeline',
  export: 'export',
}

/**
 * Also the width and height that `draw` is told, so a frame must fit itself to the size it's
 * given.
 */
const pickerPicture = { width: 192, height: 108 }

function drawnPicture(draw: DrawFrame): string {
  // The size is set before drawing, because setting a canvas's width or height clears it.
  const canvas = Object.assign(document.createElement('canvas'), pickerPicture)
  const context = canvas.getContext('2d')
  // Without a 2D context the picture stays blank, and its data URL is still returned.
  if (context) draw(context, canvas.width, canvas.height)
  return canvas.toDataURL('image/png')
}

/** For a frame that is drawn, and had to be without its icons. */
export function redrawPicture(frame: ContributedFrame): void {
  // Pictures that came from `dataUrl` or `file` stay as they are.
  if (!frame.draw) return
  const picture = drawnPicture(frame.draw)
  // Must come before `filePath` is replaced, since the comparison needs the old value. A thumbnail
  // of the frame's own differs from it and is kept.
  if (frame.thumbnailPath === frame.filePath) frame.thumbnailPath = picture
  frame.filePath = picture
}

/**
 * The first one given wins, in the order `draw`, `dataUrl`, `file`. Just `file` is resolved
 * against the folder; a data URL is passed on unchanged.
 */
function framePicture({ draw, dataUrl, file }: FrameDefinition, inFolder: (path: string) => string): string {
  if (draw) return drawnPicture(draw)
  if (dataUrl) return dataUrl
  if (file) return inFolder(file)
  throw new Error('Device frame must provide either draw, file, or dataUrl')
}
