// One line of a card's text: shown whole or coming in unit by unit, with a band of light running over it.

import { clampUnit } from '../model/values'
import { smoothStep } from '../render/scene/easing'
import { wordsFromLeft, writingDirection } from '../render/scene/writing-direction'
import type { CardRevealSpec, CardShineSpec } from './card-animation'
import { cardFontFamily } from './card-font'

export type CardContext = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

export interface CardTextStyle {
  weight: number
  size: number
  /** Pixels between the letters. */
  spacing: number
  alpha: number
}

export const nameStyle = (size: number): CardTextStyle => ({ weight: 800, size, spacing: -0.02 * size, alpha: 1 })
export const taglineStyle = (size: number): CardTextStyle => ({ weight: 400, size, spacing: 0.01 * size, alpha: 0.72 })

export function measureCardText(ctx: CardContext, text: string, { weight, size, spacing }: Omit<CardTextStyle, 'alpha'>): number {
  ctx.font = `${weight} ${size}px ${cardFontFamily}`
  ctx.letterSpacing = `${spacing}px`
  const { width } = ctx.measureText(text)
  ctx.letterSpacing = '0px'
  return width
}

/** 0 until the start, 1 from the end, smooth between. */
function smoothRamp(start: number, end: number, t: number): number {
  if (end <= start) return t < start ? 0 : 1
  return smoothStep(clampUnit((t - start) / (end - start)))
}

interface TextUnit {
  text: string
  /** Its place in reading order, in which the units come in. */
  index: number
  leadingSpace: boolean
}

/** As a reader sees them: an accent or a flag is not taken apart. */
const letters = new Intl.Segmenter(undefined, { granularity: 'grapheme' })

/** From left to right, as they are drawn. */
function textUnits(text: string, mode: CardRevealSpec['mode']): readonly TextUnit[] {
  const words = text.split(' ').map((word, index) => ({ text: word, index, leadingSpace: index > 0 }))
  // Letters that join or run from the right would not be the same word one by one.
  const isReadFromRight = words.some((word) => writingDirection(word.text) === 'rtl')
  if (mode === 'word' || isReadFromRight) return wordsFromLeft(words)
  return Array.from(letters.segment(text), ({ segment }, index) => ({ text: segment, index, leadingSpace: false }))
}

/**
 * Level text stands on whole pixels, and would tick its way along where the logo beside it glides. A line that falls by half a
 * thousandth of its width does not.
 */
const unnoticedSlope = 5.2e-4

export interface CardTextLine {
  text: string
  x: number
  y: number
  style: CardTextStyle
  color: string
  reveal: CardRevealSpec | undefined
  shine: CardShineSpec | undefined
  progress: number
}

export function drawCardTextLine(ctx: CardContext, { text, x, y, style, color, reveal, shine, progress }: CardTextLine): void {
  const { size } = style
  const alpha = ctx.globalAlpha
  ctx.save()
  ctx.textAlign = 'left'
  ctx.textBaseline = 'top'
  ctx.direction = writingDirection(text) ?? 'ltr'
  ctx.font = `${style.weight} ${size}px ${cardFontFamily}`
  ctx.letterSpacing = `${style.spacing}px`
  ctx.transform(1, unnoticedSlope, 0, 1, 0, -unnoticedSlope * x)

  /** The whole line, or each unit as far as it has come in. */
  const parts = reveal ? placedUnits(ctx, text, x, reveal, progress) : [{ text, x, shown: 1 }]
  const fill = (strength: number, rise: number) => {
    for (const part of parts) {
      if (part.shown === 0) continue
      ctx.globalAlpha = alpha * strength * part.shown
      ctx.fillText(part.text, part.x, y + (1 - part.shown) * rise)
    }
  }

  ctx.fillStyle = color
  fill(style.alpha, 0.18 * size)

  if (shine && progress >= shine.start && progress <= shine.start + shine.durationFrac) {
    const width = ctx.measureText(text).width
    const middle = x + (-0.3 + (1.6 * (progress - shine.start)) / Math.max(0.001, shine.durationFrac)) * width
    const band = ctx.createLinearGradient(middle - 0.18 * width, 0, middle + 0.18 * width, 0)
    band.addColorStop(0, 'rgba(255,255,255,0)')
    band.addColorStop(0.5, `rgba(255,255,255,${clampUnit(shine.intensity)})`)
    band.addColorStop(1, 'rgba(255,255,255,0)')
    ctx.fillStyle = band
    ctx.globalCompositeOperation = 'lighter'
    fill(1, 0)
  }
  ctx.restore()
}

function placedUnits(ctx: CardContext, text: string, x: number, { mode, start, durationFrac }: CardRevealSpec, progress: number) {
  const units = textUnits(text, mode)
  const span = Math.max(0.05, durationFrac)
  const ramp = Math.max(0.12, 0.5 * span)
  const space = ctx.measureText(' ').width
  let pen = x
  return units.map((unit) => {
    if (unit.leadingSpace) pen += space
    const begins = start + (unit.index / units.length) * span
    const part = { text: unit.text, x: pen, shown: smoothRamp(begins, begins + ramp, progress) }
    pen += ctx.measureText(unit.text).width
    return part
  })
}
