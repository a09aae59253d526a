import type { RegionKind } from '../model/region'
import type { Selection } from '../model/selection'

/** The settings that can stand beside the preview. Those of a zoom, a clip or a sound come with its selection. */
export type SettingsSection = 'scene' | 'cursor' | 'webcam' | 'effects' | 'settings' | 'zoom' | 'clip' | 'audio'

const sectionOf: Readonly<Partial<Record<RegionKind, SettingsSection>>> = { zoom: 'zoom', clip: 'clip', audio: 'audio' }

/** The settings to show once something, or nothing, has been selected. */
export function sectionForSelection(selection: Selection | null, shown: SettingsSection): SettingsSection {
  const own = selection ? sectionOf[selection.kind] : undefined
  // Looks are chosen clip by clip, so they stay.
  if (own === 'clip' && shown === 'effects') return shown
  return own ?? (Object.values(sectionOf).includes(shown) ? 'scene' : shown)
}
