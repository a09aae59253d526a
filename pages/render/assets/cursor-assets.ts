/*
 * Loads the cursor pictures of every style and hands them out with an anchor, a soft shadow and
 * textures. loadCursorAssets has to complete first: it fills the maps that cursorAsset then reads
 * without waiting. Shipped pictures are kept as functions that build their asset at first use,
 * while those of extensions are built as they load. buildCursorAtlas awaits the same load and
 * paints the shapes of one style into a PNG strip.
 */
import { CanvasSource, Texture } from 'pixi.js'
import { cursorShapes, type CursorShape } from '../../model/cursor'
import type { Point } from '../../model/rounded-rect'
import { clampUnit } from '../../model/values'
import type { ContributedCursorStyle } from '../../extensions/contributions'
import { extensionHost } from '../../extensions/extension-host'
import { withHighQualitySmoothing } from '../paint/smoothing'
import { cursorShadowReach, type CursorPicture } from '../scene/cursor-box'
import type { GeneratedCursorStyle, SystemCursorPack } from '../scene/cursor-styles'
import { isGeneratedCursorStyle, isSystemCursorPack } from '../scene/cursor-styles'
import { renewImages, resolveAssetUrl, resolveImageSource } from './asset-sources'
import { loadImage } from './load-image'

export interface CursorAsset extends CursorPicture {
  image: HTMLCanvasElement
  texture: Texture
  /** The same outline in soft black, with room around it. */
  shadowImage: HTMLCanvasElement
  shadow: Texture
}

/** Trimming, the shadow and the textures take a few milliseconds for each picture, and few of them are ever shown. */
function whenNeeded(make: () => CursorAsset): () => CursorAsset {
  // All callers share this one asset. If make throws, nothing is kept and the next call tries
  // again.
  let asset: CursorAsset | null = null
  return () => (asset ??= make())
}

/**
 * Partial because a shape whose picture failed to load has no key here; getPackAsset then turns to
 * the arrow.
 */
type CursorPack = Partial<Record<CursorShape, () => CursorAsset>>

/**
 * The blur as a fraction of the picture's height: 9 px for a picture 200 px high.
 */
const shadowSoftness = 0.045

/** The hotspots as fractions of the drawings in public/cursors. */
const hotspots: Record<'macos' | 'tahoe', Record<CursorShape, Point>> = {
  tahoe: { ...sharedHotspots(), arrow: { x: 0.17, y: 0.09 } },
  macos: { ...sharedHotspots(), arrow: { x: 0.195, y: 0.065 } },
}

/**
 * The arrow is excluded from the type, so the compiler demands that each pack states its own.
 */
function sharedHotspots(): Record<Exclude<CursorShape, 'arrow'>, Point> {
  const centre = { x: 0.5, y: 0.5 }
  return {
    text: centre,
    pointer: { x: 0.383, y: 0.075 },
    crosshair: centre,
    'open-hand': centre,
    'closed-hand': centre,
    'resize-ew': centre,
    'resize-ns': centre,
    'not-allowed': centre,
  }
}

/** The address of a pack's picture, for the choice of styles. */
export const cursorImagePath = (pack: 'macos' | 'tahoe', shape: CursorShape): string => `cursors/${pack}/${shape}.svg`
export const figmaCursorImagePath = 'cursors/figma.svg'
/**
 * In pixels of the untrimmed picture, unlike the fractions above.
 */
const figmaHotspotPx = { x: 40, y: 22 }
/**
 * A fraction of the whole picture, for extension styles that name no hotspot.
 */
const DEFAULT_CURSOR_HOTSPOT: Point = { x: 0.08, y: 0.08 }

const packs = new Map<SystemCursorPack, CursorPack>()
const generated = new Map<GeneratedCursorStyle, () => CursorAsset>()
/**
 * Replaced as a whole when a load is done, so drawing never meets a half-filled map and the styles
 * of a removed extension vanish with it.
 */
let contributed = new Map<string, { default: CursorAsset; pointer: CursorAsset }>()

/**
 * The promise itself is kept, so calls that overlap wait for one and the same load.
 */
let shippedLoad: Promise<void> | null = null
let contributedLoad: { styles: readonly ContributedCursorStyle[]; done: Promise<void> } | null = null

/** Completes when every cursor style can be drawn. Shipped styles load once for the page. */
export async function loadCursorAssets(): Promise<void> {
  await (shippedLoad ??= loadShippedCursors())
  await loadExtensionCursorStyles()
}

async function loadShippedCursors(): Promise<void> {
  const [macos, tahoe] = await Promise.all([loadPack('macos'), loadPack('tahoe')])
  // loadPack leaves out what failed instead of rejecting, so the arrow has to be checked here.
  // Unknown styles and missing shapes of this pack end at it.
  if (!tahoe.arrow) throw new Error('Failed to initialize the fallback arrow cursor asset')
  packs.set('macos', macos)
  packs.set('tahoe', tahoe)
  // Inverting waits for first use too, and only then builds the tahoe asset it starts from.
  const inverted = Object.entries(tahoe).map(([shape, asset]) => [shape, whenNeeded(() => invertCursorAsset(asset()))])
  packs.set('tahoe-inverted', Object.fromEntries(inverted) as CursorPack)
  generated.set('dot', whenNeeded(createDot))
  const figma = await loadCursorImage(await resolveAssetUrl(figmaCursorImagePath))
  generated.set('figma', whenNeeded(() => trimmedAsset(figma, figmaHotspotPx)))
}

async function loadPack(pack: 'macos' | 'tahoe'): Promise<CursorPack> {
  const loaded = await Promise.allSettled(
    cursorShapes.map(async (shape) => {
      const image = await loadCursorImage(await resolveAssetUrl(cursorImagePath(pack, shape)))
      // The fractions refer to the drawing with its transparent border, so they become pixels
      // before trimming changes the size.
      const { x, y } = hotspots[pack][shape]
      return [shape, whenNeeded(() => trimmedAsset(image, { x: x * image.naturalWidth, y: y * image.naturalHeight }))] as const
    }),
  )
  // A shape that cannot be loaded is drawn as the arrow.
  return Object.fromEntries(loaded.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : [])))
}

/** Extensions come and go; their styles are loaded again only when they have changed. */
export async function loadExtensionCursorStyles(): Promise<void> {
  const styles = extensionHost.getContributedCursorStyles()
  // A new version of an extension may bring other pictures under the same addresses, but it registers them anew.
  const isLoaded = contributedLoad?.styles.length === styles.length && styles.every((style, place) => style === contributedLoad!.styles[place])
  if (!isLoaded) {
    // Recorded before the loading starts, so that a second call with the same styles waits for
    // this load instead of starting another.
    const load = { styles, done: Promise.resolve() }
    contributedLoad = load
    load.done = loadContributed(styles).then((loaded) => {
      // The styles changed again in the meantime; a slow older load must not overwrite the newer
      // one.
      if (contributedLoad !== load) return
      contributed = loaded
      // Comes after the replacement, so whoever repaints because of the new number already finds
      // the new styles.
      renewImages()
    })
  }
  await contributedLoad!.done
}

/**
 * A style is left out when either of its pictures fails, and is then drawn with the tahoe pack.
 * Without a click picture the default one serves for both.
 */
async function loadContributed(styles: ContributedCursorStyle[]) {
  const loaded = await Promise.allSettled(
    styles.map(async ({ id, resolvedDefaultUrl, resolvedClickUrl, cursorStyle }) => {
      const hotspot = cursorStyle.hotspot ?? DEFAULT_CURSOR_HOTSPOT
      const load = async (url: string) => {
        const image = drawn(await loadCursorImage(await resolveImageSource(url)))
        // These pictures are not trimmed, so the hotspot stays a fraction of the full size.
        return makeAsset(image, { x: hotspot.x * image.width, y: hotspot.y * image.height })
      }
      const [standard, pointer] = await Promise.all([load(resolvedDefaultUrl), load(resolvedClickUrl ?? resolvedDefaultUrl)])
      return [id, { default: standard, pointer }] as const
    }),
  )
  return new Map(loaded.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : [])))
}

/** The picture of a style for a shape. Unknown styles are drawn with the default pack. */
export function cursorAsset(style: string, shape: CursorShape): CursorAsset {
  if (isSystemCursorPack(style)) return getPackAsset(style, shape)
  // Generated styles have a single picture, so the shape plays no part.
  if (isGeneratedCursorStyle(style)) return getGeneratedStyleAsset(style)
  return getExtensionStyleAsset(style, shape)
}

function getPackAsset(pack: SystemCursorPack, shape: CursorShape): CursorAsset {
  // Two fallbacks follow each other: an absent pack becomes tahoe, then an absent shape becomes
  // the arrow of the pack that was found.
  const assets = packs.get(pack) ?? packs.get('tahoe')
  const asset = assets?.[shape] ?? assets?.arrow
  if (!asset) throw new Error(`Missing ${pack} cursor asset for ${shape}`)
  return asset()
}

function getGeneratedStyleAsset(style: GeneratedCursorStyle): CursorAsset {
  const asset = generated.get(style)
  if (!asset) throw new Error(`Missing cursor style asset for ${style}`)
  return asset()
}

function getExtensionStyleAsset(id: string, shape: CursorShape): CursorAsset {
  const style = contributed.get(id)
  // A project may still name a style whose extension is no longer active.
  if (!style) return getPackAsset('tahoe', shape)
  return shape === 'pointer' || shape === 'open-hand' || shape === 'closed-hand' ? style.pointer : style.default
}

/**
 * Places and sizes are pixels in the strip, anchors are fractions of the entry. The width is
 * rounded, so aspectRatio holds the exact proportion.
 */
export interface CursorAtlas {
  style: string
  width: number
  height: number
  dataUrl: string
  entries: {
    cursorType: CursorShape
    index: number
    x: number
    y: number
    width: number
    height: number
    anchorX: number
    anchorY: number
    aspectRatio: number
  }[]
}

/** All shapes of a style in one strip, for painters outside the page. */
export async function buildCursorAtlas(style = 'tahoe'): Promise<CursorAtlas | null> {
  if (typeof document === 'undefined') return null
  await loadCursorAssets()
  const cell = 256
  const gap = 2
  let x = gap
  // Places are worked out before painting, because the canvas needs its full width first. With an
  // aspect ratio of 0.7 the first cell is 179 wide at x = 2, and the next starts at 2 + 179 + 2 =
  // 183.
  const cells = cursorShapes.map((cursorType, index) => {
    const asset = cursorAsset(style, cursorType)
    const { anchorX, anchorY, aspectRatio } = asset
    const entry = { cursorType, index, x, y: gap, width: Math.max(1, Math.round(cell * aspectRatio)), height: cell, anchorX, anchorY, aspectRatio }
    x += entry.width + gap
    return { entry, asset }
  })
  // After the last cell x already includes the closing gap.
  const strip = makeCanvas(x, cell + 2 * gap)
  if (!strip) return null
  for (const { entry, asset } of cells) strip.context.drawImage(asset.image, entry.x, entry.y, entry.width, entry.height)
  return {
    style,
    width: strip.canvas.width,
    height: strip.canvas.height,
    dataUrl: strip.canvas.toDataURL('image/png'),
    entries: cells.map(({ entry }) => entry),
  }
}

/**
 * The address is cut because a data URL would put the whole picture into the message.
 */
const loadCursorImage = (url: string) => loadImage(url, `Failed to load cursor image: ${url.slice(0, 128)}`)

/**
 * Sizes are rounded up and are at least 1, so nothing is cut off and later divisions by the width
 * or height are never by zero.
 */
function makeCanvas(width: number, height: number) {
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.ceil(width))
  canvas.height = Math.max(1, Math.ceil(height))
  const context = withHighQualitySmoothing(canvas.getContext('2d', { willReadFrequently: true }))
  return context && { canvas, context }
}

function drawn(image: HTMLImageElement): HTMLCanvasElement {
  const copy = makeCanvas(image.naturalWidth, image.naturalHeight)
  if (!copy) throw new Error('No 2D drawing context')
  copy.context.drawImage(image, 0, 0)
  return copy.canvas
}

function trimmedAsset(image: HTMLImageElement, hotspot: Point): CursorAsset {
  const { canvas, offset } = trimTransparentBorder(drawn(image))
  // Cropping moves the origin. A hotspot at x = 17 with 10 transparent columns removed on the left
  // lies at 7 afterwards.
  return makeAsset(canvas, { x: hotspot.x - offset.x, y: hotspot.y - offset.y })
}

function trimTransparentBorder(canvas: HTMLCanvasElement): { canvas: HTMLCanvasElement; offset: Point } {
  const { width, height } = canvas
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, width, height)
  // The bounds start inverted, so the first visible pixel sets all four. If right is still -1 at
  // the end, the picture is fully transparent and is returned as it is.
  let [left, top, right, bottom] = [width, height, -1, -1]
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      // Four bytes a pixel, the last being alpha. Only zero counts as empty, so faint edges
      // survive the trimming.
      if (data[(y * width + x) * 4 + 3] === 0) continue
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      // Rows run downwards, so the latest one with a visible pixel is the lowest.
      bottom = y
    }
  }
  // Both bounds are inclusive: columns 3 to 7 make a width of 5.
  const part = right < 0 ? null : makeCanvas(right - left + 1, bottom - top + 1)
  if (!part) return { canvas, offset: { x: 0, y: 0 } }
  part.context.drawImage(canvas, -left, -top)
  return { canvas: part.canvas, offset: { x: left, y: top } }
}

/**
 * Takes the hotspot in pixels of this very picture and keeps it as fractions, which hold at any
 * drawn size. Trimming can push a hotspot past the edge, hence clampUnit.
 */
function makeAsset(image: HTMLCanvasElement, hotspot: Point): CursorAsset {
  const shadowImage = softShadow(image)
  return {
    image,
    texture: textureOf(image),
    shadowImage,
    shadow: textureOf(shadowImage),
    aspectRatio: image.height > 0 ? image.width / image.height : 1,
    anchorX: clampUnit(hotspot.x / image.width),
    anchorY: clampUnit(hotspot.y / image.height),
  }
}

/** Cursors are drawn at a fraction of their size, so smaller copies keep their edges smooth. */
const textureOf = (image: HTMLCanvasElement) =>
  new Texture({ source: new CanvasSource({ resource: image, autoGenerateMipmaps: true, scaleMode: 'linear' }) })

// Blurred once here instead of by a filter on every frame.
function softShadow(image: HTMLCanvasElement): HTMLCanvasElement {
  // The room is measured by the height on all four sides, so the shadow's picture starts this far
  // to the left of and above the cursor's.
  const room = cursorShadowReach * image.height
  const shadow = makeCanvas(image.width + 2 * room, image.height + 2 * room)!
  // Zero brightness blackens the colours but keeps the alpha. A filter affects only what is drawn
  // after it is set.
  shadow.context.filter = `brightness(0) blur(${shadowSoftness * image.height}px)`
  shadow.context.drawImage(image, room, room)
  return shadow.canvas
}

function invertCursorAsset({ image, anchorX, anchorY }: CursorAsset): CursorAsset {
  const copy = makeCanvas(image.width, image.height)!
  copy.context.filter = 'invert(1)'
  copy.context.drawImage(image, 0, 0)
  // The source is already trimmed, so its anchors turn straight back into pixels.
  return makeAsset(copy.canvas, { x: anchorX * image.width, y: anchorY * image.height })
}

/**
 * The stroke is centred on the circle's edge, so the dot reaches 26 + 5 = 31 px from the centre.
 * It is not trimmed: the empty margin counts towards its size, and the anchor is 56 / 112 = 0.5.
 */
function createDot(): CursorAsset {
  const { canvas, context } = makeCanvas(112, 112)!
  context.beginPath()
  context.arc(56, 56, 26, 0, 2 * Math.PI)
  context.fillStyle = '#ffffff'
  context.fill()
  context.lineWidth = 10
  context.strokeStyle = 'rgba(15, 23, 42, 0.88)'
  context.stroke()
  return makeAsset(canvas, { x: 56, y: 56 })
}
