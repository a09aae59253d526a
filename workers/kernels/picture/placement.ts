/*
 * Where a picture lies on the plane that is drawn on, and the sampling of its rows there. Positions are fractions of
 * pixels, so that a slow zoom glides. Eight pixels of a row are made at once out of sixteen bytes of the source, or four of
 * a picture that shrinks a lot. That limits how much it can shrink in one go: see LARGEST_STEP on the page's side.
 */

/** The widest plane. */
const LONGEST = 16384
const bases = memory.data(LONGEST + 64, 16)
const picks = memory.data(LONGEST * 4 + 64, 16)
const firstShares = memory.data(LONGEST * 4 + 64, 16)
const thirdShares = memory.data(LONGEST * 4 + 64, 16)
const fourthShares = memory.data(LONGEST * 4 + 64, 16)
const line = memory.data(LONGEST + 64, 16)

export let fromX: i32 = 0
export let toX: i32 = 0
/** The source's columns that are needed. */
let firstColumn: i32 = 0
let lastColumn: i32 = 0
let isSoft: bool = false
let isWide: bool = false
/** How many pixels are made at once. */
let group: i32 = 8
/** Every column is one of the source's: nothing is between samples. */
let isPlain: bool = false

let startY: f64 = 0
let stepY: f64 = 1
let lowY: f64 = 0
let highY: f64 = 0

// The sample before a place, and the shares of up to four from there on. What is missing to 128 is the second's.
let at: i32 = 0
let firstShare: i32 = 0
let thirdShare: i32 = 0
let fourthShare: i32 = 0

/** What lies between two samples is a mix of them. Where the picture shrinks, two such places count, or fine text would flicker. */
function aim(place: f64, step: f64, low: f64, high: f64): void {
  thirdShare = 0
  fourthShare = 0
  if (!isSoft) {
    const p = min(max(place, low), high)
    const before = floor(p)
    at = i32(before)
    firstShare = i32(nearest((1 - (p - before)) * 128))
    return
  }
  const reach = abs(step) * 0.25
  const a = min(max(place - reach, low), high)
  const b = min(max(place + reach, low), high)
  const before = floor(a)
  const shareA = a - before
  const shareB = b - floor(b)
  const apart = i32(floor(b) - before)
  at = i32(before)
  firstShare = i32(nearest((1 - shareA + (apart == 0 ? 1 - shareB : 0)) * 64))
  if (apart == 1) thirdShare = i32(nearest(shareB * 64))
  if (apart == 2) {
    thirdShare = i32(nearest((1 - shareB) * 64))
    fourthShare = i32(nearest(shareB * 64))
  }
}

/** Prepares the columns `x` to `endX`. `start` is the source's place of the plane's pixel 0, `step` the way to the next. */
export function place(
  x: i32, endX: i32, startX: f64, stepX: f64, lowX: f64, highX: f64,
  fromTop: f64, stepDown: f64, top: f64, bottom: f64,
): void {
  fromX = x
  toX = endX
  startY = fromTop
  stepY = stepDown
  lowY = top
  highY = bottom
  isSoft = abs(stepX) > 1.25
  isWide = abs(stepX) > 1.85
  group = isWide ? 4 : 8
  firstColumn = i32.MAX_VALUE
  lastColumn = 0
  isPlain = stepX == 1 && startX == floor(startX) && startX + f64(x) >= lowX && startX + f64(endX - 1) <= highX
  if (isPlain) {
    firstColumn = i32(startX) + x
    lastColumn = firstColumn + endX - x
    return
  }
  for (let block = 0; x + block * group < endX; block++) {
    const pick = picks + usize(block * 16)
    let base = i32.MAX_VALUE
    for (let i = 0; i < 8; i++) {
      const column = min(x + block * group + min(i, group - 1), endX - 1)
      aim(startX + f64(column) * stepX, stepX, lowX, highX)
      base = min(base, at)
      lastColumn = max(lastColumn, at + 3)
      store<i16>(pick + usize(i * 2), i16(at))
      store<i16>(firstShares + usize(block * 16 + i * 2), i16(firstShare))
      store<i16>(thirdShares + usize(block * 16 + i * 2), i16(thirdShare))
      store<i16>(fourthShares + usize(block * 16 + i * 2), i16(fourthShare))
    }
    // The upper byte picks nothing, which makes the lower one a number of sixteen bits.
    const offsets = i16x8.sub(v128.load(pick), i16x8.splat(i16(base)))
    v128.store(pick, v128.or(offsets, i16x8.splat(i16(0x8000))))
    store<i32>(bases + usize(block * 4), base)
    firstColumn = min(firstColumn, base)
  }
}

/** Where one row of the picture is, as the plane's row `y` shows it from the first prepared column on: `into`, or the source. */
export function sampleRow(y: i32, source: usize, stride: i32, into: usize): usize {
  if (source == 0) {
    memory.fill(into, 255, usize(toX - fromX))
    return into
  }
  aim(startY + f64(y) * stepY, stepY, lowY, highY)
  const first = source + usize(at * stride)
  const isBetweenRows = firstShare != 128
  const row = isBetweenRows ? blendRows(first, stride) : first
  if (isPlain) {
    if (!isBetweenRows) return row + usize(firstColumn)
    memory.copy(into, row + usize(firstColumn), usize(toX - fromX))
    return into
  }

  const blocks = (toX - fromX + group - 1) / group
  const one = i16x8.splat(1)
  const half = i16x8.splat(64)
  const whole = i16x8.splat(128)
  if (isSoft) {
    for (let block = 0; block < blocks; block++) {
      const bytes = v128.load(row + usize(load<i32>(bases + usize(block * 4))))
      const entry = usize(block * 16)
      const pick = v128.load(picks + entry)
      const second = i16x8.add(pick, one)
      const third = i16x8.add(second, one)
      const a = v128.load(firstShares + entry)
      const c = v128.load(thirdShares + entry)
      let b = i16x8.sub(i16x8.sub(whole, a), c)
      let sum = i16x8.add(i16x8.add(i16x8.mul(i8x16.swizzle(bytes, pick), a), i16x8.mul(i8x16.swizzle(bytes, third), c)), half)
      if (isWide) {
        const d = v128.load(fourthShares + entry)
        b = i16x8.sub(b, d)
        sum = i16x8.add(sum, i16x8.mul(i8x16.swizzle(bytes, i16x8.add(third, one)), d))
      }
      sum = i16x8.add(sum, i16x8.mul(i8x16.swizzle(bytes, second), b))
      const value = i16x8.shr_u(sum, 7)
      v128.store64_lane(into + usize(block * group), i8x16.narrow_i16x8_u(value, value), 0)
    }
    return into
  }
  for (let block = 0; block < blocks; block++) {
    const bytes = v128.load(row + usize(load<i32>(bases + usize(block * 4))))
    const entry = usize(block * 16)
    const pick = v128.load(picks + entry)
    const a = v128.load(firstShares + entry)
    const sum = i16x8.add(
      i16x8.mul(i8x16.swizzle(bytes, pick), a),
      i16x8.mul(i8x16.swizzle(bytes, i16x8.add(pick, one)), i16x8.sub(whole, a)),
    )
    const value = i16x8.shr_u(i16x8.add(sum, half), 7)
    v128.store64_lane(into + usize(block * 8), i8x16.narrow_i16x8_u(value, value), 0)
  }
  return into
}

/** Mixes up to four rows of the source; answers where column 0 would be. */
function blendRows(first: usize, stride: i32): usize {
  const a = i16x8.splat(i16(firstShare))
  const b = i16x8.splat(i16(128 - firstShare - thirdShare - fourthShare))
  const c = i16x8.splat(i16(thirdShare))
  const d = i16x8.splat(i16(fourthShare))
  const half = i16x8.splat(64)
  const second = first + usize(stride)
  const third = second + usize(stride)
  const fourth = third + usize(stride)
  const width = usize(lastColumn - firstColumn + 16)
  const from = usize(firstColumn)
  for (let x: usize = 0; x < width; x += 16) {
    const p = v128.load(first + from + x)
    const q = v128.load(second + from + x)
    let low = i16x8.add(i16x8.add(i16x8.mul(i16x8.extend_low_i8x16_u(p), a), i16x8.mul(i16x8.extend_low_i8x16_u(q), b)), half)
    let high = i16x8.add(i16x8.add(i16x8.mul(i16x8.extend_high_i8x16_u(p), a), i16x8.mul(i16x8.extend_high_i8x16_u(q), b)), half)
    if (thirdShare != 0 || fourthShare != 0) {
      const r = v128.load(third + from + x)
      low = i16x8.add(low, i16x8.mul(i16x8.extend_low_i8x16_u(r), c))
      high = i16x8.add(high, i16x8.mul(i16x8.extend_high_i8x16_u(r), c))
      if (fourthShare != 0) {
        const t = v128.load(fourth + from + x)
        low = i16x8.add(low, i16x8.mul(i16x8.extend_low_i8x16_u(t), d))
        high = i16x8.add(high, i16x8.mul(i16x8.extend_high_i8x16_u(t), d))
      }
    }
    v128.store(line + x, i8x16.narrow_i16x8_u(i16x8.shr_u(low, 7), i16x8.shr_u(high, 7)))
  }
  return line - from
}
