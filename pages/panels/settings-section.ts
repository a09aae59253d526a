import type { RegionKind } from '../model/region'
import type { Selection } from '../model/selection'

/** Settings of an extension that have an entry of their own. */
export type ExtensionSectionId = `ext:${string}`

/** The settings that can stand beside the preview. Those of a region come with its selection. */
export type SettingsSection = 'scene' | 'cursor' | 'webcam' | 'captions' | 'effects' | 'settings' | 'extensions' | ExtensionSectionId | RegionKind

export const isExtensionSection = (section: PanelSection): section is ExtensionSectionId => section.startsWith('ext:')

/** The narration and its avatar stand in the same place. */
export type NarrationSection = 'wrenlow' | 'avatar'

export type PanelSection = SettingsSection | NarrationSection

export const isNarrationSection = (section: PanelSection): section is NarrationSection => section === 'wrenlow' || section === 'avatar'

const regionSections: readonly PanelSection[] = ['zoom', 'clip', 'annotation', 'audio'] satisfies RegionKind[]

/** The settings to show once something, or nothing, has been selected. */
export function sectionForSelection(selection: Selection | null, shown: PanelSection): PanelSection {
  // Looks are chosen clip by clip, so they stay.
  if (selection?.kind === 'clip' && shown === 'effects') return shown
  return selection?.kind ?? (regionSections.includes(shown) ? 'scene' : shown)
}
