import { MusicNoteIcon, SpeakerSlashIcon } from '@phosphor-icons/react'
import type { AudioItem, ClipItem } from '../model/timeline-items'
import { Block, BlockLabel } from './block'
import type { SourceAudioTrack } from './track-rows'

const Silenced = () => (
  <span className="absolute inset-0 grid place-items-center bg-record/45 text-white"><SpeakerSlashIcon size={14} aria-label="Muted" /></span>
)

/** An added sound, which plays its file from the beginning. */
export const AudioTimelineItem = ({ item, isSelected }: { item: AudioItem; isSelected: boolean }) => (
  <Block id={item.id} span={item.span} variant="audio" isSelected={isSelected} picture={item.muted && <Silenced />}>
    <BlockLabel icon={<MusicNoteIcon size={13} className="shrink-0" />} text={item.label} />
  </Block>
)

/** What a clip plays of one of the recording's own sounds: `item.sourceSpan` of the track. */
export const SourceAudioTimelineItem = ({ item, track, isSelected }: { item: ClipItem; track: SourceAudioTrack; isSelected: boolean }) => (
  <Block id={item.id} span={item.span} variant="audio" isSelected={isSelected} isFixed picture={item.muted && <Silenced />}>
    <BlockLabel icon={<MusicNoteIcon size={13} className="shrink-0" />} text={track.label} />
  </Block>
)
