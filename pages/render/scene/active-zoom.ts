import type { ZoomDepth, ZoomFocus, ZoomRegion } from '../../model/zoom'
import { zoomDepthScales } from '../../model/zoom'
import { smoothZoomInDurationMs, smoothZoomOutDurationMs } from '../../model/motion'
import type { PlayedTimeline } from '../../model/played-timeline'
import type { TrimRegion } from '../../model/region'
import type { SourceMs } from '../../model/time'
import { connectedZoomEase, zoomEase } from './easing'
import { beforeFilmEnd, keptSpans, upToCut } from './played-steps'
import { SpanIndex } from './span-index'

export type SourceZoom = ZoomRegion<SourceMs>

export interface ActiveZoomOptions {
  connectZooms?: boolean
  zoomInDurationMs?: number
  zoomOutDurationMs?: number
  zoomSmoothness?: number
  /** Left-out footage: what lies on both sides of it is near. */
  trimRegions?: readonly TrimRegion[]
  /** The film comes to its end with the camera at rest. */
  played?: PlayedTimeline
}

/** The camera's way from one zoom straight to the next. */
export interface ZoomTransition {
  /** Eased, 0 to 1. */
  progress: number
  from: SourceZoom
  to: SourceZoom
  startFocus: ZoomFocus
  endFocus: ZoomFocus
  startScale: number
  endScale: number
}

export interface ActiveZoomState {
  /** A copy whose focus keeps the camera's window inside the video. */
  region: SourceZoom | null
  /** How far the camera is zoomed in, 0 to 1. */
  strength: number
  /** The scale in between two connected zooms. */
  blendedScale: number | null
  transition: ZoomTransition | null
  /** The camera has come straight from the zoom before. */
  isConnected: boolean
}

/** The camera runs this much behind the timeline, so that a zoom seems to answer what happens. */
const lagMs = 200
const leadMs = 1000
const tailMs = 500
const longestConnectedGapMs = 1350
const connectionMs = 1000
const connectionRestMs = 500

/** Keeps the window that the camera shows inside the video. */
export function clampFocusForScale(focus: ZoomFocus, scale: number): ZoomFocus {
  const half = 1 / (2 * Math.max(1, scale))
  const within = (value: number) => Math.min(1 - half, Math.max(half, Number.isNaN(value) ? 0.5 : value))
  return { cx: within(focus.cx), cy: within(focus.cy) }
}

export function clampFocusForDepth(focus: ZoomFocus, depth: ZoomDepth): ZoomFocus {
  return clampFocusForScale(focus, zoomScale(depth))
}

export const zoomScale = (depth: ZoomDepth): number => zoomDepthScales[depth] ?? zoomDepthScales[3]

interface Envelope {
  rampStart: number
  rampEnd: number
  rampMs: number
  /** Where zooming out begins. */
  fall: number
  fallMs: number
}

const inMs = ({ zoomInDurationMs = smoothZoomInDurationMs }: ActiveZoomOptions) => Math.max(1, zoomInDurationMs)
const outMs = ({ zoomOutDurationMs = smoothZoomOutDurationMs }: ActiveZoomOptions) => Math.max(1, zoomOutDurationMs)

/** The camera's springs take about so long to come to rest; smooth ones take longer, up to twice as long. */
const restMs = 1200

/** The last moment at which the camera can set out and come to rest before the film ends. */
const lastStartMs = (moveMs: number, { played, zoomSmoothness = 0.5 }: ActiveZoomOptions) =>
  played ? beforeFilmEnd(played, Math.max(moveMs, restMs, 2 * restMs * zoomSmoothness)) : Infinity

/**
 * Where zooming out begins, on the lagged clock, but not before the camera has arrived. A film that ends before the camera
 * would be back ends zoomed in.
 */
function fallOf({ endMs }: SourceZoom, options: ActiveZoomOptions, arrivalMs = -Infinity): number {
  const fall = Math.max(endMs - tailMs, arrivalMs)
  return fall + lagMs > lastStartMs(outMs(options), options) ? Infinity : fall
}

/** Times on the lagged clock. */
function envelopeOf(region: SourceZoom, options: ActiveZoomOptions): Envelope {
  const rampMs = inMs(options)
  const fallMs = outMs(options)
  const rampStart = Math.min(region.startMs + leadMs - smoothZoomInDurationMs, lastStartMs(rampMs, options) - lagMs)
  let rampEnd = rampStart + rampMs
  let fall = fallOf(region, options)
  // Too short for both: turn back half-way.
  if (rampEnd > fall) rampEnd = fall = (rampEnd + fall) / 2
  return { rampStart, rampEnd, rampMs, fall, fallMs }
}

/** How far the camera is zoomed into one region that is connected to no other, 0 to 1. */
export function zoomEnvelopeStrength(region: SourceZoom, timeMs: number, options: ActiveZoomOptions = {}): number {
  const { rampStart, rampEnd, rampMs, fall, fallMs } = envelopeOf(region, options)
  const time = timeMs - lagMs
  if (time < rampStart || time > fall + fallMs) return 0
  if (time < rampEnd) return zoomEase((time - rampStart) / rampMs)
  if (time <= fall) return 1
  return 1 - zoomEase(Math.min(1, (time - fall) / fallMs))
}

/** The first moment of a zoom at which the camera has arrived in it, from the whole picture or from the zoom before. */
export function zoomArrivalMs(zooms: readonly SourceZoom[], zoom: SourceZoom, options: ActiveZoomOptions = {}): number {
  const into = planOf(zooms, options).linkInto.get(zoom)
  const arrivalMs = into ? into.endMs : envelopeOf(zoom, options).rampEnd + lagMs
  return Math.min(zoom.endMs, Math.max(zoom.startMs, arrivalMs))
}

interface ZoomLink {
  startMs: number
  endMs: number
  from: SourceZoom
  to: SourceZoom
}

interface ZoomPlan {
  regions: SpanIndex<SourceZoom>
  links: SpanIndex<ZoomLink>
  linkInto: ReadonlyMap<SourceZoom, ZoomLink>
  linkOutOf: ReadonlyMap<SourceZoom, ZoomLink>
}

interface KnownPlans {
  trimRegions: readonly TrimRegion[]
  lastLinkMs: number
  connected?: ZoomPlan
  single?: ZoomPlan
}

const plans = new WeakMap<readonly SourceZoom[], KnownPlans>()
const noTrims: readonly TrimRegion[] = []

function planOf(zooms: readonly SourceZoom[], options: ActiveZoomOptions): ZoomPlan {
  const { connectZooms = false, trimRegions = noTrims } = options
  const lastLinkMs = lastStartMs(connectionMs + connectionRestMs, options)
  let known = plans.get(zooms)
  if (known?.trimRegions !== trimRegions || known.lastLinkMs !== lastLinkMs) plans.set(zooms, (known = { trimRegions, lastLinkMs }))
  return connectZooms ? (known.connected ??= makePlan(zooms, trimRegions, lastLinkMs)) : (known.single ??= makePlan(zooms, null))
}

/** @param trimRegions null for zooms that are not connected */
function makePlan(zooms: readonly SourceZoom[], trimRegions: readonly TrimRegion[] | null, lastLinkMs = Infinity): ZoomPlan {
  let regions = new SpanIndex(zooms)
  const links: ZoomLink[] = []
  for (let index = 1; trimRegions && index < regions.items.length; index++) {
    const from = regions.items[index - 1]!
    const to = regions.items[index]!
    if (to.startMs - from.endMs > longestConnectedGapMs) {
      const playedMs = keptSpans(trimRegions, from.endMs, to.startMs).reduce((sum, { startMs, endMs }) => sum + endMs - startMs, 0)
      // The camera changes over with the footage, and glides.
      if (playedMs <= longestConnectedGapMs) links.push({ startMs: upToCut(trimRegions, from.endMs, to.startMs), endMs: upToCut(trimRegions, to.startMs, from.endMs), from, to })
      continue
    }
    // A zoom that ends before the camera has arrived at it still lets that move finish.
    const startMs = Math.max(Math.min(from.endMs + lagMs, lastLinkMs), links.at(-1)?.endMs ?? -Infinity)
    // The film ends before the camera could arrive, so it stays where it is.
    if (startMs > lastLinkMs) {
      regions = new SpanIndex(regions.items.slice(0, index))
      break
    }
    links.push({ startMs, endMs: startMs + connectionMs, from, to })
  }
  return {
    regions,
    links: new SpanIndex(links),
    linkInto: new Map(links.map((link) => [link.to, link])),
    linkOutOf: new Map(links.map((link) => [link.from, link])),
  }
}

/** The zoom that holds the camera at a time, and how strongly. */
export function resolveActiveZoom(
  zooms: readonly SourceZoom[],
  timeMs: number,
  options: ActiveZoomOptions = {},
): ActiveZoomState {
  const plan = planOf(zooms, options)

  let current: ZoomLink | null = null
  plan.links.around(timeMs, timeMs, (link) => (current ??= link))
  if (current) return inTransition(current, timeMs)

  let region: SourceZoom | null = null
  let strength = 0
  // A region shorter than its own zoom-in turns back only half-way between the two, which may lie behind its end.
  const reach = Math.max(outMs(options), connectionMs) + tailMs + leadMs + inMs(options)
  const fromMs = Math.min(timeMs - reach, lastStartMs(outMs(options), options))
  // So long before a zoom the camera may be there, coming over a cut; at the film's end it is there in any case.
  const toMs = timeMs > lastStartMs(inMs(options), options) ? Infinity : timeMs + longestConnectedGapMs
  plan.regions.around(fromMs, toMs, (candidate) => {
    const its = strengthIn(plan, candidate, timeMs, options)
    if (its > 0 && (its > strength || (its === strength && candidate.startMs > region!.startMs))) {
      region = candidate
      strength = its
    }
  })
  return { region: region && withinVideo(region), strength, blendedScale: null, transition: null, isConnected: region !== null && plan.linkInto.has(region) }
}

const withinVideo = (region: SourceZoom): SourceZoom => ({ ...region, focus: clampFocusForDepth(region.focus, region.depth) })

function inTransition(link: ZoomLink, timeMs: number): ActiveZoomState {
  const progress = connectedZoomEase((timeMs - link.startMs) / (link.endMs - link.startMs))
  const startScale = zoomScale(link.from.depth)
  const endScale = zoomScale(link.to.depth)
  const startFocus = clampFocusForScale(link.from.focus, startScale)
  const endFocus = clampFocusForScale(link.to.focus, endScale)
  const focus = {
    cx: startFocus.cx + (endFocus.cx - startFocus.cx) * progress,
    cy: startFocus.cy + (endFocus.cy - startFocus.cy) * progress,
  }
  return {
    region: { ...link.to, focus },
    strength: 1,
    blendedScale: startScale + (endScale - startScale) * progress,
    transition: { progress, from: link.from, to: link.to, startFocus, endFocus, startScale, endScale },
    isConnected: true,
  }
}

function strengthIn(plan: ZoomPlan, region: SourceZoom, timeMs: number, { played, ...others }: ActiveZoomOptions): number {
  // Zooms before the last one give way to the next, and so never see the film's end.
  const options = region === plan.regions.items.at(-1) ? { ...others, played } : others
  const into = plan.linkInto.get(region)
  const outOf = plan.linkOutOf.get(region)
  if (outOf && timeMs >= outOf.startMs) return 0
  if (into && timeMs < into.startMs) return 0
  if (!into && !outOf) return zoomEnvelopeStrength(region, timeMs, options)

  const { rampStart, rampEnd, rampMs, fallMs } = envelopeOf(region, options)
  const time = timeMs - lagMs
  if (!into && time < rampEnd) return time < rampStart ? 0 : zoomEase((time - rampStart) / rampMs)
  // Between connected zooms the camera stays in: it neither dips before leaving nor before it has arrived.
  if (outOf) return 1
  const fall = fallOf(region, options, into!.endMs - lagMs)
  return time <= fall ? 1 : 1 - zoomEase(Math.min(1, (time - fall) / fallMs))
}
