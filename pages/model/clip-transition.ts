/*
 * Defines the transitions between clips and turns stored data of unknown shape into a valid list
 * of them. Entries are checked one by one and reduced to one per clip, then those whose clip is
 * gone are dropped.
 */
import { frozen } from './frozen'
import { clampFinite, isRecord, toNumber } from './values'

export const clipTransitionKinds = frozen(['fade-black', 'fade-white', 'blur', 'zoom', 'slide'])
export type ClipTransitionKind = (typeof clipTransitionKinds)[number]

/**
 * The `Record` type makes a kind without a label a compile error.
 */
export const clipTransitionLabels: Readonly<Record<ClipTransitionKind, string>> = frozen({
  'fade-black': 'Fade black',
  'fade-white': 'Fade white',
  blur: 'Blur',
  zoom: 'Zoom',
  slide: 'Slide',
})

/** A transition into the clip `atClipId`, half of it before the clip's start. A clip has at most one. */
export interface ClipTransition {
  readonly id: string
  readonly atClipId: string
  readonly kind: ClipTransitionKind
  readonly durationMs: number
}

export const defaultTransitionDurationMs = 600
export const transitionDurationRange = frozen({ min: 200, max: 2000, step: 100 })

/** The transitions whose clip exists; the same list when none had to go. */
export function dropOrphanTransitions(
  transitions: readonly ClipTransition[],
  clips: readonly { readonly id: string }[],
): readonly ClipTransition[] {
  const ids = new Set(clips.map(({ id }) => id))
  // Returning the same list lets callers detect by identity that nothing changed.
  return transitions.every(({ atClipId }) => ids.has(atClipId)) ? transitions : transitions.filter(({ atClipId }) => ids.has(atClipId))
}

export function normalizeClipTransitions(stored: unknown, clips: readonly { readonly id: string }[]): readonly ClipTransition[] {
  if (!Array.isArray(stored)) return []
  const byClip = new Map<string, ClipTransition>()
  for (const entry of stored) {
    if (!isRecord(entry)) continue
    const { id, atClipId, kind, durationMs } = entry
    // The first valid entry for a clip wins; a rejected one does not take the place, as the map is
    // written last.
    if (typeof id !== 'string' || typeof atClipId !== 'string' || byClip.has(atClipId)) continue
    if (!clipTransitionKinds.includes(kind as ClipTransitionKind)) continue
    const { min, max } = transitionDurationRange
    // A missing or null duration becomes 600. The limits are whole numbers, so rounding cannot
    // leave the range.
    const length = Math.round(clampFinite(toNumber(durationMs ?? defaultTransitionDurationMs), min, max))
    byClip.set(atClipId, { id, atClipId, kind: kind as ClipTransitionKind, durationMs: length })
  }
  return dropOrphanTransitions([...byClip.values()], clips)
}
