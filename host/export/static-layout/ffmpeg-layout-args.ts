// FFmpeg's commands for a static layout on an NVIDIA card: it decodes, scales and encodes there. Without a card they fail.

import type { StaticLayoutExportRequest } from '../../../bridge/static-layout-records'
import { normalizeCardColor } from '../../../pages/model/cards'
import { videoShadowLayers } from '../../../pages/model/shadow'
import { inputOf } from '../../media/ffmpeg'
import { colorScaling, nameColors, type ClipColors } from '../clip-colors'
import { compactDecimal } from './compact-decimal'

/** `colors` are the recording's: its pictures keep them, and the background takes them on. */
export type LayoutJob = { colors: ClipColors } & Pick<StaticLayoutExportRequest,
  'inputPath' | 'width' | 'height' | 'frameRate' | 'bitrate' | 'encodingMode' | 'contentWidth' | 'contentHeight' | 'offsetX' | 'offsetY'
  | 'backgroundColor' | 'backgroundImagePath' | 'backgroundBlurPx' | 'borderRadius' | 'shadowIntensity' | 'durationSec'
>

/** A stretch of the output, in seconds. */
export interface Stretch {
  /**
   * Where to start in the recording, which is also the place in the film, as this layout makes no
   * cuts.
   */
  startSec: number
  durationSec: number
}

const LEAST_BITRATE = 1_500_000
const STRONGEST_BLUR = 96
/**
 * A radius of up to half a pixel counts as square, which spares the mask in the final command.
 */
const ROUNDED_FROM = 0.5

/**
 * `-y` matters beyond convenience: after a failed run the next attempt writes to the same path and
 * must be allowed to replace what is there.
 */
export const quietly = ['-y', '-hide_banner', '-loglevel', 'error']
/**
 * Any other encoding mode falls back to `ull` in `encodeOnCard`.
 */
const tunings: Record<string, string> = { quality: 'hq', balanced: 'll' }

export const isRounded = ({ borderRadius = 0 }: Pick<LayoutJob, 'borderRadius'>) => borderRadius > ROUNDED_FROM

/**
 * FFmpeg's filters take `0x101010` where the page writes `#101010`; a bare `#` is avoided in the
 * graph.
 */
const colorOf = ({ backgroundColor }: LayoutJob) => normalizeCardColor(backgroundColor, '#101010').replace('#', '0x')
/**
 * Three decimals would turn 0.0004 into a length of 0.000, so one millisecond is the least.
 */
const lengthOf = ({ durationSec }: Stretch) => Math.max(0.001, durationSec).toFixed(3)

/**
 * These options stand before the input and so apply to reading it: FFmpeg seeks first, and the
 * stretch then starts at time zero. The output format keeps the decoded pictures in the card's
 * memory, where `scale_cuda` needs them.
 */
const decodeOnCard = (job: LayoutJob, { startSec, durationSec }: Stretch) => [
  ...(startSec > 0 ? ['-ss', startSec.toFixed(3)] : []), '-t', durationSec.toFixed(3),
  '-hwaccel', 'cuda', '-hwaccel_output_format', 'cuda', ...inputOf(job.inputPath),
]

/** A picture from memory in the form that cards take. */
const toCardForm = ({ colors }: LayoutJob) => `format=rgb24,scale=${colorScaling(colors)},format=nv12`

const plainBackground = (job: LayoutJob, length: string) =>
  `color=c=${colorOf(job)}:s=${job.width}x${job.height}:r=${job.frameRate}:d=${length},${toCardForm(job)}`

/**
 * The overlay goes on repeating its last picture, so the end is cut explicitly, and times start
 * again from zero.
 */
const cutTo = (length: string) => `trim=duration=${length},setpts=PTS-STARTPTS`

function encodeOnCard({ frameRate, bitrate, encodingMode }: LayoutJob): string[] {
  // A request for 1,000,000 is raised to 1,500,000, with a peak of 1,800,000 and a buffer of
  // 3,600,000. The film made here has no sound.
  const aim = Math.max(LEAST_BITRATE, Math.round(bitrate))
  const peak = Math.round(aim * 1.2)
  return [
    '-an', '-r', String(frameRate), '-c:v', 'h264_nvenc', '-preset', 'p1', '-tune', tunings[encodingMode] ?? 'ull',
    '-rc', 'vbr', '-multipass', 'disabled', '-rc-lookahead', '0', '-surfaces', '32',
    '-b:v', String(aim), '-maxrate', String(peak), '-bufsize', String(2 * peak),
  ]
}

/** Lays the recording over a plain colour; its last picture stays where it is too short. */
export function buildCudaOverlayArgs(job: LayoutJob, stretch: Stretch, outputPath: string): string[] {
  const { frameRate, contentWidth, contentHeight, offsetX, offsetY } = job
  const length = lengthOf(stretch)
  // The background is drawn in main memory and must be uploaded, because `overlay_cuda` takes both
  // of its inputs from the card. `shortest=0` with `eof_action=repeat` holds the last picture of a
  // short recording until the cut.
  const graph = [
    `${plainBackground(job, length)},hwupload_cuda[bg]`,
    `[0:v]scale_cuda=w=${contentWidth}:h=${contentHeight}:format=nv12,fps=${frameRate}[fg]`,
    `[bg][fg]overlay_cuda=${offsetX}:${offsetY}:shortest=0:repeatlast=1:eof_action=repeat,${cutTo(length)},${nameColors(job.colors)}[out]`,
  ]
  return [
    ...quietly, ...decodeOnCard(job, stretch), '-filter_complex', graph.join(';'), '-map', '[out]',
    ...encodeOnCard(job), '-movflags', '+faststart', outputPath,
  ]
}

/** The same with both put together by the processor, for cards that cannot. */
export function buildCudaScaleCpuPadArgs(job: LayoutJob, stretch: Stretch, outputPath: string): string[] {
  const { frameRate, contentWidth, contentHeight, offsetX, offsetY } = job
  const length = lengthOf(stretch)
  // Scaling still happens on the card; `hwdownload` then brings the pictures to main memory, and
  // the format right after it names the layout they arrive in. The background stays in main
  // memory, so this takes less of the card's memory than the overlay there.
  const graph = [
    `${plainBackground(job, length)}[bg]`,
    `[0:v]scale_cuda=w=${contentWidth}:h=${contentHeight}:format=nv12:passthrough=0,hwdownload,format=nv12,fps=${frameRate}[fg]`,
    `[bg][fg]overlay=x=${offsetX}:y=${offsetY}:format=yuv420,${cutTo(length)},${nameColors(job.colors)}[out]`,
  ]
  return [
    ...quietly, ...decodeOnCard(job, stretch), '-filter_complex', graph.join(';'), '-map', '[out]',
    ...encodeOnCard(job), '-pix_fmt', 'yuv420p', '-movflags', '+faststart', outputPath,
  ]
}

/** One picture of all that never moves: the background with the recording's shadow. */
export function buildStaticBackgroundArgs(job: LayoutJob, maskPath: string, outputPath: string): string[] {
  // Builds the graph step by step: `current` names the picture finished so far, and each further
  // step draws on it and gives it a new label.
  const { width, height, contentWidth, contentHeight, offsetX, offsetY, backgroundImagePath, backgroundBlurPx = 0, shadowIntensity = 0 } = job
  const shadows = videoShadowLayers(shadowIntensity, 1)
  const graph: string[] = []
  let current = 'bg0'
  if (backgroundImagePath) {
    // The image is enlarged until it covers the canvas and the overhang is cut off: 1600x1200 on a
    // 1920x1080 canvas is scaled to 1920x1440 and loses 360 rows.
    graph.push(`[0:v]scale=w=${width}:h=${height}:force_original_aspect_ratio=increase,crop=w=${width}:h=${height},setsar=1,format=rgba[bg0]`)
    if (backgroundBlurPx > 0) {
      graph.push(`[bg0]gblur=sigma=${compactDecimal(Math.min(STRONGEST_BLUR, backgroundBlurPx))}:steps=2[bg_blur]`)
      current = 'bg_blur'
    }
  } else graph.push('[0:v]format=rgba[bg0]')
  // A label in a filter graph can be used only once, so the mask is split into a copy for each
  // shadow layer.
  if (shadows.length > 0) graph.push(`[1:v]format=gray,split=${shadows.length}${shadows.map((_shadow, layer) => `[shadow_mask_source_${layer}]`).join('')}`)
  for (const [layer, { offsetY: drop, blur, alpha }] of shadows.entries()) {
    // The margin leaves the blur room to fade. With a blur of 20 and a drop of 10 it is 50, so a
    // 1280x720 recording gets a box of 1380x820 with the mask at y 60. That leaves 40 below it,
    // twice the blur.
    const margin = Math.ceil(2 * blur + drop)
    const [boxWidth, boxHeight] = [contentWidth + 2 * margin, contentHeight + 2 * margin]
    // The blurred mask becomes the opacity of a black box. The box is laid at the recording's
    // place less the margin; with the mask at 60 in a margin of 50, the shadow ends up 10 lower
    // than the recording.
    graph.push(
      // What is padded with black is dark grey, which would show as a box around the recording.
      `[shadow_mask_source_${layer}]pad=w=${boxWidth}:h=${boxHeight}:x=${margin}:y=${Math.round(margin + drop)}:color=black,` +
        `lut=y='gt(val,16)*val*${compactDecimal(alpha)}',` +
        `gblur=sigma=${compactDecimal(blur)}:steps=2[shadow_mask_positioned_${layer}]`,
      `[shadow_mask_positioned_${layer}]format=gray[shadow_mask_${layer}]`,
      `color=c=black:s=${boxWidth}x${boxHeight}:d=1,format=rgba[shadow_color_${layer}]`,
      `[shadow_color_${layer}][shadow_mask_${layer}]alphamerge[shadow_${layer}]`,
      `[${current}][shadow_${layer}]overlay=x=${offsetX - margin}:y=${offsetY - margin}:format=auto[bg${layer + 1}]`,
    )
    current = `bg${layer + 1}`
  }
  graph.push(`[${current}]format=rgba[out]`)
  // The background is always input 0 and the mask input 1. The mask is given only when a shadow
  // layer reads it.
  return [
    ...quietly,
    ...(backgroundImagePath ? inputOf(backgroundImagePath) : ['-f', 'lavfi', '-i', `color=c=${colorOf(job)}:s=${width}x${height}:d=1,format=rgba`]),
    ...(shadows.length > 0 ? ['-i', maskPath] : []),
    '-filter_complex', graph.join(';'), '-map', '[out]', '-frames:v', '1', outputPath,
  ]
}

/** Lays the recording, cut to its rounded shape, over the finished background. */
export function buildPrecompositedLayoutArgs(job: LayoutJob, maskPath: string, backgroundPath: string, outputPath: string): string[] {
  const { frameRate, contentWidth, contentHeight, offsetX, offsetY, durationSec } = job
  const length = lengthOf({ startSec: 0, durationSec })
  // A single picture is repeated at the film's frame rate for its whole length; without the limit
  // the loop would not end.
  const still = (path: string) => ['-loop', '1', '-framerate', String(frameRate), '-t', length, '-i', path]
  // Square corners skip the mask step, so the overlay has to read the label from before it.
  const foreground = isRounded(job) ? 'fg' : 'fgbase'
  // The recording is turned into RGBA because the mask works on an alpha channel and the
  // background is RGBA too; after the overlay everything is turned back into the recording's
  // colours. The mask is input 2, so leaving it out does not shift the number of the background.
  const graph = [
    `[0:v]scale_cuda=w=${contentWidth}:h=${contentHeight}:format=nv12:passthrough=0,hwdownload,format=nv12,fps=${frameRate},` +
      `scale=${colorScaling(job.colors, 'in')},format=rgba[fgbase]`,
    ...(isRounded(job) ? ['[2:v]format=gray[mask]', '[fgbase][mask]alphamerge[fg]'] : []),
    '[1:v]format=rgba[bg]',
    `[bg][${foreground}]overlay=x=${offsetX}:y=${offsetY}:format=auto,${cutTo(length)},scale=${colorScaling(job.colors)},format=yuv420p,${nameColors(job.colors)}[out]`,
  ]
  return [
    ...quietly, ...decodeOnCard(job, { startSec: 0, durationSec }), ...still(backgroundPath), ...(isRounded(job) ? still(maskPath) : []),
    '-filter_complex', graph.join(';'), '-map', '[out]', ...encodeOnCard(job), '-pix_fmt', 'yuv420p', '-movflags', '+faststart', outputPath,
  ]
}

/**
 * Joins without encoding again, which needs pieces with matching streams; the chunks get the same
 * size, frame rate and encoder settings. `-safe 0` lets the list name absolute paths.
 */
export const buildConcatArgs = (listPath: string, outputPath: string) =>
  [...quietly, '-f', 'concat', '-safe', '0', '-i', listPath, '-c', 'copy', '-movflags', '+faststart', outputPath]

/**
 * Within single quotes the list format has no escape, so a quote closes the text, adds an escaped
 * quote and opens it again: `it's.mp4` becomes `'it'\''s.mp4'`.
 */
export const concatListLine = (path: string) => `file '${path.replaceAll('\\', '/').replaceAll("'", "'\\''")}'`

/**
 * Decides whether `makeOverColor` goes on to shorter pieces, and how a fallback is recorded.
 */
export const isCudaOutOfMemory = (errorOutput: string) => /CUDA_ERROR_OUT_OF_MEMORY|cuMemAlloc.*out of memory/i.test(errorOutput)
