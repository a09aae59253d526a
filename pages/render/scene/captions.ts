import type { AutoCaptionSettings, CaptionCue } from '../../model/captions'
import type { Span, TrimRegion } from '../../model/region'
import { captionFont, captionTextMeasure } from './caption-font'
import {
  captionBoxPadding, captionBoxRadiusPx, captionFontSizePx, captionLineHeightFactor, captionMaxLineWidthPx,
  captionWordLook, layoutCaptionBlock, type CaptionBlockLayout,
} from './caption-layout'
import type { CaptionContent, StillLayer } from './layers'
import type { Size } from './layout'
import { keptSpans } from './played-steps'
import { wordsFromLeft } from './writing-direction'

/** Lines are broken for a wide frame of this width, so that they break alike on every canvas. */
const REFERENCE_WIDTH = 1920

export interface CaptionProject {
  autoCaptions: readonly CaptionCue[]
  autoCaptionSettings: AutoCaptionSettings
}

/** What was made last: projects are worked out anew with every change, and laying out captions takes a while. */
const lastKept = new WeakMap<readonly CaptionCue[], { for: readonly TrimRegion[]; cues: readonly CaptionCue[] }>()

/** Without the words that were cut out. Each stays until the next one, and so would stand over the footage behind the cut. */
export function keptCaptions(cues: readonly CaptionCue[], trimRegions: readonly TrimRegion[]): readonly CaptionCue[] {
  let known = lastKept.get(cues)
  if (known?.for !== trimRegions) {
    // Where half of it is heard.
    const isKept = ({ startMs, endMs }: Span<number>) =>
      keptSpans(trimRegions, startMs, endMs).reduce((sum, kept) => sum + kept.endMs - kept.startMs, 0) * 2 >= endMs - startMs
    known = { for: trimRegions, cues: cues.flatMap((cue) => {
      if (!cue.words) return isKept(cue) ? cue : []
      const words = cue.words.filter(isKept)
      return words.length > 0 ? { ...cue, words } : []
    }) }
    lastKept.set(cues, known)
  }
  return known.cues
}

type Box = Pick<StillLayer<CaptionContent>, 'size' | 'content' | 'key'>

/** The box that was made last: between two words the frames show the same one. */
const lastBoxes = new WeakMap<readonly CaptionCue[], { for: readonly unknown[]; box: Box }>()

export function captionLayer({ autoCaptions: cues, autoCaptionSettings: settings }: CaptionProject, canvas: Size, factor: number, lettersScale: number, timeMs: number): StillLayer | null {
  if (!settings.enabled || cues.length === 0 || factor <= 0) return null
  const { fontFamily, maxWidth } = settings
  const fontPx = captionFontSizePx(settings.fontSize, REFERENCE_WIDTH, maxWidth)
  const layoutWidth = REFERENCE_WIDTH / lettersScale
  const block = layoutCaptionBlock({
    cues, timeMs, settings, maxWidthPx: captionMaxLineWidthPx(layoutWidth, maxWidth, fontPx), measureText: captionTextMeasure(fontFamily, fontPx),
  })
  if (!block) return null

  const scale = canvas.width / layoutWidth
  const wanted = [settings, block.blockKey, block.activeWordIndex, block.visiblePageIndex, scale / factor]
  let known = lastBoxes.get(cues)
  if (!known?.for.every((value, index) => value === wanted[index])) {
    known = { for: wanted, box: captionBox(block, settings, layoutWidth, fontPx, scale / factor) }
    lastBoxes.set(cues, known)
  }
  const { size } = known.box
  const [restWidth, restHeight] = [size.width * factor, size.height * factor]
  // Letters between pixels would be blurred.
  const restX = Math.round((canvas.width - restWidth) / 2)
  const restY = Math.round(canvas.height * (1 - settings.bottomOffset / 100) - restHeight)
  // It grows and shrinks on its foot.
  const [width, height] = [restWidth * block.scale, restHeight * block.scale]
  const place = { x: restX + (restWidth - width) / 2, y: restY + restHeight - height + block.translateY * scale, width, height }
  return { kind: 'still', id: 'captions', place, opacity: block.opacity, ...known.box }
}

function captionBox(block: CaptionBlockLayout, settings: AutoCaptionSettings, layoutWidth: number, fontPx: number, usualScale: number): Box {
  const padding = captionBoxPadding(fontPx)
  const lineHeight = captionLineHeightFactor * fontPx
  const measure = captionTextMeasure(settings.fontFamily, fontPx)
  const width = Math.max(...block.visibleLines.map((line) => line.width)) + 2 * padding.x
  // In an upright film a single word may be wider than the frame.
  const scale = usualScale * Math.min(1, (0.95 * layoutWidth) / width)
  const height = block.visibleLines.length * lineHeight + 2 * padding.y
  const content: CaptionContent = {
    type: 'caption',
    scale,
    font: captionFont(settings.fontFamily, fontPx),
    background: { width, height, radius: captionBoxRadiusPx(settings.boxRadius, fontPx), opacity: settings.backgroundOpacity },
    words: block.visibleLines.flatMap((line, row) => {
      let x = (width - line.width) / 2
      return wordsFromLeft(line.words).map(({ text, leadingSpace, state }) => {
        const { isInactive, opacity } = captionWordLook(block.hasWordTimings, state)
        const piece = leadingSpace ? ` ${text}` : text
        const word = { text: piece, x, y: padding.y + (row + 0.5) * lineHeight, color: isInactive ? settings.inactiveTextColor : settings.textColor, opacity }
        x += measure(piece)
        return word
      })
    }),
  }
  return { size: { width: width * scale, height: height * scale }, content, key: JSON.stringify(content) }
}
