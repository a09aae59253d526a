/*
 * Tells in one line whether the video was paced to the take, kept as edited or not paced.
 */
import { useFilm, useTexts } from '../panel-context'
import type { PaceOutcome } from './voice-work'

/** What became of the video's pace, and what to do where it was left alone. */
export function PaceNotice({ pacing }: { pacing: PaceOutcome }) {
  const t = useTexts()
  const isPaced = useFilm((film) => film.isPaced)
  // The outcome stays in the work after pacing is undone, so the film's own state decides whether
  // its numbers still hold.
  if (pacing.became === 'paced' && !isPaced) return null
  return (
    <p role="status" className="rounded-xl bg-muted px-3 py-2.5 text-xs leading-snug">
      {pacing.became === 'paced' ? t('voice.paced', {
        items: pacing.items, slowest: speedText(pacing.slowest), fastest: speedText(pacing.fastest),
        source: Math.round(pacing.sourceSec), planned: Math.round(pacing.plannedSec),
      }) : t(pacing.became === 'left-as-edited' ? 'voice.leftAsEdited' : 'voice.notPaced')}
    </p>
  )
}

/**
 * 1.2345 becomes "1.23" and 2 stays "2".
 */
const speedText = (speed: number) => String(Math.round(speed * 100) / 100)
