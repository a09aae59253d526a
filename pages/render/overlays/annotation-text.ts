import type { AnnotationStyle } from '../../model/annotation'
import { storedFontsSettled } from '../../shell/custom-fonts'
import type { StillLayer, TextContent } from '../scene/layers'
import { wordsOf } from '../../model/words'
import { writingDirection } from '../scene/writing-direction'
import type { StillContext, StillPainter } from './still-content-painter'

/** Between the box and its text. */
const inset = 8
const backgroundRadius = 4
/** As parts of the font's size. */
const linePitch = 1.4
const backgroundRoom = { x: 0.2, y: 0.1 }

/** A family such as "Source Sans 3" is no name in CSS as it stands, and a canvas ignores the whole font then. */
const familyOf = (fontFamily: string) => (CSS.supports('font-family', fontFamily) ? fontFamily : CSS.escape(fontFamily))

const fontOf = ({ fontStyle, fontWeight, fontSize, fontFamily }: AnnotationStyle) =>
  `${fontStyle === 'italic' ? 'italic' : 'normal'} ${fontWeight === 'bold' ? 'bold' : 'normal'} ${fontSize}px ${familyOf(fontFamily)}`

/** Canvases draw a fallback while the very face still loads, and nothing draws it anew. */
async function prepare({ text, style }: TextContent): Promise<void> {
  await storedFontsSettled(style.fontFamily)
  const font = fontOf(style)
  const letters = [...new Set(text)].join('')
  try {
    if (!document.fonts.check(font, letters)) await document.fonts.load(font, letters)
  } catch {
    // Painted with what there is: also for a family that is no family's name.
  }
}

/** Far more than any box shows. Of a whole book that somebody has pasted into one, the rest is left out. */
const mostLines = 500

/** Larger letters must not push words out of a box that has held them. */
function fittedLines(context: StillContext, { size: { width, height }, content: { text, style, largerBy = 1 } }: StillLayer<TextContent>) {
  for (let larger = largerBy; ; larger = Math.max(1, larger * 0.94)) {
    const fontSize = style.fontSize * larger
    const room = Math.floor(height / (linePitch * fontSize))
    context.font = fontOf({ ...style, fontSize })
    const lines = wrapText(text, width - 2 * inset, (piece) => context.measureText(piece).width, larger <= 1 ? mostLines : room + 1)
    if (larger <= 1 || lines.length <= room) return { fontSize, lines }
  }
}

function drawAnnotationText(context: StillContext, layer: StillLayer<TextContent>): void {
  const { size: { width, height }, content: { text, style } } = layer
  const { color, backgroundColor, textAlign } = style
  context.save()
  context.beginPath()
  context.rect(0, 0, width, height)
  context.clip()
  const { fontSize, lines } = fittedLines(context, layer)
  context.textBaseline = 'middle'
  context.direction = writingDirection(text) ?? 'ltr'
  context.textAlign = textAlign === 'center' || textAlign === 'right' ? textAlign : 'left'
  const anchor = { left: inset, center: width / 2, right: width - inset }[context.textAlign as 'left' | 'center' | 'right']
  const shareBeforeAnchor = { left: 0, center: 0.5, right: 1 }[context.textAlign as 'left' | 'center' | 'right']

  const pitch = linePitch * fontSize
  lines.forEach((line, index) => {
    const y = height / 2 + (index - (lines.length - 1) / 2) * pitch
    if (y < -pitch || y > height + pitch) return
    const length = context.measureText(line).width
    const left = anchor - length * shareBeforeAnchor
    if (line !== '' && backgroundColor && backgroundColor !== 'transparent') {
      const [roomX, roomY] = [backgroundRoom.x * fontSize, backgroundRoom.y * fontSize]
      context.fillStyle = backgroundColor
      context.beginPath()
      context.roundRect(left - roomX, y - pitch / 2 - roomY, length + 2 * roomX, pitch + 2 * roomY, backgroundRadius)
      context.fill()
    }
    context.fillStyle = color
    context.fillText(line, anchor, y)
    if (style.textDecoration === 'underline') {
      // Below the letters' foot, which lies about a third of the font's size under their middle.
      context.fillRect(left, y + 0.42 * fontSize, length, Math.max(1, fontSize / 16))
    }
  })
  context.restore()
}

export const textPainter: StillPainter<TextContent> = { prepare, paint: drawAnnotationText }

/** Fills lines word by word. The space at a break goes, or it would push the line aside; a word that no line could hold is broken. */
export function wrapText(text: string, width: number, measure: (text: string) => number, mostLines = Infinity): string[] {
  const lines: string[] = []
  for (const paragraph of text.split('\n')) {
    for (const line of linesOf(paragraph, width, measure)) {
      lines.push(line)
      if (lines.length === mostLines) return lines
    }
  }
  return lines
}

function* linesOf(paragraph: string, width: number, measure: (text: string) => number): Generator<string> {
  let line = ''
  let isFirst = true
  for (const [run] of paragraph.matchAll(/\s+|\S+/g)) {
    for (const word of wordsOf(run)) {
      if (line !== '' && isWider(line + word, width, measure)) {
        yield line.trimEnd()
        isFirst = false
        line = word.trimStart()
      } else line += word
      while (isWider(line, width, measure)) {
        const head = longestStart(line, width, measure)
        if (head === line) break
        yield head
        isFirst = false
        line = line.slice(head.length)
      }
    }
  }
  if (line !== '' || isFirst) yield line
}

/** Hardly any line has as many. */
const manyLetters = 1000

/** The start of a long text tells it: the whole would be measured anew for each line that is taken off it. */
const isWider = (text: string, width: number, measure: (text: string) => number) =>
  (text.length > manyLetters && measure(text.slice(0, manyLetters)) > width) || measure(text) > width

const characters = new Intl.Segmenter(undefined, { granularity: 'grapheme' })

/** At least one character, however narrow the line. */
function longestStart(text: string, width: number, measure: (text: string) => number): string {
  let start = ''
  for (const { segment } of characters.segment(text)) {
    if (start !== '' && measure(start + segment) > width) return start
    start += segment
  }
  return start
}
