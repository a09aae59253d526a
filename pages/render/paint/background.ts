import { DEFAULT_WALLPAPER } from '../../model/editor-state'
import { isVideoPath, resolveImageSource, resolveMediaSourceUrl } from '../assets/asset-sources'
import { isCssGradient, planCssGradient } from '../scene/css-gradient'
import type { Rect, Size } from '../scene/layout'
import { withHighQualitySmoothing } from './smoothing'

/** A wallpaper ready to be painted. A video is played by whoever shows it. */
export type Background =
  | { kind: 'image'; image: HTMLImageElement }
  | { kind: 'style'; value: string }
  | { kind: 'video'; url: string }

/**
 * Preview, exports and project pictures share it: the engine keeps what it has decoded for every new element, some ten
 * megabytes for each picture that is stored with a project.
 */
let lastImage: { src: string; image: HTMLImageElement } | null = null

/** Loads what a project's wallpaper names; an empty one is the default. */
export async function loadBackground(wallpaper: string): Promise<Background> {
  const value = wallpaper.trim() || DEFAULT_WALLPAPER
  if (isVideoPath(value)) return { kind: 'video', url: await resolveMediaSourceUrl(value) }
  if (value.startsWith('#') || isCssGradient(value) || !/^(data:|https?:|file:|\/|[a-z]:[\\/]|\\\\|wallpapers\/)/i.test(value)) {
    return { kind: 'style', value }
  }
  const url = await resolveImageSource(value.startsWith('wallpapers/') ? `/${value}` : value)
  if (lastImage?.src !== url) {
    const image = new Image()
    image.crossOrigin = 'anonymous'
    // Not by `decode()`: the engine would keep its pixels once more, for showing it on the page.
    await new Promise((resolve, reject) => {
      image.onload = resolve
      image.onerror = () => reject(new Error('The background picture could not be loaded'))
      image.src = url
    })
    lastImage = { src: url, image }
  }
  return { kind: 'image', image: lastImage.image }
}

/** Black where there is none: for the preview, and for films that have told of it. */
export const loadBackgroundOrBlack = (wallpaper: string): Promise<Background> =>
  loadBackground(wallpaper).catch(() => ({ kind: 'style', value: '#000000' }))

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D
export type BackgroundPicture = Exclude<Background, { kind: 'video' }> | { kind: 'frame'; frame: CanvasImageSource & Partial<Size>; size: Size }

/** The one painter of backgrounds: covers the whole canvas, over black where a colour lets through. */
export function paintBackground(context: Context, size: Size, picture: BackgroundPicture, blurPx = 0): void {
  const { width, height } = size
  const room = picture.kind === 'style' && !isCssGradient(picture.value) ? 0 : Math.ceil(2 * blurPx)
  if (room === 0) return paintSharp(context, size, picture)

  // A blur mixes in what lies beyond the border, so the border is repeated there first.
  const sharp = new OffscreenCanvas(width, height)
  paintSharp(sharp.getContext('2d')!, size, picture)
  const wide = new OffscreenCanvas(width + 2 * room, height + 2 * room)
  repeatEdges(wide.getContext('2d')!, sharp, room)
  context.save()
  context.filter = `blur(${blurPx}px)`
  context.drawImage(wide, -room, -room)
  context.restore()
}

function paintSharp(context: Context, size: Size, picture: BackgroundPicture): void {
  const { width, height } = size
  withHighQualitySmoothing(context)
  context.fillStyle = '#000000'
  context.fillRect(0, 0, width, height)
  if (picture.kind === 'style') return paintStyle(context, size, picture.value)
  const [source, sourceSize] =
    picture.kind === 'frame'
      ? [picture.frame, picture.size]
      : [picture.image, { width: picture.image.naturalWidth, height: picture.image.naturalHeight }]
  const { x, y, width: w, height: h } = coverRect(sourceSize, size)
  context.drawImage(source, x, y, w, h)
}

/** Where a picture lies that covers the whole canvas, centred. */
function coverRect(source: Size, { width, height }: Size): Rect {
  const scale = Math.max(width / Math.max(1, source.width), height / Math.max(1, source.height))
  const w = Math.max(1, source.width) * scale
  const h = Math.max(1, source.height) * scale
  return { x: (width - w) / 2, y: (height - h) / 2, width: w, height: h }
}

function paintStyle(context: Context, size: Size, value: string): void {
  const plan = planCssGradient(value, size)
  if (!plan) {
    // A text that is no colour leaves the black that is there.
    context.fillStyle = value
    context.fillRect(0, 0, size.width, size.height)
    return
  }
  const gradient =
    plan.kind === 'linear'
      ? context.createLinearGradient(plan.x0, plan.y0, plan.x1, plan.y1)
      : context.createRadialGradient(0, 0, 0, 0, 0, 1)
  for (const { offset, color } of plan.stops) {
    if (CSS.supports('color', color)) gradient.addColorStop(offset, color)
  }
  context.save()
  context.fillStyle = gradient
  if (plan.kind === 'radial') {
    const { x, y } = plan
    const radiusX = Math.max(1e-3, plan.radiusX)
    const radiusY = Math.max(1e-3, plan.radiusY)
    context.translate(x, y)
    context.scale(radiusX, radiusY)
    context.fillRect(-x / radiusX, -y / radiusY, size.width / radiusX, size.height / radiusY)
  } else context.fillRect(0, 0, size.width, size.height)
  context.restore()
}

function repeatEdges(context: Context, picture: OffscreenCanvas, room: number): void {
  const { width, height } = picture
  const columns = [[0, 1, 0, room], [0, width, room, width], [width - 1, 1, room + width, room]] as const
  const rows = [[0, 1, 0, room], [0, height, room, height], [height - 1, 1, room + height, room]] as const
  for (const [sx, sw, x, w] of columns) for (const [sy, sh, y, h] of rows) context.drawImage(picture, sx, sy, sw, sh, x, y, w, h)
}
