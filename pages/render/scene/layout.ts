import type { CropRegion, FrameInsets, Padding } from '../../model/framing'
import { cropOrWhole } from './crop'
import type { RoundedRect } from '../../model/rounded-rect'

export interface Size {
  width: number
  height: number
}

export interface Rect extends Size {
  x: number
  y: number
}

/** The rounded video rectangle on the canvas, before the camera moves it. */
export interface MaskRect extends Rect {
  sourceCrop: CropRegion
}

/** The cropped recording fitted into the canvas with its padding and device frame; lengths in canvas pixels. */
export interface VideoFitLayout {
  /** Source pixels to canvas pixels. */
  scale: number
  /** Top left corner of the shown part of the video. */
  centerOffsetX: number
  centerOffsetY: number
  /** Top left corner of the whole source picture. */
  spriteX: number
  spriteY: number
  croppedDisplayWidth: number
  croppedDisplayHeight: number
}

export interface VideoFitInput extends Size {
  padding: number | Omit<Padding, 'linked'>
  frameInsets?: FrameInsets | null
  cropRegion?: CropRegion | null
  videoWidth: number
  videoHeight: number
}

/** Full padding takes this share of the canvas on its side. */
const fullPaddingShare = 0.2
/** Canvases have even sides, rounded for the crop and for the quality: one side may miss so much of a video of their shape. */
const roundedOffPx = 4

export function computeVideoLayout(input: VideoFitInput): VideoFitLayout {
  const { width, height, videoWidth, videoHeight, frameInsets } = input
  const crop = cropOrWhole(input.cropRegion)
  const pad = paddingShares(input.padding)
  const availableWidth = width * Math.max(0, 1 - pad.left - pad.right)
  const availableHeight = height * Math.max(0, 1 - pad.top - pad.bottom)

  const croppedWidth = videoWidth * crop.width
  const croppedHeight = videoHeight * crop.height
  const boxWidth = frameInsets ? croppedWidth / (1 - frameInsets.left - frameInsets.right) : croppedWidth
  const boxHeight = frameInsets ? croppedHeight / (1 - frameInsets.top - frameInsets.bottom) : croppedHeight
  const across = boxWidth > 0 ? availableWidth / boxWidth : 0
  const down = boxHeight > 0 ? availableHeight / boxHeight : 0
  const [fitting, covering] = [Math.min(across, down), Math.max(across, down)]
  const missing = Math.max(width - boxWidth * fitting, height - boxHeight * fitting)
  const beyond = Math.max(boxWidth * covering - width, boxHeight * covering - height)
  // Without a border the video covers the canvas, or a line of the background would show at two of its edges.
  const covers = !frameInsets && Math.min(missing, beyond) < roundedOffPx && pad.left + pad.right + pad.top + pad.bottom === 0
  const scale = covers ? covering : fitting

  const fullFrameDisplayW = boxWidth * scale
  const fullFrameDisplayH = boxHeight * scale
  const boxX = pad.left * width + (availableWidth - fullFrameDisplayW) / 2
  const boxY = pad.top * height + (availableHeight - fullFrameDisplayH) / 2
  const centerOffsetX = boxX + (frameInsets?.left ?? 0) * fullFrameDisplayW
  const centerOffsetY = boxY + (frameInsets?.top ?? 0) * fullFrameDisplayH
  return {
    scale,
    centerOffsetX,
    centerOffsetY,
    spriteX: centerOffsetX - crop.x * (videoWidth * scale),
    spriteY: centerOffsetY - crop.y * (videoHeight * scale),
    croppedDisplayWidth: croppedWidth * scale,
    croppedDisplayHeight: croppedHeight * scale,
  }
}

function paddingShares(padding: VideoFitInput['padding']) {
  const sides = typeof padding === 'number' ? { top: padding, bottom: padding, left: padding, right: padding } : padding
  const share = (percent: number) => (Math.min(100, Math.max(0, percent || 0)) / 100) * fullPaddingShare
  return { top: share(sides.top), bottom: share(sides.bottom), left: share(sides.left), right: share(sides.right) }
}

/** The canvas for which lengths in pixels are given: radii, margins, shadows, blurs, the cursor. */
const referenceCanvas: Readonly<Size> = Object.freeze({ width: 1920, height: 1080 })

/** The one factor by which lengths in pixels follow the canvas, so that a small preview looks like the export. */
export function lengthFactor({ width, height }: Size): number {
  if (!(width > 0) || !(height > 0)) return 0
  return Math.min(width / referenceCanvas.width, height / referenceCanvas.height)
}

/** How large a picture is shown, by one that just covers the reference canvas. */
export const pictureScale = ({ width, height }: Size): number => Math.max(width / referenceCanvas.width, height / referenceCanvas.height)

/**
 * A whole frame in pixels of the reference canvas. `shape` is the film's width by its height: canvases have rounded sides, and
 * the lines of a note would break elsewhere on each.
 */
export function referenceFrame(shape: number): Size {
  const { width, height } = referenceCanvas
  return shape < width / height ? { width, height: width / shape } : { width: height * shape, height }
}

/**
 * How much larger than other lengths letters are. In upright and square films the shorter side alone would leave them too
 * small to read.
 */
export function textScale(shape: number): number {
  const wide = referenceCanvas.width / referenceCanvas.height
  return shape < wide ? (1 + wide / shape) / 2 : 1
}

/** Where the video lies on the canvas while the camera rests. Stays the same until the look or a size changes. */
export interface RenderLayout {
  stageSize: Size
  /** The shown part, in source pixels. */
  videoSize: Size
  baseScale: number
  baseOffset: { x: number; y: number }
  maskRect: MaskRect
  /** The mask with its corners. */
  outline: RoundedRect
  /** The device frame goes on above the video, in line with its sides: between the two there is no corner to round. */
  isSquareAbove: boolean
  /** The box of the device frame, when there is one. */
  deviceFrame: Rect | null
}

export interface LayoutInput {
  canvas: Size
  video: Size
  padding: VideoFitInput['padding']
  cropRegion?: CropRegion | null
  /** Pixels at 1920 by 1080. */
  borderRadius: number
  /** The device frame's insets, `null` for a frame that covers just the video, absent without a frame. */
  frameInsets?: FrameInsets | null
}

/** Null when canvas or video have no size yet. */
export function computeRenderLayout(input: LayoutInput): RenderLayout | null {
  const { canvas, video, frameInsets } = input
  if (!(canvas.width > 0 && canvas.height > 0 && video.width > 0 && video.height > 0)) return null
  const crop = cropOrWhole(input.cropRegion)
  const fit = computeVideoLayout({
    ...canvas,
    padding: input.padding,
    frameInsets,
    cropRegion: crop,
    videoWidth: video.width,
    videoHeight: video.height,
  })
  const maskRect: MaskRect = {
    x: fit.centerOffsetX,
    y: fit.centerOffsetY,
    width: fit.croppedDisplayWidth,
    height: fit.croppedDisplayHeight,
    sourceCrop: crop,
  }
  const { sourceCrop: _, ...box } = maskRect
  return {
    stageSize: { ...canvas },
    videoSize: { width: video.width * crop.width, height: video.height * crop.height },
    baseScale: fit.scale,
    baseOffset: { x: fit.spriteX, y: fit.spriteY },
    maskRect,
    outline: { ...box, radius: Math.max(0, input.borderRadius * lengthFactor(canvas)) },
    isSquareAbove: Boolean(frameInsets && frameInsets.top > 0 && frameInsets.left === 0 && frameInsets.right === 0),
    deviceFrame: frameInsets === undefined ? null : deviceFrameRect(maskRect, frameInsets),
  }
}

/** The box of a device frame whose screen is the given rectangle. */
function deviceFrameRect(screen: Rect, insets: FrameInsets | null): Rect {
  if (!insets) return { x: screen.x, y: screen.y, width: screen.width, height: screen.height }
  const width = screen.width / (1 - insets.left - insets.right)
  const height = screen.height / (1 - insets.top - insets.bottom)
  return { x: screen.x - insets.left * width, y: screen.y - insets.top * height, width, height }
}
