/*
 * Shows and sets the preview's volume through one value in the transport's store. The button, the
 * slider and the percentage read it from there, and the first two write it back with setVolume, so
 * they can't disagree.
 */
import { SpeakerHighIcon, SpeakerLowIcon, SpeakerXIcon } from '@phosphor-icons/react'
import { useI18n } from '../../shell/i18n'
import { Slider } from '../../shell/ui/slider'
import { useEditor, useTransport } from '../editor'
import { ToolButton } from './tool-button'

const SILENT = 0.001

/** How loud the preview plays; the finished video is not touched by it. */
export function VolumeControl() {
  const { transport } = useEditor()
  const { t } = useI18n()
  const volume = useTransport((state) => state.volume)
  // Mute is no flag of its own but a volume at or near 0. Pressing the button then goes to full
  // volume, not to the level before.
  const isMuted = volume <= SILENT
  const Icon = isMuted ? SpeakerXIcon : volume < 0.5 ? SpeakerLowIcon : SpeakerHighIcon
  return (
    <div className="flex items-center justify-end gap-1.5">
      <ToolButton
        name={t('settings.clip.mute')}
        tip={t('editor.playback.muteUnmute')}
        aria-pressed={isMuted}
        icon={<Icon size={17} />}
        onClick={() => transport.setVolume(isMuted ? 1 : 0)}
      />
      <Slider aria-label="Preview volume" min={0} max={1} step={0.01} value={[volume]} onValueChange={([level]) => transport.setVolume(level!)} className="w-24 @max-[720px]/main:hidden" />
      <span className="w-9 text-right text-xs @max-[720px]/main:hidden text-muted-foreground tabular">{Math.round(volume * 100)}%</span>
    </div>
  )
}
