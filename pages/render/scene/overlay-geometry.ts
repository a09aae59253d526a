/*
 * Works out where the webcam and avatar bubbles lie in a container, and which webcam moment goes
 * with a screen moment. The size comes first, because the position needs it to know how much room
 * is left; the avatar's rectangle runs both steps and adds a corner radius. Results depend on the
 * arguments alone, so nothing is carried from call to call.
 */
import type { AvatarOverlay, BubbleCorner, BubblePosition } from '../../model/bubble'
import { bubbleCorners } from '../../model/bubble'
import { clampRange } from '../../model/values'
import { clampMediaTime } from '../../media/media-time'
import type { RoundedRect } from '../../model/rounded-rect'

/** Smaller than this a face is no longer recognised. */
const smallestBubble = 56

export interface BubbleSizeInput {
  containerWidth: number
  containerHeight: number
  /** Percent of the shorter side. */
  sizePercent: number
  margin: number
  zoomScale?: number
  /** The bubble shrinks while the camera is zoomed in. */
  reactToZoom?: boolean
}

/** Side length of the square webcam bubble. */
export function computeWebcamOverlaySize(input: BubbleSizeInput): number {
  const shorter = Math.min(input.containerWidth, input.containerHeight)
  const percent = clampRange(input.sizePercent, 10, 100)
  // Never below the smallest bubble, so the range stays valid in a tiny container; the bubble may
  // then stick out of it.
  const largest = Math.max(smallestBubble, shorter - 2 * Math.max(0, input.margin))
  // A missing, zero, negative or non-finite zoom counts as 1, which keeps the division below
  // finite.
  const zoom = input.reactToZoom && Number.isFinite(input.zoomScale) && input.zoomScale! > 0 ? input.zoomScale! : 1
  // In 1920 by 1080 at 20 percent, zoom 2 gives 216 / 2 = 108; zoom 4 would give 54 and is raised
  // to 56.
  return clampRange((shorter * percent) / 100 / zoom, smallestBubble, largest)
}

export interface BubblePositionInput {
  containerWidth: number
  containerHeight: number
  size: number
  margin: number
  positionPreset?: BubblePosition | null
  positionX: number
  positionY: number
  legacyCorner?: BubbleCorner
}

/** Top left corner of the bubble. */
export function computeWebcamOverlayPosition(input: BubblePositionInput): { x: number; y: number } {
  const margin = Math.max(0, input.margin)
  // Zero when the bubble does not fit, which leaves it at the margin whatever the anchor.
  const room = (length: number) => Math.max(0, length - input.size - 2 * margin)
  const anchor =
    input.positionPreset === 'custom'
      ? { x: clampRange(input.positionX, 0, 1), y: clampRange(input.positionY, 0, 1) }
      : positionPresetAnchor(input.positionPreset || input.legacyCorner)
  // With width 1920, size 108 and margin 24 the room is 1764, so a right anchor gives x = 1788 and
  // the bubble ends 24 before the edge.
  return { x: margin + room(input.containerWidth) * anchor.x, y: margin + room(input.containerHeight) * anchor.y }
}

/** Where a preset lies in the free room, as fractions of it. */
export function positionPresetAnchor(preset: string | undefined): { x: number; y: number } {
  // 'center' has no dash to split at, so it names both parts here.
  const [row, column] = preset === 'center' ? ['center', 'center'] : (preset ?? '').split('-')
  const across = { left: 0, center: 0.5, right: 1 }[column ?? '']
  const down = { top: 0, center: 0.5, bottom: 1 }[row ?? '']
  // Compared with undefined because 0 is a valid fraction; an unknown or absent preset lands at
  // the bottom right.
  return across === undefined || down === undefined ? { x: 1, y: 1 } : { x: across, y: down }
}

export function resolveWebcamCorner(preset: BubblePosition, fallback: BubbleCorner): BubbleCorner {
  return bubbleCorners.find((corner) => corner === preset) ?? fallback
}

type AvatarPlacement = Pick<AvatarOverlay, 'size' | 'margin' | 'positionPreset' | 'positionX' | 'positionY' | 'shape'>

/** Null while the container has no size. */
export function computeAvatarOverlayRect(input: {
  containerWidth: number
  containerHeight: number
  settings: AvatarPlacement
}): RoundedRect | null {
  const { containerWidth, containerHeight, settings } = input
  // The negated comparison turns NaN away too, and the sum catches infinite sides.
  if (!(containerWidth > 0 && containerHeight > 0 && Number.isFinite(containerWidth + containerHeight))) return null
  const container = { containerWidth, containerHeight, margin: settings.margin }
  // No zoom is passed on, so the avatar keeps its size while the camera zooms.
  const size = computeWebcamOverlaySize({ ...container, sizePercent: settings.size })
  const position = computeWebcamOverlayPosition({
    ...container,
    size,
    positionPreset: settings.positionPreset,
    positionX: settings.positionX ?? 1,
    positionY: settings.positionY ?? 1,
    legacyCorner: 'bottom-right',
  })
  const radius = settings.shape === 'circle' ? size / 2 : Math.round(0.12 * size)
  return { ...position, width: size, height: size, radius }
}

/** The moment of the webcam recording that belongs to a moment of the screen recording, in seconds. */
export function getWebcamSourceTime(input: {
  currentTime: number
  webcamDuration?: number | null
  timeOffsetMs: number
}): number {
  // A positive offset leads to an earlier webcam moment: 10 s with 1500 ms gives 8.5 s.
  const offsetSec = Number.isFinite(input.timeOffsetMs) ? input.timeOffsetMs / 1000 : 0
  return clampMediaTime(input.currentTime - offsetSec, input.webcamDuration)
}
