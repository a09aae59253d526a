import type { ClipRegion, ClipSegment } from '../../model/clip'
import { clipSpeed } from '../../model/clip'
import type { ClipEffect, ClipEffectPreset } from '../../model/clip-look'
import { isClipEffectActive } from '../../model/clip-look'
import { mapClipSegments } from '../../model/clip-map'
import type { ClipTransition, ClipTransitionKind } from '../../model/clip-transition'
import { countWhile } from '../../model/count-while'
import { clampFinite, clampUnit } from '../../model/values'
import type { ColorMatrix } from './color-matrix'
import {
  blendColorMatrices,
  brightnessOffsetMatrix,
  channelScaleMatrix,
  colorMatrixIdentity,
  contrastMatrix,
  multiplyColorMatrices,
  saturationMatrix,
  sepiaMatrix,
} from './color-matrix'
import { easeInOutQuad } from './easing'

export interface ClipTransitionState {
  kind: ClipTransitionKind
  /** Eased; 1 at the cut. */
  intensity: number
  /** "out" while the previous clip ends, "in" while this one begins. */
  side: 'out' | 'in'
  /** How much of that half has passed. */
  sideProgress: number
}

/** The look of the video at one instant. */
export interface ClipLookState {
  effect: ClipEffect | null
  transition: ClipTransitionState | null
}

const emptyClipLookState: Readonly<ClipLookState> = Object.freeze({ effect: null, transition: null })

const presetSteps: Record<ClipEffectPreset, readonly ColorMatrix[]> = {
  none: [],
  bw: [saturationMatrix(0), contrastMatrix(1.1)],
  sepia: [sepiaMatrix],
  vivid: [saturationMatrix(1.45), contrastMatrix(1.08)],
  warm: [channelScaleMatrix(1.08, 1.01, 0.88), brightnessOffsetMatrix(0.02, 0.01, 0)],
  cool: [channelScaleMatrix(0.9, 1, 1.1), brightnessOffsetMatrix(0, 0.005, 0.02)],
  faded: [saturationMatrix(0.75), contrastMatrix(0.82), brightnessOffsetMatrix(0.05, 0.05, 0.05)],
  dramatic: [saturationMatrix(0.8), contrastMatrix(1.35)],
  vintage: [
    blendColorMatrices(colorMatrixIdentity, sepiaMatrix, 0.55),
    contrastMatrix(0.88),
    brightnessOffsetMatrix(0.04, 0.03, 0),
  ],
}

/** Null when the effect changes no colour. */
export function buildClipEffectMatrix(effect: ClipEffect | null | undefined): ColorMatrix | null {
  if (!isClipEffectActive(effect)) return null
  const { preset, brightness, contrast, saturation } = effect
  const colors = [brightness, contrast, saturation].some((value) => Math.abs(value) > 0.001)
  if (preset === 'none' && !colors) return null
  const lift = 0.25 * clampFinite(brightness, -1, 1)
  return [
    ...(presetSteps[preset] ?? []),
    saturationMatrix(1 + clampFinite(saturation, -1, 1)),
    contrastMatrix(1 + 0.6 * clampFinite(contrast, -1, 1)),
    brightnessOffsetMatrix(lift, lift, lift),
  ].reduce((result, step) => multiplyColorMatrices(step, result), colorMatrixIdentity)
}

/** The blur of an effect in pixels of the reference canvas. */
export const clipEffectBlurPx = (effect: ClipEffect | null): number =>
  effect && effect.blur > 0.001 ? 16 * clampUnit(effect.blur) : 0

/** What a transition asks of the picture at one instant. */
export interface ClipTransitionLook {
  /** Sinks the whole frame into a colour. */
  dip: { color: 'black' | 'white'; amount: number } | null
  /** Pixels of the reference canvas. */
  blurPx: number
  zoomBlurStrength: number
  scale: number
  /** Fraction of the frame's width. */
  offsetX: number
}

const neutralClipTransitionLook: Readonly<ClipTransitionLook> = Object.freeze({
  dip: null,
  blurPx: 0,
  zoomBlurStrength: 0,
  scale: 1,
  offsetX: 0,
})

export function clipTransitionLook(transition: ClipTransitionState | null): ClipTransitionLook {
  const look = { ...neutralClipTransitionLook }
  if (!transition) return look
  const { kind, intensity, side, sideProgress } = transition
  if (kind === 'fade-black') look.dip = { color: 'black', amount: intensity }
  if (kind === 'fade-white') look.dip = { color: 'white', amount: intensity }
  if (kind === 'blur') look.blurPx = 28 * intensity
  if (kind === 'zoom') {
    look.zoomBlurStrength = 0.35 * intensity
    look.scale = 1 + 0.12 * intensity
  }
  if (kind === 'slide') {
    const moved = easeInOutQuad(sideProgress)
    look.offsetX = side === 'out' ? -moved : 1 - moved
  }
  return look
}

interface ClipTransitionWindow {
  transition: ClipTransition
  /** Where the clip before ends: playing leaves out the room between the two. */
  outEnd: number
  boundary: number
  outHalf: number
  inHalf: number
}

export interface ClipLookResolver {
  /** No clip has a look and no transition a clip. */
  isEmpty: boolean
  atTimelineMs(timeMs: number): ClipLookState
  atSourceMs(timeMs: number): ClipLookState
}

/** Works out once what every frame asks: which look and which transition apply at a time. */
export function createClipLookResolver(
  clipRegions: readonly ClipRegion[] = [],
  clipTransitions: readonly ClipTransition[] = [],
): ClipLookResolver {
  const segments = mapClipSegments(clipRegions)
  const windows = transitionWindows(segments, clipTransitions)
  const hasEffects = segments.some(({ clip }) => isClipEffectActive(clip.effect))
  if (!hasEffects && windows.length === 0) {
    return { isEmpty: true, atTimelineMs: () => emptyClipLookState, atSourceMs: () => emptyClipLookState }
  }

  const findInTimeline = segmentFinder(segments, 'timelineStartMs', 'timelineEndMs')
  const findInSource = segmentFinder(segments, 'sourceStartMs', 'sourceEndMs')
  const last = segments.at(-1)!

  const atTimelineMs = (timeMs: number): ClipLookState => {
    const segment = findInTimeline(timeMs) ?? (timeMs >= last.timelineEndMs ? last : null)
    const effect = segment?.clip.effect
    return { effect: isClipEffectActive(effect) ? effect : null, transition: transitionAt(windows, timeMs) }
  }
  return {
    isEmpty: false,
    atTimelineMs,
    atSourceMs(timeMs) {
      const segment = findInSource(timeMs)
      if (segment) return atTimelineMs(segment.timelineStartMs + (timeMs - segment.sourceStartMs) / clipSpeed(segment.clip))
      return atTimelineMs(timeMs >= last.sourceEndMs ? last.timelineEndMs : timeMs)
    },
  }
}

function transitionWindows(segments: readonly ClipSegment[], transitions: readonly ClipTransition[]): ClipTransitionWindow[] {
  const byClip = new Map(transitions.map((transition) => [transition.atClipId, transition]))
  return segments.flatMap((segment, index) => {
    const transition = byClip.get(segment.clip.id)
    if (!transition) return []
    const half = transition.durationMs / 2
    const previous = segments[index - 1]
    // Neither half reaches past the middle of its clip, where another transition may begin.
    const halfOf = ({ timelineStartMs, timelineEndMs }: ClipSegment) => Math.min(half, (timelineEndMs - timelineStartMs) / 2)
    return {
      transition,
      outEnd: previous?.timelineEndMs ?? 0,
      boundary: segment.timelineStartMs,
      outHalf: previous ? halfOf(previous) : 0,
      inHalf: halfOf(segment),
    }
  })
}

function transitionAt(windows: readonly ClipTransitionWindow[], timeMs: number): ClipTransitionState | null {
  // Windows follow one another in time, so only the first that has not ended can hold it.
  const window = windows[countWhile(windows.length, (at) => windows[at]!.boundary + windows[at]!.inHalf < timeMs)]
  if (!window) return null
  const { transition, outEnd, boundary, outHalf, inHalf } = window
  if (timeMs < boundary && timeMs <= outEnd && outEnd - timeMs <= outHalf && outHalf > 0) {
    const progress = 1 - (outEnd - timeMs) / outHalf
    return { kind: transition.kind, intensity: easeInOutQuad(progress), side: 'out', sideProgress: progress }
  }
  if (timeMs >= boundary && inHalf > 0) {
    const progress = (timeMs - boundary) / inHalf
    return { kind: transition.kind, intensity: easeInOutQuad(1 - progress), side: 'in', sideProgress: progress }
  }
  return null
}

type Edge = 'timelineStartMs' | 'timelineEndMs' | 'sourceStartMs' | 'sourceEndMs'

/** Clips may show the recording out of order; only then does a search have to go through them all. */
function segmentFinder(segments: readonly ClipSegment[], start: Edge, end: Edge) {
  const holds = (segment: ClipSegment | undefined, timeMs: number) =>
    segment !== undefined && segment[start] <= timeMs && timeMs < segment[end]
  const ordered = segments.every((segment, index) => index === 0 || segment[start] >= segments[index - 1]![end])
  return (timeMs: number): ClipSegment | null => {
    if (!ordered) return segments.find((segment) => holds(segment, timeMs)) ?? null
    const segment = segments[countWhile(segments.length, (at) => segments[at]![end] <= timeMs)]
    return holds(segment, timeMs) ? segment! : null
  }
}
