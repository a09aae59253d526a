// What extensions bring to the editor, as they describe it and as the host keeps it.

import type { FrameInsets } from '../model/framing'

export type DrawFrame = (context: CanvasRenderingContext2D, width: number, height: number) => void

/** Needs one of `draw`, `dataUrl` and `file`. Paths lie inside the extension's folder. */
export interface FrameDefinition {
  id: string
  label: string
  category?: string
  draw?: DrawFrame
  dataUrl?: string
  file?: string
  thumbnail?: string
  screenInsets?: FrameInsets
  appearance?: string
}

export interface ContributedFrame {
  /** The extension's id and the definition's, joined by a slash; so for all that extensions bring. */
  id: string
  extensionId: string
  label: string
  category?: string
  filePath: string
  /** For the picker. */
  thumbnailPath: string
  screenInsets?: FrameInsets
  appearance?: string
  draw?: DrawFrame
}

export interface WallpaperDefinition {
  id: string
  label: string
  /** A picture or a film. */
  file: string
  thumbnail?: string
}

export interface ContributedWallpaper {
  id: string
  extensionId: string
  wallpaper: WallpaperDefinition
  resolvedUrl: string
  resolvedThumbnailUrl: string
}

export interface CursorStyleDefinition {
  id: string
  label: string
  defaultImage: string
  clickImage?: string
  /** The point of the picture that lies on the cursor's position, as fractions of it. */
  hotspot?: { x: number; y: number }
}

export interface ContributedCursorStyle {
  id: string
  extensionId: string
  cursorStyle: CursorStyleDefinition
  resolvedDefaultUrl: string
  resolvedClickUrl?: string
}

export interface ExtensionSettingField {
  /** The key under which the value is stored. */
  id: string
  type: 'toggle' | 'slider' | 'select' | 'color' | 'text'
  label: string
  defaultValue?: unknown
  min?: number
  max?: number
  step?: number
  options?: { value: string; label: string }[]
}

export interface SettingsPanelDefinition {
  id: string
  label: string
  icon?: string
  /** The editor's section that shows the fields; without one the panel has an entry of its own. */
  parentSection?: string
  fields: ExtensionSettingField[]
}

export interface ExtensionSettingsPanel {
  extensionId: string
  panel: SettingsPanelDefinition
}
