import type { AnnotationRegion } from '../../model/annotation'
import type { AvatarOverlay, AvatarSpotlightRegion, WebcamSettings } from '../../model/bubble'
import type { AutoCaptionSettings, CaptionCue } from '../../model/captions'
import type { LookSettings } from '../../model/editor-state'
import type { CropRegion } from '../../model/framing'
import type { SourceMs } from '../../model/time'
import type { CameraProject, CameraState, ZoomAnimationState } from './camera'
import { createCameraState, stepCamera } from './camera'
import type { CameraBlur } from './camera-blur'
import type { CameraTransform } from './camera-transform'
import type { ClipLookResolver, ClipTransitionLook } from './clip-look'
import { buildClipEffectMatrix, clipEffectBlurPx, clipTransitionLook } from './clip-look'
import type { ColorMatrix } from './color-matrix'
import type { CursorLayer, CursorMotionState, CursorProject } from './cursor-motion'
import { createCursorMotionState, resetCursorMotion, stepCursor } from './cursor-motion'
import type { FrameInsets, Rect, RenderLayout, Size } from './layout'
import { computeRenderLayout, lengthFactor } from './layout'
import { computeAvatarOverlayRect, computeWebcamOverlayPosition, computeWebcamOverlaySize, getWebcamSourceTime } from './overlay-geometry'
import type { RoundedRect } from './rounded-rect'
import type { ShadowLayer } from './shadow'
import { bubbleShadow, videoShadowLayers } from './shadow'
import { spanIndex } from './span-index'

/**
 * Everything of a project that decides what its frames show. Times are source times; the names are those of the
 * editor's state, so a state whose regions have been mapped to source time fits as it is.
 */
export interface SceneProject extends CameraProject, CursorProject, Omit<LookSettings, 'aspectRatio'> {
  clipLooks: ClipLookResolver
  webcam: WebcamSettings | null
  avatar: AvatarOverlay | null
  avatarRegions: readonly AvatarSpotlightRegion[]
  annotationRegions: readonly AnnotationRegion<SourceMs>[]
  autoCaptions: readonly CaptionCue[]
  autoCaptionSettings: AutoCaptionSettings | null
}

/** What is painted on and what it is painted from. */
export interface SceneSizes {
  canvas: Size
  video: Size
  /** The device frame's insets, `null` for a frame that covers just the video, absent without a frame. */
  frameInsets?: FrameInsets | null
  /** The playing length of the webcam recording, when known. */
  webcamDurationSec?: number | null
}

/** What the moving parts of a scene carry from frame to frame. One for each run through the video. */
export interface SceneState {
  camera: CameraState
  cursor: CursorMotionState
}

export const createSceneState = (): SceneState => ({ camera: createCameraState(), cursor: createCursorMotionState() })

/** The next frame starts its movements afresh. */
export function resetSceneState(state: SceneState): void {
  state.camera = createCameraState()
  resetCursorMotion(state.cursor)
}

export interface SceneMoment {
  /** Source time. */
  timeMs: number
  /** Paused or just sought: everything stands where it is meant to be. */
  snap?: boolean
}

/**
 * One frame as plain data: lengths in canvas pixels, times in source time. The layers stand from back to front, null when
 * not shown. The camera carries those from `videoShadow` to `cursor`; the later ones lie over its picture.
 */
export interface SceneFrame {
  timeMs: number
  canvas: Size
  /** Canvas pixels for one pixel of the reference canvas. */
  lengthFactor: number
  layout: RenderLayout
  zoom: ZoomAnimationState
  camera: CameraTransform
  cameraBlur: Readonly<CameraBlur>
  /** Acts on everything the camera shows; its dip on the whole frame. */
  transition: ClipTransitionLook
  background: BackgroundLayer
  videoShadow: { outline: RoundedRect; shadows: ShadowLayer[] } | null
  video: VideoLayer
  deviceFrame: Rect | null
  cursor: CursorLayer | null
  webcam: WebcamLayer | null
  avatar: AvatarLayer | null
  annotations: readonly AnnotationRegion<SourceMs>[]
  captions: CaptionsLayer | null
}

export interface BackgroundLayer {
  wallpaper: string
  blurPx: number
}

export interface VideoLayer {
  /** Where the whole source picture lies; `outline` is what shows of it. */
  picture: Rect
  outline: RoundedRect
  colorMatrix: ColorMatrix | null
  blurPx: number
}

export interface WebcamLayer {
  outline: RoundedRect
  shadow: ShadowLayer
  mirror: boolean
  cropRegion: CropRegion
  /** The moment of the webcam recording to show, in seconds. */
  sourceTimeSec: number
}

export interface AvatarLayer {
  outline: RoundedRect
  shadow: ShadowLayer
  /** The visible window of the clip, in percent. */
  framing: { x: number; y: number }
}

/** Captions are laid out by whoever can measure text. */
export interface CaptionsLayer {
  cues: readonly CaptionCue[]
  settings: AutoCaptionSettings
}

/** 3 px at the reference canvas for each step of the background's blur. */
export const backgroundBlurPx = (backgroundBlur: number, factor: number): number => 3 * Math.max(0, backgroundBlur || 0) * factor

/** The still part of a scene: where the video lies. Worth keeping while look and sizes stay the same. */
export function layoutScene(project: SceneProject, sizes: SceneSizes): RenderLayout | null {
  return computeRenderLayout({
    canvas: sizes.canvas,
    video: sizes.video,
    padding: project.padding,
    cropRegion: project.cropRegion,
    borderRadius: project.borderRadius,
    frameInsets: sizes.frameInsets,
  })
}

/** Works out one frame and moves the carried state on to it. Frames are asked for in order of time, or snapped. */
export function composeScene(
  project: SceneProject,
  sizes: SceneSizes,
  layout: RenderLayout,
  state: SceneState,
  moment: SceneMoment,
): SceneFrame {
  const { timeMs, snap } = moment
  const { stageSize: canvas, maskRect, outline } = layout
  const factor = lengthFactor(canvas)
  const look = project.clipLooks.atSourceMs(timeMs)
  const transition = clipTransitionLook(look.transition)

  const cursor = stepCursor(state.cursor, project, { mask: maskRect, timeMs, lengthFactor: factor, snap })
  const camera = stepCamera(state.camera, project, { stageSize: canvas, mask: maskRect, timeMs, snap })
  const shadows = videoShadowLayers(project.shadowIntensity, factor)

  return {
    timeMs,
    canvas,
    lengthFactor: factor,
    layout,
    zoom: state.camera.zoom,
    camera,
    cameraBlur: state.camera.blur,
    transition: { ...transition, blurPx: transition.blurPx * factor },
    background: { wallpaper: project.wallpaper, blurPx: backgroundBlurPx(project.backgroundBlur, factor) },
    videoShadow: shadows.length > 0 ? { outline, shadows } : null,
    video: {
      picture: {
        ...layout.baseOffset,
        width: sizes.video.width * layout.baseScale,
        height: sizes.video.height * layout.baseScale,
      },
      outline,
      colorMatrix: buildClipEffectMatrix(look.effect),
      blurPx: clipEffectBlurPx(look.effect) * factor,
    },
    deviceFrame: layout.deviceFrame,
    cursor,
    webcam: webcamLayer(project.webcam, sizes, factor, camera.scale, timeMs),
    avatar: avatarLayer(project.avatar, canvas, factor),
    annotations: annotationsAt(project.annotationRegions, timeMs),
    captions:
      project.autoCaptionSettings?.enabled && project.autoCaptions.length > 0
        ? { cues: project.autoCaptions, settings: project.autoCaptionSettings }
        : null,
  }
}

/** The bubble is placed on the reference canvas, so that its margin, corners and smallest size keep their proportions. */
export function webcamLayer(
  webcam: WebcamSettings | null,
  { canvas, webcamDurationSec }: SceneSizes,
  factor: number,
  zoomScale: number,
  timeMs: number,
): WebcamLayer | null {
  if (!webcam?.enabled || !webcam.sourcePath || factor <= 0) return null
  const container = { containerWidth: canvas.width / factor, containerHeight: canvas.height / factor, margin: webcam.margin }
  const size = computeWebcamOverlaySize({
    ...container,
    sizePercent: webcam.size,
    zoomScale,
    reactToZoom: webcam.reactToZoom,
  })
  const { x, y } = computeWebcamOverlayPosition({
    ...container,
    size,
    positionPreset: webcam.positionPreset,
    positionX: webcam.positionX,
    positionY: webcam.positionY,
    legacyCorner: webcam.corner,
  })
  const outline = scaled({ x, y, width: size, height: size, radius: webcam.cornerRadius }, factor)
  return {
    outline,
    shadow: bubbleShadow(outline.width, { offset: 0.06, blur: 0.22, alpha: webcam.shadow }),
    mirror: webcam.mirror,
    cropRegion: webcam.cropRegion,
    sourceTimeSec: getWebcamSourceTime({
      currentTime: timeMs / 1000,
      webcamDuration: webcamDurationSec,
      timeOffsetMs: webcam.timeOffsetMs,
    }),
  }
}

/** The avatar's place at rest; its spotlights follow the timeline's clock. */
export function avatarLayer(avatar: AvatarOverlay | null, canvas: Size, factor: number): AvatarLayer | null {
  if (!avatar?.enabled || !(avatar.sourcePath || avatar.previewUrl) || factor <= 0) return null
  const rect = computeAvatarOverlayRect({
    containerWidth: canvas.width / factor,
    containerHeight: canvas.height / factor,
    settings: avatar,
  })
  if (!rect) return null
  const outline = scaled(rect, factor)
  return {
    outline,
    shadow: bubbleShadow(outline.width, { offset: 0.05, blur: 0.18, alpha: 0.35 }),
    framing: { x: avatar.framingX, y: avatar.framingY },
  }
}

const scaled = ({ x, y, width, height, radius }: RoundedRect, factor: number): RoundedRect => ({
  x: x * factor,
  y: y * factor,
  width: width * factor,
  height: height * factor,
  radius: radius * factor,
})

const noAnnotations: readonly AnnotationRegion<SourceMs>[] = Object.freeze([])

/** The annotations of a moment, both ends included, from back to front. */
export function annotationsAt(annotations: readonly AnnotationRegion<SourceMs>[], timeMs: number) {
  if (annotations.length === 0) return noAnnotations
  const shown: AnnotationRegion<SourceMs>[] = []
  const atMs = Math.round(timeMs)
  spanIndex(annotations).around(atMs, atMs, (annotation) => shown.push(annotation))
  return shown.sort((a, b) => a.zIndex - b.zIndex)
}
