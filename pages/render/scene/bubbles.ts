import { isCutOut, type AvatarOverlay, type WebcamSettings } from '../../model/bubble'
import type { Span } from '../../model/region'
import type { PlayedMs } from '../../model/time'
import { clampUnit } from '../../model/values'
import { clampMediaTime } from '../../media/media-time'
import { cropRegionToSourceRect } from './crop'
import { smoothStep } from './easing'
import type { FilmId, FilmLayer } from './layers'
import type { Rect, Size } from './layout'
import { computeAvatarOverlayRect, computeWebcamOverlayPosition, computeWebcamOverlaySize, getWebcamSourceTime } from './overlay-geometry'
import type { RoundedRect } from '../../model/rounded-rect'
import { bubbleShadow } from '../../model/shadow'

/** What is known of a film once it has opened. */
export interface FilmSize extends Size {
  durationSec?: number | null
}

/** Films that are not known yet have no layer. */
export type FilmSizes = { readonly [id in FilmId]?: FilmSize | null }

export interface BubbleProject {
  webcam: WebcamSettings | null
  avatar: AvatarOverlay | null
}

/** The files of the films that the project shows over the picture. */
export const filmPathsOf = ({ webcam, avatar }: BubbleProject): { [id in FilmId]: string | null } => ({
  webcam: webcam?.enabled ? webcam.sourcePath : null,
  avatar: avatar?.enabled ? avatar.sourcePath : null,
})

/** Bubbles are placed on the reference canvas, so that margins, corners and the smallest size keep their proportions. */
const referenceOf = (canvas: Size, factor: number) => ({ containerWidth: canvas.width / factor, containerHeight: canvas.height / factor })

export function webcamLayer(
  webcam: WebcamSettings | null,
  film: FilmSize | null | undefined,
  canvas: Size,
  factor: number,
  zoomScale: number,
  timeMs: number,
): FilmLayer | null {
  if (!webcam?.enabled || !film || factor <= 0) return null
  const container = { ...referenceOf(canvas, factor), margin: webcam.margin }
  const size = computeWebcamOverlaySize({ ...container, sizePercent: webcam.size, zoomScale, reactToZoom: webcam.reactToZoom })
  const { x, y } = computeWebcamOverlayPosition({
    ...container,
    size,
    positionPreset: webcam.positionPreset,
    positionX: webcam.positionX,
    positionY: webcam.positionY,
    legacyCorner: webcam.corner,
  })
  const outline = scaled({ x, y, width: size, height: size, radius: webcam.cornerRadius }, factor)
  const { sx, sy, sw, sh } = cropRegionToSourceRect(webcam.cropRegion, film.width, film.height)
  return {
    kind: 'film',
    id: 'webcam',
    outline,
    picture: covering(outline, { x: sx, y: sy, width: sw, height: sh }, film, { x: 0.5, y: 0.5 }),
    shown: { x: sx / film.width, y: sy / film.height, width: sw / film.width, height: sh / film.height },
    shadow: bubbleShadow(outline.width, { offset: 0.06, blur: 0.22, alpha: webcam.shadow }),
    mirror: webcam.mirror,
    timeSec: getWebcamSourceTime({ currentTime: timeMs / 1000, webcamDuration: film.durationSec, timeOffsetMs: webcam.timeOffsetMs }),
  }
}

const spotlightRampMs = 450

/** How far the avatar has grown from its bubble to the whole frame: it takes its time at both ends of a spotlight. */
export function avatarSpotlightStrength(regions: readonly Span<number>[], timeMs: number): number {
  const strengths = regions.map(({ startMs, endMs }) => {
    return smoothStep(clampUnit(Math.min(timeMs - startMs, endMs - timeMs) / Math.min(spotlightRampMs, (endMs - startMs) / 2)))
  })
  return Math.max(0, ...strengths)
}

/** The avatar speaks the narration of the edited video, so its clip goes by when things play. */
export function avatarLayer(
  { avatar, avatarStartMs, avatarRegions }: { avatar: AvatarOverlay | null; avatarStartMs: PlayedMs; avatarRegions: readonly Span<PlayedMs>[] },
  film: FilmSize | null | undefined,
  canvas: Size,
  factor: number,
  playedMs: number,
): FilmLayer | null {
  if (!avatar?.enabled || !film || factor <= 0) return null
  const rect = computeAvatarOverlayRect({ ...referenceOf(canvas, factor), settings: avatar })
  if (!rect) return null
  const bubble = scaled(rect, factor)
  const strength = avatarSpotlightStrength(avatarRegions, playedMs)
  const outline = between(bubble, { x: 0, y: 0, ...canvas, radius: 0 }, strength)
  return {
    kind: 'film',
    id: 'avatar',
    outline,
    picture: covering(outline, { x: 0, y: 0, ...film }, film, { x: avatar.framingX / 100, y: avatar.framingY / 100 }),
    shown: { x: 0, y: 0, width: 1, height: 1 },
    // A frame has none, and one that grew along would be as large as the frame. Around a cut-out there is nothing to cast it.
    shadow: bubbleShadow(bubble.width, { offset: 0.05, blur: 0.18, alpha: isCutOut(avatar) ? 0 : 0.35 * (1 - strength) }),
    mirror: false,
    timeSec: clampMediaTime((playedMs - avatarStartMs) / 1000, film.durationSec),
  }
}

/** Where a whole picture lies when a part of it covers the box; `framing` says which side of the part may be cut off. */
export function covering(box: Rect, part: Rect, whole: Size, framing: { x: number; y: number }): Rect {
  const scale = Math.max(box.width / part.width, box.height / part.height)
  return {
    x: box.x + (box.width - part.width * scale) * framing.x - part.x * scale,
    y: box.y + (box.height - part.height * scale) * framing.y - part.y * scale,
    width: whole.width * scale,
    height: whole.height * scale,
  }
}

function between(from: RoundedRect, to: RoundedRect, share: number): RoundedRect {
  const part = (key: keyof RoundedRect) => from[key] + (to[key] - from[key]) * share
  return { x: part('x'), y: part('y'), width: part('width'), height: part('height'), radius: part('radius') }
}

const scaled = ({ x, y, width, height, radius }: RoundedRect, factor: number): RoundedRect => ({
  x: x * factor,
  y: y * factor,
  width: width * factor,
  height: height * factor,
  radius: radius * factor,
})
