/*
 * Shows the speed and the sound of the selected clip, and nothing when no clip is selected. The
 * values are read from the document at each render, and each change goes out through onEdit as a
 * function of the current document. The clip's id, fixed at render, ties that edit to the clip on
 * show, even if the document has changed in between.
 */
import { defaultSourceAudioTrackSettings, type SourceAudioTrackId } from '../model/audio'
import { clipSpeed } from '../model/clip'
import { setClipSound, setClipSpeed } from '../model/clip-edits'
import type { EditorDocument } from '../model/editor-document'
import { selectedId } from '../model/selection'
import { setSourceAudio, sourceAudioOfClip } from '../model/source-audio-edits'
import { speedText } from '../model/timeline-items'
import { useScopedTranslator } from '../shell/i18n'
import { ChoiceGrid, TextChoice } from './choice-grid'
import type { OnEdit } from './on-edit'
import { SectionBlock } from './section-block'
import { SoundSettings } from './sound-settings'
import { SwitchRow } from './switch-row'

/**
 * The grid compares these as text: 0.5 becomes "0.5" on both sides. A clip at a speed outside the
 * list, such as 1.1, leaves every tile unchecked, while the badge still shows its speed.
 */
const speeds = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2, 2.5, 3, 4, 5, 8, 10, 15, 20, 30]

/**
 * Needs an entry for each SourceAudioTrackId, as the tracks below look up their titles here.
 */
const trackLabels = { system: 'audio.systemLabel', mic: 'audio.micLabel', mixed: 'audio.mixedLabel' } as const

export interface ClipSectionProps {
  document: EditorDocument
  onEdit: OnEdit
  /** Those of the recording's own sound. */
  sourceTracks: readonly SourceAudioTrackId[]
}

/** How the selected clip plays. */
export function ClipSection({ document, onEdit, sourceTracks }: ClipSectionProps) {
  const t = useScopedTranslator('settings')
  const clip = document.clipRegions.find(({ id }) => id === selectedId(document, 'clip'))
  // Also covers a selected id that matches no clip in the document. The lines below may then rely
  // on a clip.
  if (!clip) return null
  const speed = clipSpeed(clip)
  const sourceAudio = sourceAudioOfClip(document, clip.id)

  // setClipSpeed and setClipSound return what onEdit expects, whereas the result of setSourceAudio
  // has to be wrapped as { document }. A track without settings of its own shows the defaults, and
  // its first change is what writes an entry.
  return (
    <>
      <SectionBlock title={t('clip.title')} badge={speed === 1 ? undefined : `${speedText(speed)}×`}>
        <span className="text-xs font-medium text-muted-foreground">{t('speed.label')}</span>
        <ChoiceGrid label={t('speed.label')} columns={4} value={String(speed)}>
          {speeds.map((each) => (
            <TextChoice key={each} value={String(each)} onClick={() => onEdit((current) => setClipSpeed(current, clip.id, each))}>
              {each}×
            </TextChoice>
          ))}
        </ChoiceGrid>
      </SectionBlock>
      <SectionBlock title={t('audio.title')}>
        <SwitchRow
          label={t('clip.mute')}
          description={clip.muted ? t('clip.mutedState') : t('clip.unmutedState')}
          checked={clip.muted === true}
          onChange={(muted) => onEdit((current) => setClipSound(current, clip.id, { muted }))}
        />
        {sourceTracks.length > 0 && (
          <SwitchRow
            label={t('clip.separateClipFromAudio')}
            checked={clip.showSourceAudio}
            onChange={(showSourceAudio) => onEdit((current) => setClipSound(current, clip.id, { showSourceAudio }))}
          />
        )}
        {sourceTracks.map((track) => (
          <div key={track} className="mt-1 rounded-xl border px-3 pt-2 pb-1.5">
            <SoundSettings
              title={t(trackLabels[track])}
              sound={sourceAudio[track] ?? defaultSourceAudioTrackSettings}
              onChange={(change) => onEdit((current) => ({ document: setSourceAudio(current, clip.id, track, change) }))}
            />
          </div>
        ))}
      </SectionBlock>
    </>
  )
}
