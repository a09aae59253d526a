/*
 * Shows the settings of the sound selected in the timeline, or nothing when none is selected.
 * Changes to the sound go into the document through setAudioSound, whereas the narration switch
 * calls back to the owner of narration and edits no document here.
 */
import { setAudioSound } from '../model/audio-edits'
import type { EditorDocument } from '../model/editor-document'
import { selectedId } from '../model/selection'
import { useScopedTranslator } from '../shell/i18n'
import { Tip } from '../shell/ui/tip'
import type { OnEdit } from './on-edit'
import { SoundSettings } from './sound-settings'
import { SwitchRow } from './switch-row'

export interface AudioSectionProps {
  document: EditorDocument
  onEdit: OnEdit
  /**
   * Used only for a sound marked as narration. The switch shows the opposite of isMuted, so
   * turning it on calls onMutedChange with false.
   */
  narration: { isMuted: boolean; onMutedChange: (isMuted: boolean) => void }
}

/** The selected sound of the timeline. */
export function AudioSection({ document, onEdit, narration }: AudioSectionProps) {
  const t = useScopedTranslator('settings')
  const audio = document.audioRegions.find(({ id }) => id === selectedId(document, 'audio'))
  if (!audio) return null
  return (
    <>
      {audio.isNarration && (
        <Tip text={t(narration.isMuted ? 'audio.unmuteNarration' : 'audio.muteNarration')}>
          <div>
            <SwitchRow
              label={t(narration.isMuted ? 'audio.narrationMuted' : 'audio.narrationOn')}
              checked={!narration.isMuted}
              onChange={(isOn) => narration.onMutedChange(!isOn)}
            />
          </div>
        </Tip>
      )}
      <SoundSettings title={t('audio.volumeTitle')} sound={audio} onChange={(change) => onEdit((current) => setAudioSound(current, audio.id, change))} />
    </>
  )
}
