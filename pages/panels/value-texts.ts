// How the sliders write their values.

export const percent = (value: number) => `${Math.round(value * 100)}%`
/**
 * For values that are percentages already: 50 gives "50%", where `percent` would need 0.5.
 */
export const wholePercent = (value: number) => `${Math.round(value)}%`
export const times = (value: number) => `${value.toFixed(2)}×`
export const pixels = (value: number) => `${value}px`
export const wholePixels = (value: number) => `${Math.round(value)}px`
export const milliseconds = (value: number) => `${Math.round(value)} ms`

export function signedPercent(value: number): string {
  const text = percent(value + 0)
  // The sign follows the rounded text, so 0.004 gives a plain "0%" and 0.25 gives "+25%".
  return Number.parseInt(text, 10) > 0 ? `+${text}` : text
}
