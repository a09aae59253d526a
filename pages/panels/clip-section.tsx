import { TrashIcon } from '@phosphor-icons/react'
import { clipSpeed } from '../model/clip'
import { deleteClip, setClipSound, setClipSpeed } from '../model/clip-edits'
import type { EditorDocument } from '../model/editor-document'
import { selectedId } from '../model/selection'
import { speedText } from '../model/timeline-items'
import { useScopedTranslator } from '../shell/i18n'
import { Button } from '../shell/ui/button'
import { SectionBlock } from './section-block'
import type { OnEdit } from './on-edit'
import { SwitchRow } from './switch-row'

const speeds = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2, 2.5, 3, 4, 5, 8, 10, 15, 20, 30]

/** How the selected clip plays. */
export function ClipSection({ document, onEdit }: { document: EditorDocument; onEdit: OnEdit }) {
  const t = useScopedTranslator('settings')
  const clip = document.clipRegions.find(({ id }) => id === selectedId(document, 'clip'))
  if (!clip) return null
  const speed = clipSpeed(clip)

  return (
    <>
      <SectionBlock title={speed === 1 ? t('clip.title') : `${t('clip.title')} · ${speedText(speed)}×`}>
        <span className="text-xs font-medium text-muted-foreground">{t('speed.label')}</span>
        <div role="group" aria-label={t('speed.label')} className="grid grid-cols-4 gap-1.5">
          {speeds.map((each) => (
            <button
              key={each}
              type="button"
              aria-pressed={each === speed}
              className="h-8 rounded-lg bg-muted text-xs font-medium text-muted-foreground tabular transition-colors hover:text-foreground aria-pressed:bg-accent aria-pressed:text-accent-foreground"
              onClick={() => onEdit((current) => setClipSpeed(current, clip.id, each))}
            >
              {each}×
            </button>
          ))}
        </div>
      </SectionBlock>
      <SectionBlock title={t('audio.title')}>
        <SwitchRow
          label={t('clip.mute')}
          description={clip.muted ? t('clip.mutedState') : t('clip.unmutedState')}
          checked={clip.muted === true}
          onChange={(muted) => onEdit((current) => setClipSound(current, clip.id, { muted }))}
        />
      </SectionBlock>
      <Button
        variant="ghost"
        size="sm"
        className="h-8 text-destructive-text hover:bg-destructive/10 hover:text-destructive-text"
        onClick={() => onEdit((current) => deleteClip(current, clip.id))}
      >
        <TrashIcon size={14} />
        {t('clip.delete')}
      </Button>
    </>
  )
}
