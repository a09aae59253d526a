import type { SettingsSection } from '../../panels/settings-section'
import { CursorIcon, GearSixIcon, MountainsIcon, SparkleIcon, UserFocusIcon, type Icon } from '@phosphor-icons/react'

export interface EditorSection {
  id: SettingsSection
  icon: Icon
  /** Key of the editor's strings with its English text. */
  label: [key: string, fallback: string]
}

/** The settings that there are, in the rail's order. Those of a zoom or a clip come with its selection. */
export const sections: readonly EditorSection[] = [
  { id: 'scene', icon: MountainsIcon, label: ['settings.sections.scene', 'Scene'] },
  { id: 'cursor', icon: CursorIcon, label: ['settings.sections.cursor', 'Cursor'] },
  { id: 'webcam', icon: UserFocusIcon, label: ['settings.sections.webcam', 'Webcam'] },
  { id: 'effects', icon: SparkleIcon, label: ['settings.sections.effects', 'Effects'] },
  { id: 'settings', icon: GearSixIcon, label: ['settings.sections.settings', 'Settings'] },
]
