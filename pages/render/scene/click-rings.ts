import type { CursorClickEffect } from '../../model/cursor'

/** One circle of a click effect. A ring without a stroke width is a filled disc. */
export interface ClickCircle {
  radius: number
  strokeWidth: number | null
  alpha: number
}

/**
 * The circles of a click effect about the clicked point.
 * @param progress runs from 1, where the ring starts, down to 0
 */
export function clickEffectCircles(
  effect: CursorClickEffect,
  cursorSize: number,
  progress: number,
  scale: number,
  opacity: number,
): ClickCircle[] {
  if (effect === 'none' || !(progress > 0)) return []
  const elapsed = 1 - progress
  const fade = progress * opacity
  const radius = Math.max(12, 0.55 * cursorSize * scale)
  const stroke = Math.max(2, 0.08 * cursorSize)
  const spread = elapsed * cursorSize * scale

  if (effect === 'ripple') {
    const left = progress ** 3
    return [
      {
        radius: Math.max(0.5, (1 - left) * cursorSize * 1.95 * scale),
        strokeWidth: Math.max(1, 2 * left),
        alpha: Math.min(1, Math.max(0, 0.6 * left * opacity)),
      },
    ]
  }
  if (effect === 'spotlight') {
    const outer = radius + spread
    return [
      { radius: outer, strokeWidth: Math.max(1.25, 0.68 * stroke), alpha: 0.28 * fade },
      { radius: Math.max(0.72 * radius, 0.76 * outer), strokeWidth: Math.max(1.5, 0.75 * stroke), alpha: 0.5 * fade },
    ]
  }
  const outer = radius + spread * 1.22
  return [
    { radius: outer, strokeWidth: stroke, alpha: 0.72 * fade },
    { radius: Math.max(0.58 * radius, 0.62 * outer), strokeWidth: Math.max(1.4, 0.72 * stroke), alpha: 0.42 * fade },
    { radius: Math.max(3, 0.18 * radius), strokeWidth: null, alpha: 0.14 * fade },
  ]
}
