import type { AnnotationRegion } from './annotation'
import type { AudioRegion, BackgroundMusic, SourceAudioTrackMap } from './audio'
import type { WebcamSettings } from './bubble'
import type { AutoCaptionSettings, CaptionCue } from './captions'
import type { IntroOutroConfig } from './cards'
import type { ClipRegion } from './clip'
import type { ClipTransition } from './clip-transition'
import type { CursorClickEffect } from './cursor'
import { defaultClickEffectDurationMs, defaultCursorSway } from './cursor'
import type { ExportSettings } from './export-settings'
import type { AspectRatio, CropRegion, Padding } from './framing'
import { frozen } from './frozen'
import type { ZoomEasing, ZoomMotionBlurTuning } from './motion'
import { motionPresets } from './motion'
import type { SpeedRegion, TrimRegion } from './region'
import type { SourceMs } from './time'
import type { ZoomRegion } from './zoom'

type NumberName = keyof typeof numberSettings
type CursorNumber = Extract<NumberName, `cursor${string}`>
type MotionNumber = Extract<NumberName, `${'zoom' | 'connected' | 'camera'}${string}`>
type Numbers<Name extends NumberName> = { readonly [Key in Name]: number }

export type NumberSettings = Numbers<NumberName>

export interface LookSettings extends Numbers<Exclude<NumberName, CursorNumber | MotionNumber>> {
  /** A packaged picture, a colour, a CSS gradient, a data URL or a local picture or video; empty for the default. */
  readonly wallpaper: string
  readonly padding: Padding
  /** Id of the device frame around the video. */
  readonly frame: string | null
  readonly cropRegion: CropRegion
  readonly aspectRatio: AspectRatio
}

export interface ZoomMotionSettings extends Numbers<MotionNumber> {
  readonly zoomMotionBlurTuning: ZoomMotionBlurTuning
  readonly zoomTemporalMotionBlur: number
  /** Odd. */
  readonly zoomMotionBlurSampleCount: number
  readonly connectZooms: boolean
  readonly zoomInOverlapMs: number
  readonly zoomInEasing: ZoomEasing
  readonly zoomOutEasing: ZoomEasing
  readonly connectedZoomEasing: ZoomEasing
  readonly zoomSmoothness: number
  /** The camera follows the zoom curve itself: no spring, and the cursor is not followed. */
  readonly zoomClassicMode: boolean
}

export interface CursorSettings extends Numbers<CursorNumber> {
  readonly showCursor: boolean
  /** The cursor returns to where it began, so that looped output joins up. */
  readonly loopCursor: boolean
  readonly cursorStyle: string
  readonly cursorClickEffect: CursorClickEffect
  readonly cursorClickEffectColor: string
}

/**
 * Everything that decides how one recording becomes the finished video, as plain data that survives JSON.
 * `normalizeEditorState` is the only way to make one; `normalizeEditorState({})` gives the defaults.
 */
export interface EditorState extends LookSettings, ZoomMotionSettings, CursorSettings, ExportSettings {
  readonly webcam: WebcamSettings

  readonly zoomRegions: readonly ZoomRegion[]
  readonly trimRegions: readonly TrimRegion[]
  readonly clipRegions: readonly ClipRegion[]
  readonly clipTransitions: readonly ClipTransition[]
  readonly speedRegions: readonly SpeedRegion[]
  readonly annotationRegions: readonly AnnotationRegion[]
  /** Blurred areas of footage that has been cut out, in the recording's time: they are back as soon as it is. */
  readonly cutBlurs: readonly AnnotationRegion<SourceMs>[]
  readonly audioRegions: readonly AudioRegion[]
  readonly autoCaptions: readonly CaptionCue[]

  readonly autoCaptionSettings: AutoCaptionSettings
  /** Clip id to that clip's own settings, laid over the defaults track by track. */
  readonly sourceAudioTrackSettingsByClip: Readonly<Record<string, SourceAudioTrackMap>>
  readonly defaultSourceAudioTrackSettings: SourceAudioTrackMap
  readonly backgroundMusic: BackgroundMusic | null
  readonly introOutro: IntroOutroConfig
}

export const DEFAULT_WALLPAPER = '/wallpapers/tahoe-light.jpg'
export const defaultZoomInEasing: ZoomEasing = 'tavrix'
export const defaultZoomOutEasing: ZoomEasing = 'tavrix'
export const defaultConnectedZoomEasing: ZoomEasing = 'glide'
const defaultConnectedZoomGapMs = 1500
const defaultConnectedZoomDurationMs = 1000
export const defaultZoomInOverlapMs = 500

const { focused } = motionPresets

/**
 * Default, range and step of the plain numbers of the state. Its type, the normaliser and the settings' sliders follow from
 * this table; what has no step has no slider. Of an open setting the sliders offer this range, but a project may hold any number.
 */
export const numberSettings = frozen({
  shadowIntensity: { fallback: 0.67, min: 0, max: 1, step: 0.01, isOpen: true },
  backgroundBlur: { fallback: 0, min: 0, max: 8, step: 0.25 },
  /** Pixels at 1920 by 1080. */
  borderRadius: { fallback: 12.5, min: 0, max: 200, step: 0.5, isOpen: true },
  zoomMotionBlur: { fallback: 0.35, min: 0, max: 2 },
  /** Fraction of one frame interval. */
  zoomMotionBlurShutterFraction: { fallback: 0.94, min: 0.18, max: 3 },
  zoomInDurationMs: { fallback: focused.zoomInDurationMs, min: 60, max: 4000 },
  zoomOutDurationMs: { fallback: focused.zoomOutDurationMs, min: 60, max: 4000 },
  connectedZoomGapMs: { fallback: defaultConnectedZoomGapMs, min: 0, max: 5000 },
  connectedZoomDurationMs: { fallback: defaultConnectedZoomDurationMs, min: 60, max: 4000 },
  cameraSpringStiffnessMultiplier: { fallback: 1, min: 0.25, max: 3 },
  cameraSpringDampingMultiplier: { fallback: 1.13, min: 0.25, max: 3 },
  cameraSpringMassMultiplier: { fallback: 1.12, min: 0.25, max: 3 },
  cursorClickEffectScale: { fallback: 1, min: 0.5, max: 2, step: 0.05 },
  cursorClickEffectOpacity: { fallback: 1, min: 0, max: 1, step: 0.01 },
  cursorClickEffectDurationMs: { fallback: defaultClickEffectDurationMs, min: 120, max: 1200, step: 10 },
  cursorSize: { fallback: focused.cursorSize, min: 0.5, max: 10, step: 0.05 },
  cursorSmoothing: { fallback: focused.cursorSmoothing, min: 0, max: 2 },
  cursorSpringStiffnessMultiplier: { fallback: focused.cursorSpringStiffnessMultiplier, min: 0.25, max: 3 },
  cursorSpringDampingMultiplier: { fallback: focused.cursorSpringDampingMultiplier, min: 0.25, max: 3 },
  cursorSpringMassMultiplier: { fallback: focused.cursorSpringMassMultiplier, min: 0.25, max: 3 },
  cursorMotionBlur: { fallback: focused.cursorMotionBlur, min: 0, max: 2, step: 0.05 },
  cursorClickBounce: { fallback: focused.cursorClickBounce, min: 0, max: 5, step: 0.05 },
  cursorClickBounceDuration: { fallback: focused.cursorClickBounceDuration, min: 60, max: 500, step: 5 },
  cursorSway: { fallback: defaultCursorSway, min: 0, max: 2, step: 0.05 },
})

/** The frame samples of the temporal zoom blur: odd numbers in this range. */
export const motionBlurSampleCounts = frozen({ fallback: 13, min: 3, max: 61 })
