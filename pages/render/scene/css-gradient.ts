import type { Size } from './layout'

export interface GradientStop {
  /** 0 to 1, never falling. */
  offset: number
  color: string
}

/** A CSS gradient worked out for one canvas. A radial one is an ellipse about its centre. */
export type CanvasGradientPlan =
  | { kind: 'linear'; x0: number; y0: number; x1: number; y1: number; stops: GradientStop[] }
  | { kind: 'radial'; x: number; y: number; radiusX: number; radiusY: number; stops: GradientStop[] }

export const isCssGradient = (value: string): boolean => /^(linear|radial)-gradient\b/.test(value)

/** The patterns below take the square of a text's length, and a stranger's project may bring any. */
const LONGEST_GRADIENT = 4000

/** Null when the text is no gradient with at least one colour. */
export function planCssGradient(value: string, size: Size): CanvasGradientPlan | null {
  if (value.length > LONGEST_GRADIENT) return null
  const call = /^\s*(linear|radial)-gradient\s*\((.*)\)\s*;?\s*$/s.exec(value)
  if (!call) return null
  const [first = '', ...rest] = splitArguments(call[2]!)
  return call[1] === 'linear' ? planLinear(first, rest, size) : planRadial(first, rest, size)
}

/** Cuts at the commas outside parentheses. */
function splitArguments(text: string): string[] {
  const parts = ['']
  let depth = 0
  for (const letter of text) {
    if (letter === '(') depth++
    else if (letter === ')') depth--
    if (letter === ',' && depth === 0) parts.push('')
    else parts[parts.length - 1] += letter
  }
  return parts.map((part) => part.trim()).filter((part) => part !== '')
}

function planLinear(first: string, rest: string[], { width, height }: Size): CanvasGradientPlan | null {
  const direction = linearDirection(first, { width, height })
  const { x, y } = direction ?? { x: 0, y: 1 }
  // The line is as long as it takes for the corners to get the end colours.
  const length = Math.abs(width * x) + Math.abs(height * y)
  const line = readStops(direction ? rest : [first, ...rest], length)
  if (!line) return null
  const at = (offset: number) => ({
    x: width / 2 + x * length * (offset - 0.5),
    y: height / 2 + y * length * (offset - 0.5),
  })
  const start = at(line.from)
  const end = at(line.to)
  return { kind: 'linear', x0: start.x, y0: start.y, x1: end.x, y1: end.y, stops: line.stops }
}

const turnOf: Record<string, number> = { deg: 360, grad: 400, rad: 2 * Math.PI, turn: 1 }

/** The direction as a vector of length 1 on a canvas whose y runs down. */
function linearDirection(text: string, { width, height }: Size): { x: number; y: number } | null {
  const angle = /^(-?[\d.]+)(deg|grad|rad|turn)$/.exec(text)
  if (angle) {
    const radians = (Number(angle[1]) / turnOf[angle[2]!]!) * 2 * Math.PI
    return { x: Math.sin(radians), y: -Math.cos(radians) }
  }
  if (!/^to\s/.test(text)) return null
  const x = (/\bright\b/.test(text) ? 1 : 0) - (/\bleft\b/.test(text) ? 1 : 0)
  const y = (/\bbottom\b/.test(text) ? 1 : 0) - (/\btop\b/.test(text) ? 1 : 0)
  if (x === 0 || y === 0) return { x, y }
  // Towards a corner the middle colour runs through the two other corners.
  const length = Math.hypot(width, height)
  return { x: (x * height) / length, y: (y * width) / length }
}

function planRadial(first: string, rest: string[], size: Size): CanvasGradientPlan | null {
  const shaped = /\b(circle|ellipse|closest-\w+|farthest-\w+|at)\b/.test(first) || /^[\d.]+(px|%)/.test(first)
  const shape = shaped ? first : ''
  const [extent = '', place = ''] = shape.split(/\bat\b/)
  const { x, y } = radialCentre(place, size)
  const { radiusX, radiusY } = radialSize(extent, x, y, size)
  const line = readStops(shaped ? rest : [first, ...rest], radiusX)
  if (!line) return null
  return { kind: 'radial', x, y, radiusX: radiusX * line.to, radiusY: radiusY * line.to, stops: line.stops }
}

function radialCentre(place: string, { width, height }: Size): { x: number; y: number } {
  const words = place.trim().split(/\s+/).filter(Boolean)
  const vertical = words.find((word) => word === 'top' || word === 'bottom')
  const across = words.find((word) => word !== vertical)
  const down = vertical ?? words[1]
  const length = (word: string | undefined, whole: number) => {
    if (word === 'left' || word === 'top') return 0
    if (word === 'right' || word === 'bottom') return whole
    return lengthOf(word ?? '', whole) ?? whole / 2
  }
  return { x: length(across, width), y: length(down, height) }
}

function radialSize(extent: string, x: number, y: number, { width, height }: Size) {
  const lengths = extent.split(/\s+/).map((word, index) => lengthOf(word, index === 0 ? width : height)).filter((value) => value !== null)
  if (lengths.length > 0) return { radiusX: lengths[0]!, radiusY: lengths[1] ?? lengths[0]! }

  const pick = /\bclosest-/.test(extent) ? Math.min : Math.max
  const sideX = pick(Math.abs(x), Math.abs(width - x))
  const sideY = pick(Math.abs(y), Math.abs(height - y))
  const toSide = /-side\b/.test(extent)
  if (/\bcircle\b/.test(extent)) {
    const radius = toSide ? pick(sideX, sideY) : Math.hypot(sideX, sideY)
    return { radiusX: radius, radiusY: radius }
  }
  // The ellipse through a corner keeps the proportions of the one that touches the sides.
  const stretch = toSide ? 1 : Math.SQRT2
  return { radiusX: sideX * stretch, radiusY: sideY * stretch }
}

function lengthOf(word: string, whole: number): number | null {
  const found = /^(-?[\d.]+)(px|%)$/.exec(word)
  if (!found) return word === '0' ? 0 : null
  return found[2] === 'px' ? Number(found[1]) : (Number(found[1]) / 100) * whole
}

/**
 * Reads colours and their places. The canvas takes offsets of 0 to 1 only, so the answer also says which stretch of the
 * gradient's line these stand for.
 */
function readStops(parts: string[], length: number): { stops: GradientStop[]; from: number; to: number } | null {
  const read: { color: string; at: number | null }[] = []
  for (const part of parts.filter(Boolean)) {
    const [, color, places] = /^(.*?)((?:\s+-?[\d.]+(?:%|px))*)$/s.exec(part)!
    const ats = [...places!.matchAll(/(-?[\d.]+)(%|px)/g)].map(([, value, unit]) =>
      unit === '%' ? Number(value) / 100 : Number(value) / Math.max(1, length),
    )
    if (ats.length === 0) read.push({ color: color!, at: null })
    for (const at of ats) read.push({ color: color!, at })
  }
  if (read.length === 0) return null

  read[0]!.at ??= 0
  read.at(-1)!.at ??= 1
  const places: number[] = []
  read.forEach(({ at }, index) => {
    const before = places.at(-1) ?? -Infinity
    if (at !== null) return places.push(Math.max(at, before))
    const next = read.findIndex((later, position) => position > index && later.at !== null)
    places.push(before + (Math.max(before, read[next]!.at!) - before) / (next - index + 1))
  })
  const from = Math.min(0, places[0]!)
  const to = Math.max(1, places.at(-1)!)
  return {
    from,
    to,
    stops: read.map(({ color }, index) => ({ color, offset: (places[index]! - from) / (to - from) })),
  }
}
