/*
 * Builds the font string for captions and hands out functions that tell a text's width in it. Each
 * family is measured at one size only; a function for another size multiplies those stored widths,
 * so known words need no new measuring.
 */
import type { MeasureText } from './caption-layout'
import { captionFontWeight } from './caption-layout'

const MEASURED_PX = 100

export const captionFont = (fontFamily: string, fontPx: number) => `${captionFontWeight} ${fontPx}px ${fontFamily}`

const unitWidths = new Map<string, MeasureText>()
const measures = new Map<string, MeasureText>()

/** Words come again and again, and their widths grow with the font: each is measured once. */
function measuredOnce(fontFamily: string): MeasureText {
  const context = new OffscreenCanvas(1, 1).getContext('2d')
  if (!context) throw new Error('No canvas could be made to measure captions with')
  context.font = captionFont(fontFamily, MEASURED_PX)
  const widths = new Map<string, number>()
  return (text) => {
    let width = widths.get(text)
    // Stored as the width at 1 px: a word 250 wide at 100 px is kept as 2.5 and comes out as 80 at
    // 32 px.
    if (width === undefined) widths.set(text, (width = context.measureText(text).width / MEASURED_PX))
    return width
  }
}

/** Always the same function for the same font. */
export function captionTextMeasure(fontFamily: string, fontPx: number): MeasureText {
  const font = captionFont(fontFamily, fontPx)
  let measure = measures.get(font)
  if (!measure) {
    const unitWidth = unitWidths.get(fontFamily) ?? measuredOnce(fontFamily)
    unitWidths.set(fontFamily, unitWidth)
    measure = (text) => unitWidth(text) * fontPx
    measures.set(font, measure)
  }
  return measure
}
