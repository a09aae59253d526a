/*
 * Shows a delete button for the selected region while the settings of its kind are open, and
 * leaves the deleting to `onDelete`.
 */
import { TrashIcon } from '@phosphor-icons/react'
import type { EditorDocument } from '../model/editor-document'
import type { RegionKind } from '../model/region'
import type { TextKey } from '../../locales/keys'
import { useI18n } from '../shell/i18n'
import { Button } from '../shell/ui/button'
import type { SettingsSection } from './settings-section'

/**
 * A record over `RegionKind`, so a new kind does not compile until it has a text.
 */
const deleteTexts: Readonly<Record<RegionKind, TextKey>> = {
  clip: 'settings.clip.delete',
  zoom: 'settings.zoom.deleteZoom',
  audio: 'settings.audio.deleteRegion',
  annotation: 'editor.annotations.deleteAnnotation',
}

export interface SelectionFooterProps {
  section: SettingsSection
  document: EditorDocument
  onDelete: () => void
}

/** Deletes what the settings above it belong to; it stays in sight however far they scroll. */
export function SelectionFooter({ section, document: { selection }, onDelete }: SelectionFooterProps) {
  const { t } = useI18n()
  // Both must agree: a selected zoom gives a button in the `zoom` section, but none in `cursor`.
  // With nothing selected the result is falsy too, and the footer disappears.
  const text = selection && selection.kind === section && deleteTexts[selection.kind]
  if (!text) return null
  return (
    <footer className="shrink-0 border-t px-4 py-2.5">
      <Button variant="ghost" size="sm" className="h-8 w-full text-destructive-text hover:bg-destructive/10 hover:text-destructive-text" onClick={onDelete}>
        <TrashIcon size={14} />
        {t(text)}
      </Button>
    </footer>
  )
}
