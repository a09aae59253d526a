import type { AnnotationRegion } from '../../model/annotation'
import type { LookSettings } from '../../model/editor-state'
import { isEdgeToEdge, type FrameInsets } from '../../model/framing'
import type { PlayedTimeline } from '../../model/played-timeline'
import type { Span } from '../../model/region'
import type { PlayedMs, SourceMs } from '../../model/time'
import { annotationLayers, annotationsAt } from './annotations'
import type { BubbleProject, FilmSizes } from './bubbles'
import { avatarLayer, webcamLayer } from './bubbles'
import type { CameraProject, CameraState, ZoomAnimationState } from './camera'
import { createCameraState, stepCamera } from './camera'
import type { CameraBlur } from './camera-blur'
import type { CameraTransform } from './camera-transform'
import type { ClipLookResolver, ClipTransitionLook } from './clip-look-state'
import { buildClipEffectMatrix, clipEffectBlurPx, clipTransitionLook } from './clip-look-state'
import { captionLayer, type CaptionProject } from './captions'
import type { CursorMotionState, CursorProject } from './cursor-motion'
import { createCursorMotionState, resetCursorMotion, stepCursor } from './cursor-motion'
import type { SceneLayer } from './layers'
import type { RenderLayout, Size } from './layout'
import { computeRenderLayout, lengthFactor, textScale } from './layout'
import { videoShadowLayers } from '../../model/shadow'

/**
 * Everything of a project that decides what its frames show. Times are source times; the names are those of the
 * editor's state, so a state whose regions have been mapped to source time fits as it is.
 */
export interface SceneProject extends CameraProject, CursorProject, BubbleProject, CaptionProject, LookSettings {
  clipLooks: ClipLookResolver
  played: PlayedTimeline
  /** When the avatar's clip begins. */
  avatarStartMs: PlayedMs
  /** Where the avatar fills the frame. */
  avatarRegions: readonly Span<PlayedMs>[]
  annotationRegions: readonly AnnotationRegion<SourceMs>[]
}

/** What is painted on and what it is painted from. */
export interface SceneSizes {
  canvas: Size
  video: Size
  /** The device frame's insets, `null` for a frame that covers just the video, absent without a frame. */
  frameInsets?: FrameInsets | null
  films?: FilmSizes
  /** The film's width by its height, where the canvas misses it by a pixel. */
  shape?: number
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
  /** When it plays: what is no part of the recording goes by this. */
  playedMs: number
  /** When the picture that is shown was taken: the nearest one there is may be a little older or younger. */
  takenMs?: number
  /** Paused or just sought: everything stands where it is meant to be. */
  snap?: boolean
  /** The annotation that is worked on shows also outside its time. */
  heldAnnotationId?: string | null
}

/** One frame as plain data: lengths in canvas pixels, times in source time. */
export interface SceneFrame {
  timeMs: number
  canvas: Size
  /** Canvas pixels for one pixel of the reference canvas. */
  lengthFactor: number
  layout: RenderLayout
  zoom: ZoomAnimationState
  /** Carries the layers between the background and the overlays. */
  camera: CameraTransform
  cameraBlur: Readonly<CameraBlur>
  /** Acts on everything the camera shows; its dip lies over the whole frame. */
  transition: ClipTransitionLook
  /** From back to front. */
  layers: readonly SceneLayer[]
}

/** 3 px at the reference canvas for each step of the background's blur. */
export const backgroundBlurPx = (backgroundBlur: number, factor: number): number => 3 * Math.max(0, backgroundBlur || 0) * factor

/** Without a background there is nothing for round corners to show. */
const cornerRadius = (project: SceneProject, { frameInsets }: Pick<SceneSizes, 'frameInsets'>) =>
  frameInsets === undefined && isEdgeToEdge(project) ? 0 : project.borderRadius

/** The still part of a scene: where the video lies. Worth keeping while look and sizes stay the same. */
export function layoutScene(project: SceneProject, sizes: SceneSizes): RenderLayout | null {
  return computeRenderLayout({
    canvas: sizes.canvas,
    video: sizes.video,
    padding: project.padding,
    cropRegion: project.cropRegion,
    borderRadius: cornerRadius(project, sizes),
    frameInsets: sizes.frameInsets,
  })
}

/** A window's bar goes on above its picture, and casts one shadow with it. */
const shadowOutline = ({ outline, isSquareAbove, deviceFrame }: RenderLayout) =>
  isSquareAbove && deviceFrame ? { ...deviceFrame, radius: outline.radius } : outline

/** Works out one frame and moves the carried state on to it. Frames are asked for in order of time, or snapped. */
export function composeScene(
  project: SceneProject,
  sizes: SceneSizes,
  layout: RenderLayout,
  state: SceneState,
  moment: SceneMoment,
): SceneFrame {
  const { timeMs, playedMs, takenMs, snap, heldAnnotationId } = moment
  const { stageSize: canvas, maskRect, outline } = layout
  const factor = lengthFactor(canvas)
  const shape = sizes.shape ?? canvas.width / canvas.height
  const look = project.clipLooks.atSourceMs(timeMs)
  const transition = clipTransitionLook(look.transition)

  const cursor = stepCursor(state.cursor, project, { mask: maskRect, timeMs, lengthFactor: factor, snap })
  const camera = stepCamera(state.camera, project, { stageSize: canvas, mask: maskRect, timeMs, snap })
  const view = { canvas, layout, camera, cameraBlur: state.camera.blur, transition }
  const shadows = videoShadowLayers(project.shadowIntensity, factor)

  const layers: (SceneLayer | null)[] = [
    { kind: 'background', wallpaper: project.wallpaper, blurPx: backgroundBlurPx(project.backgroundBlur, factor), timeMs: playedMs },
    shadows.length > 0 ? { kind: 'video-shadow', outline: shadowOutline(layout), shadows } : null,
    {
      kind: 'video',
      picture: {
        ...layout.baseOffset,
        width: sizes.video.width * layout.baseScale,
        height: sizes.video.height * layout.baseScale,
      },
      shown: maskRect.sourceCrop,
      outline,
      isSquareAbove: layout.isSquareAbove,
      colorMatrix: buildClipEffectMatrix(look.effect),
      blurPx: clipEffectBlurPx(look.effect) * factor,
    },
    layout.deviceFrame && { kind: 'device-frame', place: layout.deviceFrame },
    cursor && { kind: 'cursor', ...cursor },
    webcamLayer(project.webcam, sizes.films?.webcam, canvas, factor, camera.scale, timeMs),
    avatarLayer(project, sizes.films?.avatar, canvas, factor, playedMs),
    ...annotationsAt(project.annotationRegions, timeMs, takenMs, heldAnnotationId).flatMap((annotation) =>
      annotationLayers(annotation, canvas, factor, shape, view),
    ),
    captionLayer(project, canvas, factor, textScale(shape), timeMs),
  ]
  return {
    ...view,
    timeMs,
    lengthFactor: factor,
    zoom: state.camera.zoom,
    transition: { ...transition, blurPx: transition.blurPx * factor },
    layers: layers.filter((layer) => layer !== null),
  }
}
