// The widget's few colours. They fit the page that it lies on.

export interface WidgetTheme {
  readonly bg: string
  readonly bgSecondary: string
  readonly border: string
  readonly text: string
  readonly textMuted: string
  readonly accent: string
  readonly accentText: string
  readonly inputBg: string
  readonly inputBorder: string
}

const dark: WidgetTheme = {
  bg: '#1c1c1e', bgSecondary: '#27272a', border: '#2c2c2e', text: '#fafafa', textMuted: '#a1a1aa',
  accent: '#22d3ee', accentText: '#09090b', inputBg: '#27272a', inputBorder: '#3f3f46',
}
const light: WidgetTheme = {
  bg: '#ffffff', bgSecondary: '#f4f4f5', border: '#e4e4e7', text: '#18181b', textMuted: '#71717a',
  accent: '#0891b2', accentText: '#ffffff', inputBg: '#fafafa', inputBorder: '#d4d4d8',
}

/** Where pages keep their main colour, the likeliest first. */
const accentVariables = [
  '--primary', '--accent', '--brand', '--color-primary', '--theme-primary', '--chakra-colors-primary-500', '--mui-palette-primary-main',
]

/**
 * Starts from the dark or light set and replaces only the accent and the text on it, by the first
 * variable that can be read as a colour. Others, such as a colour name, are passed over. Without a
 * match the set is copied unchanged.
 */
export function buildWidgetTheme(isDark: boolean): WidgetTheme {
  const base = isDark ? dark : light
  const styles = getComputedStyle(document.documentElement)
  for (const name of accentVariables) {
    const accent = readAccent(styles.getPropertyValue(name).trim())
    if (accent) return { ...base, accent: toHex(accent), accentText: readableTextColor(...accent) }
  }
  return { ...base }
}

type Rgb = [red: number, green: number, blue: number]

/**
 * Takes "83", "0.5" and ".5", but no sign. The brackets capture, and `hexOfHsl` relies on the
 * order of the three captures.
 */
const NUMBER = String.raw`(\d*\.?\d+)`
const bareHsl = new RegExp(`^${NUMBER}\\s+${NUMBER}%\\s+${NUMBER}%$`)
const hslNotation = new RegExp(`hsla?\\(\\s*${NUMBER}\\s*,\\s*${NUMBER}%\\s*,\\s*${NUMBER}%`)

/** Some pages write only the numbers of a colour, as in "221 83% 53%". */
function readAccent(value: string): Rgb | null {
  const hsl = bareHsl.exec(value)
  return parseCssColor(hsl ? hexOfHsl(hsl) : value)
}

const hexOfHsl = ([, hue, saturation, lightness]: RegExpExecArray) => hslToHex(Number(hue), Number(saturation), Number(lightness))

/**
 * Gives the channels from 0 to 255, or null for a notation it doesn't know. Alpha is dropped:
 * "#0af8" becomes "00aaff88" and then 0, 170, 255.
 */
export function parseCssColor(text: string): Rgb | null {
  const hex = /^#([\da-f]+)$/i.exec(text.trim())?.[1]
  if (hex) {
    const digits = hex.length === 3 || hex.length === 4 ? [...hex].map((digit) => digit + digit).join('') : hex
    // Five digits, for example, are no colour.
    if (digits.length !== 6 && digits.length !== 8) return null
    return [0, 2, 4].map((at) => parseInt(digits.slice(at, at + 2), 16)) as Rgb
  }
  const rgb = /rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)/.exec(text)
  if (rgb) return rgb.slice(1).map(Number) as Rgb
  const hsl = hslNotation.exec(text)
  // The hex text goes through the first branch above, so this calls itself only once.
  return hsl && parseCssColor(hexOfHsl(hsl))
}

/**
 * Channels are rounded, held within 0 to 255 and padded, so that 5 becomes "05" and the result has
 * six digits.
 */
const toHex = (rgb: Rgb) => `#${rgb.map((channel) => Math.min(255, Math.max(0, Math.round(channel))).toString(16).padStart(2, '0')).join('')}`

/** Hue in degrees, the rest in percent. */
export function hslToHex(hue: number, saturation: number, lightness: number): string {
  const light = lightness / 100
  const reach = (saturation / 100) * Math.min(light, 1 - light)
  // Each channel reads the same curve from another starting point. For 221, 83, 53 the reach is
  // 0.39; red lands at place 7.37, where the curve is 1, which gives 255 * (0.53 - 0.39), or 36.
  // Green comes to 99 and blue to 235, so the result is "#2463eb".
  const channel = (from: number) => {
    const place = (from + hue / 30) % 12
    return 255 * (light - reach * Math.max(Math.min(place - 3, 9 - place, 1), -1))
  }
  return toHex([channel(0), channel(8), channel(4)])
}

/** Black or white, whichever can be read on the colour. */
export const readableTextColor = (red: number, green: number, blue: number) =>
  (299 * red + 587 * green + 114 * blue) / 1000 > 150 ? '#09090b' : '#ffffff'
