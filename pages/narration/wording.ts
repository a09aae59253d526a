// Times and amounts as the narration's texts say them.

import { minutesAndSeconds } from '../model/wording'

/** 45s, and from a minute on 2m05s. */
export function formatDurationShort(ms: number): string {
  const seconds = Math.floor(ms / 1000)
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${String(seconds % 60).padStart(2, '0')}s`
}

/** The nearest whole second as 2:05. */
export const formatMinSec = (seconds: number): string => minutesAndSeconds(Math.max(0, Math.round(seconds)))

export const pluralize = (count: number, word: string): string => `${count} ${word}${count === 1 ? '' : 's'}`
