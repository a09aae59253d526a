import { frozen } from './frozen'
import type { CropRegion } from './framing'
import { defaultCropRegion, normalizeCropRegion } from './framing'
import type { Region } from './region'
import { booleanOr, clampOrDefault, isFiniteNumber, oneOfOrDefault, recordOrEmpty, roundedOr, textOr } from './values'

export const bubbleCorners = frozen(['top-left', 'top-right', 'bottom-left', 'bottom-right'])
export type BubbleCorner = (typeof bubbleCorners)[number]

export const bubblePlaces = frozen([
  'top-left', 'top-center', 'top-right',
  'center-left', 'center', 'center-right',
  'bottom-left', 'bottom-center', 'bottom-right',
])
const bubblePositions = frozen([...bubblePlaces, 'custom'])
/** Where a bubble sits; "custom" goes by `positionX` and `positionY`, fractions of the free room. */
export type BubblePosition = (typeof bubblePositions)[number]

/** The webcam recording, shown as a bubble over the video. */
export interface WebcamSettings {
  readonly enabled: boolean
  readonly sourcePath: string | null
  /** How much later than the screen the webcam began to record. */
  readonly timeOffsetMs: number
  readonly mirror: boolean
  readonly cropRegion: CropRegion
  readonly positionPreset: BubblePosition
  readonly positionX: number
  readonly positionY: number
  /** The placement of earlier versions, used only by records without a position. */
  readonly corner: BubbleCorner
  /** Percent of the frame's shorter side. */
  readonly size: number
  /** The bubble shrinks while the camera is zoomed in. */
  readonly reactToZoom: boolean
  readonly cornerRadius: number
  readonly shadow: number
  readonly margin: number
}

export const defaultWebcamSettings: WebcamSettings = frozen({
  enabled: false,
  sourcePath: null,
  timeOffsetMs: 0,
  mirror: true,
  cropRegion: defaultCropRegion,
  positionPreset: 'bottom-right',
  positionX: 1,
  positionY: 1,
  corner: 'bottom-right',
  size: 40,
  reactToZoom: true,
  cornerRadius: 90,
  shadow: 0.67,
  margin: 24,
})

export const webcamSettingRanges = frozen({
  positionX: { min: 0, max: 1, step: 0.01 },
  positionY: { min: 0, max: 1, step: 0.01 },
  size: { min: 10, max: 100, step: 1 },
  cornerRadius: { min: 0, max: 160, step: 1 },
  shadow: { min: 0, max: 1, step: 0.01 },
  margin: { min: 0, max: 96, step: 1 },
})

/** A generated talking head. It belongs to its recording, and no project file holds it. */
export interface AvatarOverlay {
  readonly enabled: boolean
  readonly sourcePath: string | null
  /** The narration's take that the clip speaks; null where nobody has noted it. */
  readonly takePath: string | null
  /** The person's look in the avatar service's library; null for a photo of the user's own. */
  readonly lookId: string | null
  /** A picture of the chosen avatar, shown until there is a clip. */
  readonly previewUrl: string | null
  readonly positionPreset: BubblePosition
  readonly positionX: number
  readonly positionY: number
  readonly size: number
  readonly shape: 'box' | 'circle'
  /** The visible window of the clip, in percent. */
  readonly framingX: number
  readonly framingY: number
  readonly margin: number
  readonly muted: boolean
}

/** Who speaks, and what. */
type AvatarPerson = Pick<AvatarOverlay, 'enabled' | 'sourcePath' | 'takePath' | 'lookId' | 'previewUrl'>
/** How the avatar stands and sounds, whoever it is. */
export type AvatarPlacing = Omit<AvatarOverlay, keyof AvatarPerson>

export const nobody: AvatarPerson = frozen({ enabled: false, sourcePath: null, takePath: null, lookId: null, previewUrl: null })

export const defaultAvatarOverlay: AvatarOverlay = frozen({
  ...nobody,
  positionPreset: 'bottom-right',
  positionX: 1,
  positionY: 1,
  size: 26,
  shape: 'box',
  framingX: 50,
  framingY: 22,
  margin: 24,
  muted: true,
})

/** A clip that has been made, whether the film shows it or not. */
export interface AvatarClip extends Pick<AvatarOverlay, 'takePath' | 'lookId' | 'previewUrl' | 'shape'> {
  readonly sourcePath: string
}

/** Whether both show the same person speaking the same. */
export const isSamePerson = (one: AvatarPerson, other: AvatarPerson): boolean =>
  one.enabled === other.enabled && one.sourcePath === other.sourcePath && (one.sourcePath !== null || one.previewUrl === other.previewUrl)

/** Clips of this kind have nothing behind the person. */
export const isCutOut = ({ sourcePath }: AvatarOverlay): boolean => sourcePath?.endsWith('.webm') ?? false

/** A stored record is made whole: nothing else reads it before it is drawn. */
export function normalizeAvatarOverlay(value: unknown): AvatarOverlay {
  const stored = recordOrEmpty(value)
  const fallback = defaultAvatarOverlay
  const percent = (key: 'framingX' | 'framingY') => clampOrDefault(stored[key], { min: 0, max: 100 }, fallback[key])
  const number = (key: 'size' | 'margin' | 'positionX' | 'positionY') => clampOrDefault(stored[key], webcamSettingRanges[key], fallback[key])
  return {
    enabled: booleanOr(stored.enabled, fallback.enabled),
    sourcePath: textOr(stored.sourcePath, null),
    takePath: textOr(stored.takePath, null),
    lookId: textOr(stored.lookId, null),
    previewUrl: textOr(stored.previewUrl, null),
    positionPreset: oneOfOrDefault(stored.positionPreset, bubblePositions, fallback.positionPreset),
    positionX: number('positionX'),
    positionY: number('positionY'),
    size: number('size'),
    shape: stored.shape === 'circle' ? 'circle' : fallback.shape,
    framingX: percent('framingX'),
    framingY: percent('framingY'),
    margin: number('margin'),
    muted: booleanOr(stored.muted, fallback.muted),
  }
}

/** A stretch in which the avatar fills the frame. */
export type AvatarSpotlightRegion = Region

export function normalizeWebcamSettings(value: unknown): WebcamSettings {
  const stored = recordOrEmpty(value)
  const fallback = defaultWebcamSettings
  const number = (key: keyof typeof webcamSettingRanges) => clampOrDefault(stored[key], webcamSettingRanges[key], fallback[key])
  const corner = oneOfOrDefault(stored.corner, bubbleCorners, undefined)
  // Earlier versions stored how much the zoom shrinks the bubble in place of whether it does.
  const reactsToZoom = isFiniteNumber(stored.zoomScaleEffect) ? stored.zoomScaleEffect > 0 : fallback.reactToZoom
  return {
    enabled: booleanOr(stored.enabled, fallback.enabled),
    sourcePath: textOr(stored.sourcePath, null),
    timeOffsetMs: roundedOr(stored.timeOffsetMs, 0),
    mirror: booleanOr(stored.mirror, fallback.mirror),
    cropRegion: normalizeCropRegion(stored.cropRegion),
    positionPreset: oneOfOrDefault(stored.positionPreset, bubblePositions, corner ?? fallback.positionPreset),
    positionX: number('positionX'),
    positionY: number('positionY'),
    corner: corner ?? fallback.corner,
    size: number('size'),
    reactToZoom: booleanOr(stored.reactToZoom, reactsToZoom),
    cornerRadius: number('cornerRadius'),
    shadow: number('shadow'),
    margin: number('margin'),
  }
}
