/*
 * Draws the sound blocks of the timeline, for added files and for the recording's own tracks. Both
 * lay a waveform, tinted when muted, under an icon and a text, and hand them to `Block`, which
 * sees to place and selection. They differ in where the peaks come from, which part of them is
 * shown and whether the block can be resized.
 */
import { MusicNoteIcon, SpeakerSlashIcon } from '@phosphor-icons/react'
import { itemName, type AudioItem, type ClipItem } from '../model/timeline-items'
import { Block, BlockLabel } from './block'
import type { SourceAudioTrack } from './track-rows'
import { useWaveformPeaks } from './waveform/use-waveform-peaks'
import { WaveformCanvas, type WaveformCanvasProps } from './waveform/waveform-canvas'

/** Under the text, what is seen of the sound. */
const SoundPicture = ({ isMuted, ...waveform }: WaveformCanvasProps & { isMuted: boolean }) => (
  <>
    <WaveformCanvas {...waveform} />
    {isMuted && <span className="absolute inset-0 bg-record/45" />}
  </>
)

const SoundLabel = ({ isMuted, text }: { isMuted: boolean; text: string }) => (
  <BlockLabel
    icon={isMuted ? <SpeakerSlashIcon size={13} className="shrink-0" aria-label="Muted" /> : <MusicNoteIcon size={13} className="shrink-0" />}
    text={text}
  />
)

/** An added sound, which plays its file from the beginning. */
export function AudioTimelineItem({ item, isSelected }: { item: AudioItem; isSelected: boolean }) {
  // No segment is given to the picture, as the file is played from its beginning.
  const { peaks } = useWaveformPeaks(item.audioPath)
  const picture = <SoundPicture isMuted={item.muted} peaks={peaks} gain={item.audioGain} normalize={item.audioNormalize} />
  return (
    <Block id={item.id} span={item.span} variant="audio" name={itemName(item)} isSelected={isSelected} picture={picture}>
      <SoundLabel isMuted={item.muted} text={item.label} />
    </Block>
  )
}

/** What a clip plays of one of the recording's own sounds. */
export function SourceAudioTimelineItem({ item, track, isSelected }: { item: ClipItem; track: SourceAudioTrack; isSelected: boolean }) {
  // Volume and normalizing are looked up for each clip, so two clips of one track can differ.
  const { volume, normalize } = track.settingsOf(item.id)
  // From the recording's time to the track's own. With a delay of 200 ms, a clip of 5000 to 8000
  // shows 4800 to 7800 of the track; one that starts at 0 begins at -200, before the track has any
  // sound.
  const [startMs, endMs] = [item.sourceSpan.startMs - track.startDelayMs, item.sourceSpan.endMs - track.startDelayMs]
  const picture = (
    <SoundPicture isMuted={item.muted} peaks={track.peaks} segmentStartMs={startMs} segmentEndMs={endMs} gain={volume} normalize={normalize} />
  )
  // Without a `name` the block is no button and no tab stop. `isFixed` takes away its resize ends
  // and marks it as of kind `clip`.
  return (
    <Block id={item.id} span={item.span} variant="audio" isSelected={isSelected} isFixed picture={picture}>
      <SoundLabel isMuted={item.muted} text={track.label} />
    </Block>
  )
}
