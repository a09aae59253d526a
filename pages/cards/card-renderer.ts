// Draws a card at a moment. Every size follows the frame's, so a card looks alike at any resolution; only blur is in pixels.

import type { CardBackground, IntroOutroSide } from '../model/cards'
import { clampRange, clampUnit } from '../model/values'
import { evaluateCardTracks, sampleKeyframeTrack, type CardAnimationPreset, type CardElement, type CardPropertyValues } from './card-animation'
import { cardAnimationOf } from './card-design'
import { drawCardTextLine, measureCardText, nameStyle, taglineStyle, type CardContext, type CardTextStyle } from './card-text'

/**
 * One moment of one card. `drawCardGroup` hands its parts a copy with `progress` clamped, so the
 * code below it can count on 0 to 1.
 */
export interface CardFrame {
  ctx: CardContext
  width: number
  height: number
  /** As `loadCardLogo` gives it. */
  logo: ImageBitmap | null
  side: IntroOutroSide
  /** From 0, the card's first frame, to 1, its last. */
  progress: number
}

/**
 * Expects #rrggbb: the pairs are read at 1, 3 and 5, so '#ff8000' gives 255, 128, 0. A pair that
 * can't be parsed counts as 0, which keeps NaN out of the colour strings.
 */
const channels = (hex: string) => [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16) || 0)
const rgba = (color: readonly number[], alpha: number | string) => `rgba(${color.join(',')},${alpha})`
const hexToRgba = (hex: string, alpha: number) => rgba(channels(hex), alpha)
/**
 * Moves each channel by the fraction of its way to white: 100 at 0.55 becomes 100 + 155 * 0.55 =
 * 185.25, rounded to 185.
 */
const lightenHex = (hex: string, fraction: number) => channels(hex).map((channel) => Math.round(channel + (255 - channel) * fraction))

/**
 * Paints three layers whose order matters: the opaque base covers whatever was there, the bloom
 * lies on it, and the vignette comes last, so it darkens the bloom too. It has to be drawn before
 * the group, which it would otherwise cover.
 */
export function drawCardBackground(ctx: CardContext, width: number, height: number, { background }: { background: CardBackground }): void {
  const fill = (style: string | CanvasGradient) => {
    ctx.fillStyle = style
    ctx.fillRect(0, 0, width, height)
  }
  const { type, color1, color2, angle, glow, vignette } = background
  const [centerX, centerY] = [width / 2, height / 2]

  if (type === 'solid') fill(hexToRgba(color1, 1))
  else {
    const radians = (angle * Math.PI) / 180
    const [alongX, alongY] = [Math.cos(radians), Math.sin(radians)]
    // Half the frame's extent along the gradient's direction, so that both end colours are reached
    // exactly at the frame's edge or corners. At 1920x1080, 0 degrees gives 960, 90 degrees gives
    // 540 and 45 degrees about 1061.
    const half = (Math.abs(alongX) * width + Math.abs(alongY) * height) / 2
    const base = ctx.createLinearGradient(centerX - alongX * half, centerY - alongY * half, centerX + alongX * half, centerY + alongY * half)
    base.addColorStop(0, hexToRgba(color1, 1))
    base.addColorStop(1, hexToRgba(color2, 1))
    fill(base)
  }
  if (glow > 0) {
    const color = lightenHex(type === 'solid' ? color1 : color2, 0.55)
    const bloom = ctx.createRadialGradient(centerX, 0.42 * height, 0, centerX, 0.42 * height, 0.62 * Math.max(width, height))
    bloom.addColorStop(0, rgba(color, 0.5 * glow))
    // The same channels at alpha 0, not transparent black: canvas blends colour and alpha
    // separately, so black here would leave a dark ring in the bloom.
    bloom.addColorStop(1, rgba(color, 0))
    fill(bloom)
  }
  if (vignette > 0) {
    const corner = Math.hypot(width, height) / 2
    // Clear up to 55% of the way to the corners and darkest in the corners themselves. At
    // 1920x1080 the corner is about 1101 pixels away, so the darkening begins at about 606.
    const shade = ctx.createRadialGradient(centerX, centerY, 0.55 * corner, centerX, centerY, corner)
    shade.addColorStop(0, 'rgba(0,0,0,0)')
    shade.addColorStop(1, `rgba(0,0,0,${vignette.toFixed(3)})`)
    fill(shade)
  }
}

/** The card's content as one box. */
export interface CardLayoutBox {
  /**
   * Zero sizes stand for what is absent. All sizes here are those before the group is shrunk to
   * fit the frame.
   */
  hasLogo: boolean
  logoW: number
  logoH: number
  panelPad: number
  logoBoxW: number
  logoBoxH: number
  /** Between the logo and the texts. */
  textGap: number
  /** Between the name and the tagline. */
  lineGap: number
  nameSize: number
  taglineSize: number
  textHeight: number
  width: number
  height: number
}

/**
 * Measures at full size; `drawCardGroup` shrinks the result afterwards. The text measurements
 * leave their font set on `ctx`, so text drawn later has to set its own.
 */
function measureCardLayout(ctx: CardContext, frameHeight: number, side: IntroOutroSide, logo: ImageBitmap | null): CardLayoutBox {
  const { layout, text, size, logoContainer, logoPadding } = side
  const hasLogo = layout !== 'text-only' && !!logo && logo.width > 0
  // At least 2 pixels high, and the width follows the bitmap's proportions. A frame of 1080 and a
  // size of 0.3 give 324; an 800x400 logo is then 648 wide.
  const logoH = hasLogo ? Math.max(2, Math.round(frameHeight * clampUnit(size))) : 0
  const logoW = hasLogo ? Math.round((logoH * logo.width) / logo.height) : 0
  const panelPad = hasLogo && logoContainer === 'panel' ? Math.round(logoH * clampRange(logoPadding, 0.05, 0.5)) : 0
  const [logoBoxW, logoBoxH] = [logoW + 2 * panelPad, logoH + 2 * panelPad]

  // 0 means that the line isn't drawn: the layout shows no text, or the text is blank. In a frame
  // of 1080 the name gets round(91.8) = 92 and the tagline round(48.6) = 49.
  const lineSize = (line: string, share: number) => (layout !== 'logo-only' && line.trim() ? Math.round(share * frameHeight) : 0)
  const nameSize = lineSize(text.brandName, 0.085)
  const taglineSize = lineSize(text.tagline, 0.045)
  const gapUnit = Math.round(0.035 * frameHeight)
  const lineGap = 0.45 * gapUnit
  const textGap = Math.max(gapUnit, Math.round(0.16 * logoBoxH))
  // `lineGap` counts whenever there is a tagline, even without a name. `drawCardElements` steps
  // down by the same amount, so the two have to change together.
  const textHeight = nameSize + (taglineSize ? taglineSize + lineGap : 0)

  const textWidth = Math.max(
    nameSize ? measureCardText(ctx, text.brandName, { weight: 700, size: nameSize, spacing: 0 }) : 0,
    taglineSize ? measureCardText(ctx, text.tagline, { weight: 400, size: taglineSize, spacing: 0 }) : 0,
  )
  const box = { hasLogo, logoW, logoH, panelPad, logoBoxW, logoBoxH, textGap, lineGap, nameSize, taglineSize, textHeight }
  // Side by side the widths add up and the larger height counts; stacked it is the other way
  // round, and the gap counts only between a logo and a text that both exist.
  return layout === 'logo-left'
    ? { ...box, width: logoBoxW + (textWidth > 0 ? textGap + textWidth : 0), height: Math.max(logoBoxH, textHeight) }
    : { ...box, width: Math.max(logoBoxW, textWidth), height: logoBoxH + (logoBoxH > 0 && textHeight > 0 ? textGap : 0) + textHeight }
}

/** Draws under the values, turning and growing about a point. What is drawn within takes them on top of its own. */
function drawMoved({ ctx, width, height }: CardFrame, centerX: number, centerY: number, values: CardPropertyValues, draw: () => void): void {
  // Transforms reach the drawing in reverse order: the pivot goes to the origin, then come
  // rotation, scale and the move to its new place. Alpha is multiplied, so a group at 0.5 with a
  // name at 0.5 shows the name at 0.25. The filter is set only above 0, so an inner call without
  // blur keeps the outer one.
  ctx.save()
  ctx.globalAlpha *= clampUnit(values.opacity)
  if (values.blur > 0) ctx.filter = `blur(${values.blur}px)`
  ctx.translate(centerX + values.x * width, centerY + values.y * height)
  if (values.scale !== 1) ctx.scale(values.scale, values.scale)
  if (values.rotate !== 0) ctx.rotate((values.rotate * Math.PI) / 180)
  ctx.translate(-centerX, -centerY)
  draw()
  ctx.restore()
}

/** The logo and the texts, without the background: what changes from frame to frame. `loadCardFont` comes before the first call. */
export function drawCardGroup(frame: CardFrame): void {
  const { ctx, width, height, side } = frame
  const box = measureCardLayout(ctx, height, side, frame.logo)
  if (box.width === 0 || box.height === 0) return
  let x = (width - box.width) / 2
  let y = (height - box.height) / 2
  if (side.position === 'top') y = 0.15 * height
  if (side.position === 'bottom') y = 0.85 * height - box.height
  if (side.position === 'left') x = 0.15 * width
  if (side.position === 'right') x = 0.85 * width - box.width

  const progress = clampUnit(frame.progress)
  const animation = cardAnimationOf(side)
  const values = evaluateCardTracks(animation.tracks, progress)
  // Only ever shrinks. A box 2400 wide in a frame of 1920 gives 1728 / 2400 = 0.72.
  const fit = Math.min(1, (0.9 * width) / box.width, (0.9 * height) / box.height)
  // What begins at one side of a narrow frame would else end beyond the other.
  const middleWithin = (start: number, length: number, room: number) =>
    clampRange(start + length / 2, 0.05 * room + (fit * length) / 2, 0.95 * room - (fit * length) / 2)
  // From here on the group is placed by its centre, since it shrinks about it. As the fitted box
  // takes at most 90% of the frame, the lower bound can't pass the upper one. A box 1600 wide at
  // the left of 1920 starts with its centre at 1088, is held to 1024, and the next step brings it
  // to 960.
  let [centerX, centerY] = [middleWithin(x, box.width, width), middleWithin(y, box.height, height)]
  // A large one would else lie on the other side.
  if (side.position === 'left') centerX = Math.min(centerX, width / 2)
  if (side.position === 'right') centerX = Math.max(centerX, width / 2)
  if (side.position === 'top') centerY = Math.min(centerY, height / 2)
  if (side.position === 'bottom') centerY = Math.max(centerY, height / 2)
  // The box is laid out at full size around the centre, and `fit` goes into the scale. Logo, gaps
  // and texts thus shrink together, and the parts needn't know of it.
  drawMoved(frame, centerX, centerY, { ...values, scale: values.scale * fit }, () =>
    drawCardElements({ ...frame, progress }, box, centerX - box.width / 2, centerY - box.height / 2, animation))
}

function drawCardElements(frame: CardFrame, box: CardLayoutBox, x: number, y: number, animation: CardAnimationPreset): void {
  const { ctx, side, progress } = frame
  const isBeside = side.layout === 'logo-left'
  const middle = x + box.width / 2
  const logoX = isBeside ? x : middle - box.logoBoxW / 2
  const logoY = isBeside ? y + (box.height - box.logoBoxH) / 2 : y
  if (box.hasLogo) drawLogo(frame, box, logoX + box.panelPad, logoY + box.panelPad, animation)

  // `measured` decides where the line stands, `style` how it is drawn. The line turns and grows
  // about its own middle, within the group's movement.
  const drawText = (element: Exclude<CardElement, 'logo'>, text: string, top: number, style: CardTextStyle, measured: CardTextStyle) => {
    const width = measureCardText(ctx, text, measured)
    const left = isBeside ? x + (box.hasLogo ? box.logoBoxW + box.textGap : 0) : middle - width / 2
    const isMeant = (effect?: { target: string }) => effect?.target === element || effect?.target === 'both'
    drawMoved(frame, left + width / 2, top + style.size / 2, evaluateCardTracks(animation.elements?.[element], progress), () =>
      drawCardTextLine(ctx, {
        text, x: left, y: top, style, color: side.text.color, progress,
        reveal: isMeant(animation.reveal) ? animation.reveal : undefined,
        shine: isMeant(animation.shine) ? animation.shine : undefined,
      }))
  }
  // Beside the logo the texts are centred on the box's height. Otherwise they end at its bottom,
  // which puts them below the logo and the gap, as the box's height is the sum of the three.
  let top = isBeside ? y + (box.height - box.textHeight) / 2 : y + box.height - box.textHeight
  if (box.nameSize) {
    const style = nameStyle(box.nameSize)
    drawText('name', side.text.brandName, top, style, style)
  }
  if (box.taglineSize) {
    top += box.nameSize + box.lineGap
    const style = taglineStyle(box.taglineSize)
    drawText('tagline', side.text.tagline, top, style, { ...style, spacing: 0 })
  }
}

function drawLogo(frame: CardFrame, { logoW, logoH, panelPad }: CardLayoutBox, x: number, y: number, animation: CardAnimationPreset): void {
  const { ctx, side, progress } = frame
  // Never null here: `drawCardElements` calls this only when `box.hasLogo` is set, and that
  // requires a bitmap.
  const logo = frame.logo!
  const [centerX, centerY] = [x + logoW / 2, y + logoH / 2]
  const outline = (grownBy: number, radius: number) => {
    ctx.beginPath()
    ctx.roundRect(x - grownBy, y - grownBy, logoW + 2 * grownBy, logoH + 2 * grownBy, radius)
  }
  drawMoved(frame, centerX, centerY, evaluateCardTracks(animation.elements?.logo, progress), () => {
    const { glow } = animation
    // The glow's keyframes go through the ordinary track sampler as if they were an opacity track,
    // so they are timed like all others.
    const strength = glow ? clampUnit(sampleKeyframeTrack({ property: 'opacity', keyframes: glow.keyframes }, progress)) : 0
    if (glow && strength > 0) {
      const halo = ctx.createRadialGradient(centerX, centerY, 0, centerX, centerY, 0.95 * logoH)
      halo.addColorStop(0, hexToRgba(glow.color, 0.55 * strength))
      halo.addColorStop(1, hexToRgba(glow.color, 0))
      // Adding light must not outlast the halo, or the panel and the logo would be added to the
      // background instead of covering it. Drawn first, the halo lies behind both.
      ctx.save()
      ctx.globalCompositeOperation = 'lighter'
      ctx.fillStyle = halo
      ctx.beginPath()
      ctx.arc(centerX, centerY, 0.95 * logoH, 0, 2 * Math.PI)
      ctx.fill()
      ctx.restore()
    }

    ctx.save()
    if (side.logoContainer === 'panel') {
      // The padding is added to the radius so that the panel's corner runs parallel to a rounded
      // one at the logo: for 648x324 and a padding of 49 it is 45 + 49 = 94.
      outline(panelPad, Math.round(0.14 * Math.min(logoW, logoH)) + panelPad)
      // Limits the shadow to the fill. The path isn't part of the saved state, so after `restore`
      // the same outline is still there for the stroke, which then casts no shadow.
      ctx.save()
      ctx.shadowColor = 'rgba(0,0,0,0.45)'
      ctx.shadowBlur = Math.round(0.22 * logoH)
      ctx.shadowOffsetY = Math.round(0.06 * logoH)
      ctx.fillStyle = '#FFFFFF'
      ctx.fill()
      ctx.restore()
      ctx.strokeStyle = 'rgba(255,255,255,0.14)'
      ctx.lineWidth = Math.max(1, Math.round(0.012 * logoH))
      ctx.stroke()
    }
    if (side.logoContainer === 'rounded') {
      outline(0, Math.round(0.16 * Math.min(logoW, logoH)))
      // The clip holds until the outer `restore`, so it cuts the logo's corners and nothing drawn
      // later.
      ctx.clip()
    }
    // A large logo made small would flicker while it moves.
    ctx.imageSmoothingQuality = 'high'
    ctx.drawImage(logo, x, y, logoW, logoH)
    ctx.restore()
  })
}
