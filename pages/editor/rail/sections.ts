/*
 * Lists the built-in entries of the settings rail, each pairing a section id with an icon and a
 * text key. The array's order is the order on screen, and its last entry matters: the rail splits
 * it off and puts the panels of extensions before it.
 */
import type { TextKey } from '../../../locales/keys'
import type { PanelSection } from '../../panels/settings-section'
import { ClosedCaptioningIcon, CursorIcon, GearSixIcon, MicrophoneStageIcon, MountainsIcon, PuzzlePieceIcon, SparkleIcon, UserFocusIcon, UserSoundIcon, type Icon } from '@phosphor-icons/react'

export interface EditorSection {
  id: PanelSection
  icon: Icon
  /**
   * A key and not the words themselves: the rail passes it through the translation function when
   * it renders.
   */
  label: TextKey
}

/** The settings that there are, in the rail's order. Those of a zoom or a clip come with its selection. */
export const sections: readonly EditorSection[] = [
  { id: 'scene', icon: MountainsIcon, label: 'settings.sections.scene' },
  { id: 'cursor', icon: CursorIcon, label: 'settings.sections.cursor' },
  { id: 'webcam', icon: UserFocusIcon, label: 'settings.sections.webcam' },
  { id: 'captions', icon: ClosedCaptioningIcon, label: 'settings.sections.captions' },
  { id: 'effects', icon: SparkleIcon, label: 'settings.sections.effects' },
  { id: 'wrenlow', icon: MicrophoneStageIcon, label: 'editor.narration.title' },
  { id: 'avatar', icon: UserSoundIcon, label: 'editor.narration.avatar.title' },
  { id: 'settings', icon: GearSixIcon, label: 'settings.sections.settings' },
  { id: 'extensions', icon: PuzzlePieceIcon, label: 'extensions.title' },
]
