/*
 * Turns a chosen look or transition into an edit of the document, and works out what the look
 * settings show for it. Looks are kept on the clips themselves, while transitions stand in a list
 * of their own and point at a clip by `atClipId`. The setters build the new lists and hand them to
 * `edit`; where a transition has no clip to go to, they return the given document itself. The
 * model reads the same two lists, for the selected clip or else for the whole video.
 */
import { minutesAndSeconds } from './wording'
import type { ClipRegion } from './clip'
import type { ClipEffect } from './clip-look'
import { clipEffectFingerprint, isClipEffectActive } from './clip-look'
import { cutClipIds, listClipBoundaries } from './clip-map'
import type { ClipTransition, ClipTransitionKind } from './clip-transition'
import { defaultTransitionDurationMs, dropOrphanTransitions } from './clip-transition'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import { selectedId } from './selection'

export interface TransitionChoice {
  readonly kind: ClipTransitionKind
  readonly durationMs: number
}

/** Gives an id for a new transition. */
export type NewId = () => string

/**
 * Takes the key off instead of setting it to undefined, so a clip without a look has no `effect`
 * field at all.
 */
function withEffect(clip: ClipRegion, effect: ClipEffect | null): ClipRegion {
  const { effect: _, ...plain } = clip
  return effect ? { ...plain, effect } : plain
}

/**
 * A null or unknown id matches no clip, and the list then goes to `edit` with the same clips in
 * it.
 */
export function setClipEffect(document: EditorDocument, clipId: string | null, effect: ClipEffect | null): Edit {
  const clipRegions = document.clipRegions.map((clip) => (clip.id === clipId ? withEffect(clip, effect) : clip))
  return { document: edit(document, { clipRegions }) }
}

export const setEffectOfWholeVideo = (document: EditorDocument, effect: ClipEffect | null): Edit => ({
  document: edit(document, { clipRegions: document.clipRegions.map((clip) => withEffect(clip, effect)) }),
  logged: { action: 'clip-look-whole-video', details: { preset: effect?.preset ?? null } },
})

/** The transitions with one of this kind at each of the clips; a transition that is replaced hands on its id. */
function withTransitionsAt(document: EditorDocument, clipIds: readonly string[], choice: TransitionChoice, newId: NewId): readonly ClipTransition[] {
  // Ids are looked up in what `dropOrphanTransitions` leaves, so a transition it drops neither
  // stays in the list nor hands on its id.
  const old = dropOrphanTransitions(document.clipTransitions, document.clipRegions)
  // What is replaced moves to the end: with transitions at a and b and a new one for a, the list
  // becomes b, a. `newId` is called just for clips that had none.
  return [
    ...old.filter(({ atClipId }) => !clipIds.includes(atClipId)),
    ...clipIds.map((atClipId) => ({ id: old.find((transition) => transition.atClipId === atClipId)?.id ?? newId(), atClipId, ...choice })),
  ]
}

export function setClipTransition(document: EditorDocument, clipId: string, choice: TransitionChoice | null, newId: NewId): Edit {
  // Without this check, a transition could be stored that points at no clip.
  if (!document.clipRegions.some(({ id }) => id === clipId)) return { document }
  return {
    document: edit(document, {
      clipTransitions: choice
        ? withTransitionsAt(document, [clipId], choice, newId)
        : document.clipTransitions.filter(({ atClipId }) => atClipId !== clipId),
    }),
    logged: { action: 'clip-transition', details: { clipId, kind: choice?.kind ?? null } },
  }
}

/** Puts the transition at every cut; `applied` says at how many. */
export function setTransitionAtAllCuts(document: EditorDocument, choice: TransitionChoice, newId: NewId): Edit & { readonly applied: number } {
  // The first clip has no boundary before it and so gets nothing here. Transitions at boundaries
  // that are no cut stay as they are.
  const cuts = listClipBoundaries(document.clipRegions).filter(({ isCut }) => isCut).map(({ clipId }) => clipId)
  return {
    document: edit(document, { clipTransitions: withTransitionsAt(document, cuts, choice, newId) }),
    applied: cuts.length,
    logged: { action: 'clip-transition-all-cuts', details: { kind: choice.kind, applied: cuts.length } },
  }
}

export function setTransitionOfWholeVideo(document: EditorDocument, choice: TransitionChoice | null, newId: NewId): Edit {
  // Unlike the boundaries above, these ids begin with the first clip, so the video's opening gets
  // the transition too.
  const targets = cutClipIds(document.clipRegions)
  // Taking transitions away still goes on without targets: null empties the whole list, including
  // those at places that are not cuts.
  if (choice && targets.length === 0) return { document }
  return {
    document: edit(document, { clipTransitions: choice ? withTransitionsAt(document, targets, choice, newId) : [] }),
    logged: { action: 'clip-transition-whole-video', details: { kind: choice?.kind ?? null } },
  }
}

/** What the look settings show: the selected clip's look, or that of the whole video. */
export interface ClipLookModel {
  readonly scope: 'clip' | 'video'
  readonly effect: ClipEffect | null
  /**
   * When true, `effect` is null, so a null effect alone does not mean that the clips are neutral.
   */
  readonly effectMixed: boolean
  readonly transition: { readonly kind: ClipTransitionKind | null; readonly durationMs: number }
  readonly transitionMixed: boolean
  readonly isFirstClip: boolean
  readonly boundaryIsCut: boolean
  readonly cutCount: number
  readonly selectedClipLabel: string | null
}

const formatTimeRange = (startMs: number, endMs: number) => `${minutesAndSeconds(startMs / 1000)}–${minutesAndSeconds(endMs / 1000)}`

/**
 * The duration falls back to the default, so there is a number to show even where no transition is
 * set.
 */
const shownTransition = (transition: ClipTransition | undefined) => ({
  kind: transition?.kind ?? null,
  durationMs: transition?.durationMs ?? defaultTransitionDurationMs,
})

/**
 * Null without clips, which the destructuring of the first clip further down relies on. A selected
 * id that is not among the clips gives the model of the whole video.
 */
export function buildClipLookModel(document: EditorDocument): ClipLookModel | null {
  const { clipRegions, clipTransitions } = document
  if (clipRegions.length === 0) return null
  const boundaries = listClipBoundaries(clipRegions)
  const cutCount = boundaries.filter(({ isCut }) => isCut).length
  const transitionAt = (clipId: string) => clipTransitions.find(({ atClipId }) => atClipId === clipId)

  const selected = clipRegions.find(({ id }) => id === selectedId(document, 'clip'))
  if (selected) {
    const boundary = boundaries.find(({ clipId }) => clipId === selected.id)
    return {
      scope: 'clip',
      effect: selected.effect ?? null,
      effectMixed: false,
      transition: shownTransition(transitionAt(selected.id)),
      transitionMixed: false,
      isFirstClip: !boundary,
      boundaryIsCut: boundary?.isCut ?? false,
      cutCount,
      selectedClipLabel: formatTimeRange(selected.startMs, selected.endMs),
    }
  }

  // Each clip is compared with the first by fingerprint, so a missing look equals a neutral one,
  // and 0.1001 equals 0.1004, as both are written 0.100.
  const [{ effect }] = clipRegions
  const effectMixed = clipRegions.some((clip) => clipEffectFingerprint(clip.effect) !== clipEffectFingerprint(effect))
  const targets = cutClipIds(clipRegions)
  const first = transitionAt(targets[0])
  // Two missing transitions count as alike, so a video without any is not mixed.
  const isLikeFirst = (transition: ClipTransition | undefined) =>
    transition?.kind === first?.kind && transition?.durationMs === first?.durationMs
  // The stored transitions are checked as well as the targets: one left at a boundary that is no
  // cut makes the video mixed if it differs from the first clip's.
  const transitionMixed = ![...targets.map(transitionAt), ...clipTransitions].every(isLikeFirst)
  return {
    scope: 'video',
    effect: !effectMixed && isClipEffectActive(effect) ? effect : null,
    effectMixed,
    transition: shownTransition(transitionMixed ? undefined : first),
    transitionMixed,
    isFirstClip: true,
    boundaryIsCut: false,
    cutCount,
    selectedClipLabel: null,
  }
}
