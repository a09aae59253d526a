/*
 * Draws the volume slider and the normalize switch of one sound. It keeps no state: both controls
 * show what `sound` says, so a change is seen to hold only once the owner passes the new settings
 * back.
 */
import { defaultSourceAudioTrackSettings, type SourceAudioTrackSettings } from '../model/audio'
import { useScopedTranslator } from '../shell/i18n'
import { SectionBlock } from './section-block'
import { SwitchRow } from './switch-row'
import { ValueSlider } from './value-slider'
import { percent } from './value-texts'

export interface SoundSettingsProps {
  title: string
  sound: SourceAudioTrackSettings
  /**
   * Takes a patch to merge, not whole settings: the slider sends only `volume`, the switch only
   * `normalize`, while Reset sends the full defaults.
   */
  onChange: (change: Partial<SourceAudioTrackSettings>) => void
}

/** How loud one sound is, be it added or the recording's own. */
export function SoundSettings({ title, sound, onChange }: SoundSettingsProps) {
  const t = useScopedTranslator('settings')
  return (
    <SectionBlock title={title} onReset={() => onChange(defaultSourceAudioTrackSettings)}>
      <ValueSlider label={t('audio.volume')} value={sound.volume} min={0} max={1} step={0.01} formatValue={percent} onChange={(volume) => onChange({ volume })} />
      <SwitchRow label={t('audio.normalize')} checked={sound.normalize} onChange={(normalize) => onChange({ normalize })} />
    </SectionBlock>
  )
}
