// A film is an intro, the recording and an outro. Where it stands, and what each event makes of it. Pausing is in no row: it
// lets everything stand where it is. Nor is seeking, which leads anywhere and stands there.

import type { CardBand } from '../../model/cards'
import type { CombinedMs, TimelineMs } from '../../model/time'
import { clampRange, clampUnit } from '../../model/values'

/** 0 for a card that the film does not have. */
export interface CardLengths {
  readonly introMs: number
  readonly outroMs: number
}

export type FilmPlace =
  | 'intro'
  /** The recording's first picture, the last one, and any between. */
  | 'start' | 'within' | 'end'
  | 'outro'
  /** The outro has ended, and its last picture stays. */
  | 'over'

export type FilmEvent = 'play' | 'ended' | 'back' | 'forward'

export type FilmStep =
  | 'go-on'
  /** From the film's first picture. */
  | 'start-over'
  /** To the next mark within the recording. */
  | 'mark'
  // To the first picture of a card or of the recording.
  | 'intro' | 'recording' | 'outro'
  /** To the outro's last picture. */
  | 'over'

const steps: Record<FilmPlace, Partial<Record<FilmEvent, FilmStep>>> = {
  intro: { play: 'go-on', ended: 'recording', back: 'intro', forward: 'recording' },
  start: { play: 'start-over', back: 'intro', forward: 'mark' },
  within: { play: 'go-on', back: 'mark', forward: 'mark' },
  end: { play: 'start-over', ended: 'outro', back: 'mark', forward: 'outro' },
  outro: { play: 'go-on', ended: 'over', back: 'mark', forward: 'over' },
  over: { play: 'start-over', back: 'mark' },
}

/** Nothing for a step into a card that the film does not have. */
export function nextStep(place: FilmPlace, event: FilmEvent, { introMs, outroMs }: CardLengths): FilmStep | undefined {
  const step = steps[place][event]
  if (step === 'start-over') return introMs > 0 ? 'intro' : 'recording'
  return (step === 'intro' && introMs === 0) || (step === 'outro' && outroMs === 0) ? undefined : step
}

export type FilmMoment =
  | { readonly band: CardBand; readonly progress: number }
  | { readonly band: 'recording'; readonly recordingMs: TimelineMs }

/** What the film shows at a time. The recording's last moment is still its own. */
export function mapPlayheadToBand(time: CombinedMs, introMs: number, recordingMs: number, outroMs: number): FilmMoment {
  if (introMs > 0 && time < introMs) return { band: 'intro', progress: clampUnit(time / introMs) }
  const sinceIntro = time - introMs
  if (outroMs > 0 && sinceIntro > recordingMs) return { band: 'outro', progress: clampUnit((sinceIntro - recordingMs) / outroMs) }
  return { band: 'recording', recordingMs: clampRange(sinceIntro, 0, recordingMs) as TimelineMs }
}
