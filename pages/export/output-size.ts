// How large an export is and how many bits it gets.

import type { ExportEncodingMode, ExportQuality, GifSizePreset } from '../model/export-settings'
import { gifSizePresets } from '../model/export-settings'
import { aspectRatioToNumber } from '../model/framing'
import type { Size } from '../render/scene/layout'
import { evenFloorSize } from './encoder-path'

/** The chosen shape at the recording's own resolution: a landscape recording exported upright gets its sides exchanged. */
export function computeAspectOutputSize(source: Size, aspectRatio: string): Size {
  const width = evenFloorSize(source.width)
  const height = evenFloorSize(source.height)
  // The native shape skips the ratio and only loses odd pixels: 1367x769 becomes 1366x768.
  if (aspectRatio === 'native') return { width, height }
  const ratio = aspectRatioToNumber(aspectRatio, width / height)
  const [long, short] = [Math.max(width, height), Math.min(width, height)]
  // The sides are exchanged by the target's direction, not the source's. A square target counts as
  // landscape here.
  const box = ratio >= 1 ? { width: long, height: short } : { width: short, height: long }
  // Whichever side runs out first is kept whole and the other follows from the ratio. 1920x1080 as
  // 4:3 is too wide, so the height stays 1080 and the width becomes 1440; the minimum keeps the
  // derived side inside the box.
  return box.width / box.height > ratio
    ? { width: Math.min(evenFloorSize(box.height * ratio), box.width), height: box.height }
    : { width: box.width, height: Math.min(evenFloorSize(box.width / ratio), box.height) }
}

/**
 * A film in which the whole recording keeps its size, as far as full HD has room for it. The largest box of the chosen
 * shape inside a narrow window would show that window at half its size, with text that nobody can read.
 */
export function roomyOutputSize(source: Size, aspectRatio: string): Size {
  const size = computeAspectOutputSize(source, aspectRatio)
  if (aspectRatio === 'native') return size
  const ratio = aspectRatioToNumber(aspectRatio)
  const most = ratio >= 1 ? { width: 1920, height: 1080 } : { width: 1080, height: 1920 }
  // Tall enough for the source's height and, through the ratio, for its width, then capped so that
  // neither side passes full HD. 1100x800 as 9:16 needs 1956 lines and gets 1920.
  const height = Math.min(Math.max(source.height, source.width / ratio), most.height, most.width / ratio)
  // Rounds to the nearest even number rather than down, so that a product just below 1920 still
  // gives 1920.
  const even = (side: number) => 2 * Math.round(side / 2)
  // Only ever enlarges: 2560x1600 as 16:9 is capped at 1080 lines here, so the 2560x1440 found
  // above stays.
  return height > size.height ? { width: even(height * ratio), height: even(height) } : size
}

export const scaledEvenSize = ({ width, height }: Size, scale: number): Size => ({
  width: evenFloorSize(width * scale),
  height: evenFloorSize(height * scale),
})

const qualityScales: Record<ExportQuality, number> = { source: 1, high: 0.9, good: 0.75, medium: 0.6 }

export const qualityOutputSize = (size: Size, quality: ExportQuality) => scaledEvenSize(size, qualityScales[quality])

export function gifOutputSize(source: Size, preset: GifSizePreset): Size {
  const { maxHeight } = gifSizePresets[preset]
  if (source.height <= maxHeight) return source
  // Needs a whole number, hence the rounding before it is called.
  const evenCeil = (side: number) => side + (side % 2)
  return { width: evenCeil(Math.round((maxHeight * source.width) / source.height)), height: evenCeil(maxHeight) }
}

const HD = 1280 * 720
const FULL_HD = 1920 * 1080
const QUAD_HD = 2560 * 1440

/**
 * The limits belong to the lower tier: exactly 1920x1080 still gets 30,000,000.
 */
export function sourceBitrateTier(pixels: number): number {
  return pixels > QUAD_HD ? 80_000_000 : pixels > FULL_HD ? 50_000_000 : 30_000_000
}

const modeFactors: Record<ExportEncodingMode, number> = { fast: 0.1, balanced: 0.5, quality: 0.9 }
const modernFloors: Record<ExportQuality, number> = { source: 22_000_000, high: 16_000_000, good: 12_000_000, medium: 8_000_000 }
const modernCaps: Record<ExportQuality, number> = { source: 36_000_000, high: 28_000_000, good: 20_000_000, medium: 14_000_000 }
const LEAST_BITRATE = 2_000_000

export function computeExportBitrate(job: Size & {
  frameRate: number
  quality: ExportQuality
  encodingMode: ExportEncodingMode
  useModernNativeStaticLayout: boolean
}): number {
  const { width, height, frameRate, quality, encodingMode } = job
  const pixels = width * height
  const tier = pixels <= HD ? 10_000_000 : pixels <= FULL_HD ? 20_000_000 : 30_000_000
  const base = quality === 'source' ? sourceBitrateTier(pixels) : tier
  // Bits grow with the square root of the frame rate, about 1.41 times at 60, and do not shrink
  // below 30 frames a second.
  let bitrate = Math.round(base * Math.sqrt(Math.max(1, frameRate / 30)) * modeFactors[encodingMode])
  if (job.useModernNativeStaticLayout) {
    // The root of the pixel rate relative to full HD at 30: 1728x972 at 30 gives 0.9. Tiny films
    // count as a tenth of that rate.
    const load = Math.sqrt(Math.max((pixels * frameRate) / (FULL_HD * 30), 0.1))
    // The fast mode gets no floor, which would otherwise undo its small factor.
    if (encodingMode !== 'fast') bitrate = Math.max(bitrate, Math.round(modernFloors[quality] * load))
    bitrate = Math.min(bitrate, Math.round(modernCaps[quality] * load))
  }
  // A small fast export would come to 1,000,000 at 1152x648 and is raised to 2,000,000.
  return Math.max(LEAST_BITRATE, bitrate)
}
