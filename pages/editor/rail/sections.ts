import { MountainsIcon, type Icon } from '@phosphor-icons/react'

export interface EditorSection {
  id: string
  icon: Icon
  /** Key of the editor's strings with its English text. */
  label: [key: string, fallback: string]
}

/** The settings that there are, in the rail's order. */
export const sections: readonly EditorSection[] = [{ id: 'scene', icon: MountainsIcon, label: ['settings.sections.scene', 'Scene'] }]
