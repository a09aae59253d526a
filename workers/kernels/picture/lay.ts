import { fromX, sampleRow, toX } from './placement'

const colors = memory.data(16384 + 64, 16)
const alphas = memory.data(16384 + 64, 16)

/** How much of a pixel an outline covers. The corners are those of the scene's rounded rectangles. */
function coverage(x: f32, y: f32, halfWidth: f32, halfHeight: f32, radius: f32): f32 {
  const cornerX = abs(x) - halfWidth + radius
  const cornerY = abs(y) - halfHeight + radius
  let outside = max(cornerX, cornerY) - radius
  if (cornerX > 0 && cornerY > 0 && radius > 0) {
    // x^4.5 + y^4.5 = 1: the distance is estimated from the slope there, with roots, as powers are slow.
    const shareX = cornerX / radius
    const shareY = cornerY / radius
    let slopeX = shareX * shareX * shareX * sqrt(shareX)
    let slopeY = shareY * shareY * shareY * sqrt(shareY)
    let exponent: f32 = 4.5
    // Only bubbles that are nearly circles have smaller exponents.
    const roundness = radius / max(halfWidth, halfHeight) - 0.75
    if (roundness > 0) {
      exponent -= roundness * 10
      slopeX = Mathf.pow(shareX, exponent - 1)
      slopeY = Mathf.pow(shareY, exponent - 1)
    }
    outside = (radius * (slopeX * shareX + slopeY * shareY - 1)) / (exponent * sqrt(slopeX * slopeX + slopeY * slopeY))
  }
  return min(max(<f32>0.5 - outside, 0), 1)
}

/** Draws the placed picture within its outline. Without a source it covers with 255, as an alpha plane wants it. */
export function layPicture(
  source: usize, sourceStride: i32, target: usize, targetStride: i32, fromY: i32, toY: i32,
  left: f32, top: f32, width: f32, height: f32, radius: f32,
): void {
  const halfWidth = width / 2
  const halfHeight = height / 2
  const centreX = left + halfWidth
  const centreY = top + halfHeight
  for (let y = fromY; y < toY; y++) {
    const down = f32(y) + 0.5 - centreY
    const inside = halfHeight - abs(down)
    if (inside <= -0.5) continue
    const from = sampleRow(y, source, sourceStride, colors)
    const row = target + usize(y * targetStride)
    const rim = (inside < radius + 1 ? radius : 0) + 1
    const innerFrom = min(max(i32(ceil(left + rim)), fromX), toX)
    const innerTo = max(min(i32(floor(left + width - rim)), toX), innerFrom)
    layRim(row, from, fromX, innerFrom, centreX, down, halfWidth, halfHeight, radius)
    if (inside >= 0.5) memory.copy(row + usize(innerFrom), from + usize(innerFrom - fromX), usize(innerTo - innerFrom))
    else layRim(row, from, innerFrom, innerTo, centreX, down, halfWidth, halfHeight, radius)
    layRim(row, from, innerTo, toX, centreX, down, halfWidth, halfHeight, radius)
  }
}

function layRim(row: usize, samples: usize, from: i32, to: i32, centreX: f32, down: f32, halfWidth: f32, halfHeight: f32, radius: f32): void {
  for (let x = from; x < to; x++) {
    const covered = coverage(f32(x) + 0.5 - centreX, down, halfWidth, halfHeight, radius)
    if (covered <= 0) continue
    const before = f32(load<u8>(row + usize(x)))
    const value = f32(load<u8>(samples + usize(x - fromX)))
    store<u8>(row + usize(x), u8(before + (value - before) * covered + 0.5))
  }
}

/** x / 255, rounded. */
function by255(x: v128): v128 {
  const t = i16x8.add(x, i16x8.splat(128))
  return i16x8.shr_u(i16x8.add(t, i16x8.shr_u(t, 8)), 8)
}

/** Lays the placed picture over the plane: its colours are premultiplied, `opacity` runs to 255. */
export function layOver(
  source: usize, alpha: usize, sourceStride: i32, target: usize, targetStride: i32, fromY: i32, toY: i32, opacity: i32,
): void {
  const share = i16x8.splat(i16(opacity))
  const full = i16x8.splat(255)
  for (let y = fromY; y < toY; y++) {
    const covered = sampleRow(y, alpha, sourceStride, alphas)
    const from = source == alpha ? covered : sampleRow(y, source, sourceStride, colors)
    const row = target + usize(y * targetStride + fromX)
    const width = usize(toX - fromX)
    for (let x: usize = 0; x < width; x += 8) {
      const a = by255(i16x8.mul(v128.load8x8_u(covered + x), share))
      const c = by255(i16x8.mul(v128.load8x8_u(from + x), share))
      const before = v128.load8x8_u(row + x)
      const value = i16x8.add(by255(i16x8.mul(before, i16x8.sub(full, a))), c)
      storeRow(row + x, i8x16.narrow_i16x8_u(value, value), width - x)
    }
  }
}

/** Colours the plane as far as the placed alpha says. */
export function layColor(
  color: i32, alpha: usize, sourceStride: i32, target: usize, targetStride: i32, fromY: i32, toY: i32, opacity: i32,
): void {
  const share = i16x8.splat(i16(opacity))
  const full = i16x8.splat(255)
  const value = i16x8.splat(i16(color))
  for (let y = fromY; y < toY; y++) {
    const covered = sampleRow(y, alpha, sourceStride, alphas)
    const row = target + usize(y * targetStride + fromX)
    const width = usize(toX - fromX)
    for (let x: usize = 0; x < width; x += 8) {
      const a = by255(i16x8.mul(v128.load8x8_u(covered + x), share))
      const before = v128.load8x8_u(row + x)
      const mixed = by255(i16x8.add(i16x8.mul(before, i16x8.sub(full, a)), i16x8.mul(value, a)))
      storeRow(row + x, i8x16.narrow_i16x8_u(mixed, mixed), width - x)
    }
  }
}

/** Eight pixels, or as many as the row still has. */
function storeRow(place: usize, values: v128, left: usize): void {
  if (left >= 8) {
    v128.store64_lane(place, values, 0)
    return
  }
  let rest = i64x2.extract_lane(values, 0)
  for (let x: usize = 0; x < left; x++) {
    store<u8>(place + x, u8(rest))
    rest >>= 8
  }
}
