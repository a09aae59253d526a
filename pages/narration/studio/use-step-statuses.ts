/*
 * Derives the label, the status text and the done mark of each studio step from the current work
 * and the timeline. Nothing is stored, so the marks can also go back, for instance when the script
 * is emptied.
 */
import type { StudioStep } from '../narration'
import { useFilm, useNarrationWork, useTexts } from '../panel-context'
import { placeOfTake } from '../placed-take'
import { formatMinSec } from '../wording'

export interface StepStatus {
  readonly step: StudioStep
  readonly name: string
  /**
   * StepText takes a text that ends in '…' for work still running and colours it so; translations
   * have to keep that ending.
   */
  readonly text: string
  readonly isDone: boolean
}

/**
 * Splitting leaves empty strings at the edges: ' one two ' gives four parts, of which the filter
 * keeps two, and an empty script counts 0.
 */
const countWords = (script: string) => script.split(/\s+/).filter(Boolean).length

/** How far each step of the studio is. */
export function useStepStatuses(): StepStatus[] {
  const t = useTexts()
  const work = useNarrationWork((state) => state)
  const words = countWords(work.draft.script)
  const hasTake = work.takeUrl !== null && !work.voice.isGenerating
  const place = placeOfTake(work, useFilm(({ narrationOnTimeline }) => narrationOnTimeline))
  return [
    { step: 1, name: t('studio.steps.script'), isDone: words > 0, text: words > 0 ? t('studio.status.words', { count: words }) : t('studio.status.notWritten') },
    { step: 2, name: t('studio.steps.voice'), isDone: hasTake, text: t(work.voice.isGenerating ? 'studio.status.generating' : hasTake ? 'studio.status.ready' : 'studio.status.notGenerated') },
    {
      step: 3,
      name: t('studio.steps.place'),
      isDone: place.isPlaced,
      text: place.isPlaced
        ? t('studio.status.placedAt', { time: formatMinSec(place.startSec) })
        : t(place.isOlderPlaced ? 'studio.status.olderPlaced' : 'studio.status.notAdded'),
    },
  ]
}
