import type { AnnotationStyle, FigureData } from '../../model/annotation'
import type { CropRegion } from '../../model/framing'
import type { ColorMatrix } from './color-matrix'
import type { ConvexShape } from './convex-shape'
import type { CursorLayer } from './cursor-motion'
import type { Rect, Size } from './layout'
import type { RoundedRect } from '../../model/rounded-rect'
import type { ShadowLayer } from '../../model/shadow'

/**
 * One layer of a frame, finished: lengths are canvas pixels. A frame holds its layers in one list from back to front, and
 * whoever paints frames takes that list whole: a painter that meets a kind it does not know leaves the frame to another.
 */
export type SceneLayer =
  | BackgroundLayer
  | VideoShadowLayer
  | VideoLayer
  | DeviceFrameLayer
  | (CursorLayer & { kind: 'cursor' })
  | OverlayLayer

export type LayerKind = SceneLayer['kind']
export type LayerOf<Kind extends LayerKind> = Extract<SceneLayer, { kind: Kind }>

export interface BackgroundLayer {
  kind: 'background'
  wallpaper: string
  blurPx: number
  /** The moment of a moving wallpaper, which starts over when it ends. */
  timeMs: number
}

export interface VideoShadowLayer {
  kind: 'video-shadow'
  outline: RoundedRect
  shadows: ShadowLayer[]
}

/** A film's picture where it lies: `outline` is what shows of it. */
export interface PlacedPicture {
  outline: RoundedRect
  /** Its upper corners are not round. */
  isSquareAbove?: boolean
  /** The whole picture, also what is cut off. */
  picture: Rect
  /** The part of the picture that may show, as fractions. */
  shown: CropRegion
}

/** The recording. */
export interface VideoLayer extends PlacedPicture {
  kind: 'video'
  colorMatrix: ColorMatrix | null
  blurPx: number
}

export interface DeviceFrameLayer {
  kind: 'device-frame'
  place: Rect
}

export const filmIds = ['webcam', 'avatar'] as const
export type FilmId = (typeof filmIds)[number]

/** A second film in a bubble over the picture. */
export interface FilmLayer extends PlacedPicture {
  kind: 'film'
  id: FilmId
  shadow: ShadowLayer
  /** Turned left to right within its outline. */
  mirror: boolean
  /** The moment of the film to show, in seconds. */
  timeSec: number
}

/**
 * Something that stands still: painted onto a canvas of its own by the painter of its content, then only shown and moved.
 * Text and lengths in it are laid out in pixels of the reference canvas, so that they come out alike on every canvas.
 */
export interface StillLayer<Content extends StillContent = StillContent> {
  kind: 'still'
  /** The same from frame to frame. */
  id: string
  /** Where its canvas lies, which is stretched to it. */
  place: Rect
  /** What its painter fills, in pixels of the reference canvas. */
  size: Size
  content: Content
  /** 1 when absent. */
  opacity?: number
  /** While this stays, so does what was painted. */
  key: string
}

export interface TextContent {
  type: 'text'
  text: string
  style: AnnotationStyle
  /** The letters grow by as much as the box has room for all of them. */
  largerBy?: number
}

export interface ImageContent {
  type: 'image'
  /** A data URL. */
  source: string
}

export interface ArrowContent {
  type: 'arrow'
  figure: FigureData
}

/** A few lines in a rounded box, worked out word by word. */
export interface CaptionContent {
  type: 'caption'
  /** Its lengths are for a frame of a certain width; this takes them to the reference canvas. */
  scale: number
  font: string
  background: Size & { radius: number; opacity: number }
  /** Each from its left, at the middle of its line. */
  words: readonly { text: string; x: number; y: number; color: string; opacity: number }[]
}

/** Each type has its painter in `overlays/`. */
export type StillContent = TextContent | ImageContent | ArrowContent | CaptionContent

/** Hides whatever lies beneath it, which has to be painted first. */
export interface BlurLayer {
  kind: 'blur'
  id: string
  /** Each pixel of what is to be hidden lies in it whole: one that is covered by half would show through. */
  shape: ConvexShape
  /** The standard deviation, as `blur()` has it on the page. */
  blurPx: number
  /** Covers what has been blurred, as a page names it. */
  color: string | null
}

/** Layers that lie over the camera's picture and stay where they are when it moves. */
export type OverlayLayer = FilmLayer | StillLayer | BlurLayer

const overlayKinds: ReadonlySet<LayerKind> = new Set<OverlayLayer['kind']>(['film', 'still', 'blur'])

export const isOverlay = (layer: SceneLayer): layer is OverlayLayer => overlayKinds.has(layer.kind)

/** The one layer of its kind, for kinds of which a frame has at most one. */
export const layerOf = <Kind extends Exclude<LayerKind, OverlayLayer['kind']>>({ layers }: { layers: readonly SceneLayer[] }, kind: Kind) =>
  (layers.find((layer) => layer.kind === kind) as LayerOf<Kind> | undefined) ?? null
