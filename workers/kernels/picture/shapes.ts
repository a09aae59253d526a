/** Blends one value into a plane. */
function blend(place: usize, value: f32, alpha: f32): void {
  const before = f32(load<u8>(place))
  store<u8>(place, u8(before + (value - before) * alpha + 0.5))
}

/** A ring, or a disc where it has no inner side. */
export function layRing(
  target: usize, stride: i32, fromX: i32, toX: i32, fromY: i32, toY: i32,
  centreX: f32, centreY: f32, inner: f32, outer: f32, value: f32, alpha: f32,
): void {
  for (let y = fromY; y < toY; y++) {
    for (let x = fromX; x < toX; x++) {
      const dx = f32(x) + 0.5 - centreX
      const dy = f32(y) + 0.5 - centreY
      const distance = sqrt(dx * dx + dy * dy)
      const covered = min(max(min(outer - distance, inner < 0 ? 1 : distance - inner) + 0.5, 0), 1)
      if (covered > 0) blend(target + usize(y * stride + x), value, covered * alpha)
    }
  }
}

/**
 * Lays a turned picture over a plane. The source's place of the plane's pixel 0, 0 is given, and the way there for one
 * pixel to the right; downwards it is the same, turned by a quarter. Beyond its border there is nothing.
 */
export function layTurned(
  source: usize, alpha: usize, sourceStride: i32, width: i32, height: i32,
  target: usize, stride: i32, fromX: i32, toX: i32, fromY: i32, toY: i32,
  startX: f32, startY: f32, stepX: f32, stepY: f32, opacity: f32,
): void {
  const nextX = i32x4.splat(i32(stepX * 65536))
  const nextY = i32x4.splat(i32(stepY * 65536))
  const mostX = i32x4.splat(width * 65536 - 32768)
  const mostY = i32x4.splat(height * 65536 - 32768)
  const least = i32x4.splat(-32768)
  const share = i32x4.splat(i32(nearest(opacity * 256)))
  const whole = i32x4.splat(1 << 22)
  const half = i32x4.splat(1 << 13)
  for (let y = fromY; y < toY; y++) {
    const row = target + usize(y * stride)
    const rowX = i32((startX - f32(y) * stepY) * 65536)
    const rowY = i32((startY + f32(y) * stepX) * 65536)
    for (let x = fromX; x < toX; x += 4) {
      const across = i32x4.add(i32x4.splat(x), i32x4(0, 1, 2, 3))
      const atX = i32x4.add(i32x4.splat(rowX), i32x4.mul(across, nextX))
      const atY = i32x4.add(i32x4.splat(rowY), i32x4.mul(across, nextY))
      const inside = v128.and(
        v128.and(i32x4.ge_s(atX, least), i32x4.ge_s(atY, least)),
        v128.and(i32x4.le_s(atX, mostX), i32x4.le_s(atY, mostY)),
      )
      if (!v128.any_true(inside)) continue
      const left = sampleBefore(atX, width)
      const top = sampleBefore(atY, height)
      const right = way(atX, left, width)
      const down = way(atY, top, height)
      const from = i32x4.add(i32x4.mul(top, i32x4.splat(sourceStride)), left)
      const covered = i32x4.mul(v128.and(sampled(alpha, from, sourceStride, right, down), inside), share)
      if (!v128.any_true(covered)) continue
      const value = source == alpha ? covered : i32x4.mul(v128.and(sampled(source, from, sourceStride, right, down), inside), share)
      const place = row + usize(x)
      const before = i32x4.extend_low_i16x8_u(i16x8.extend_low_i8x16_u(v128.load32_zero(place)))
      const kept = i32x4.mul(before, i32x4.sub(whole, i32x4.add(covered, i32x4.shr_u(covered, 8))))
      const mixed = i32x4.shr_u(i32x4.add(i32x4.add(i32x4.shr_u(kept, 8), value), half), 14)
      const narrow = i16x8.narrow_i32x4_u(mixed, mixed)
      const bytes = i32x4.extract_lane(i8x16.narrow_i16x8_u(narrow, narrow), 0)
      if (x + 4 <= toX) store<i32>(place, bytes)
      else for (let i = 0; i < toX - x; i++) store<u8>(place + usize(i), u8(bytes >> (8 * i)))
    }
  }
}

/** The samples before four places, which are counted in parts of 65536. */
function sampleBefore(places: v128, length: i32): v128 {
  return i32x4.max_s(i32x4.min_s(i32x4.shr_s(places, 16), i32x4.splat(length - 2)), i32x4.splat(0))
}

/** How far they lie from there to the next, of 128. */
function way(places: v128, before: v128, length: i32): v128 {
  const within = i32x4.max_s(i32x4.min_s(places, i32x4.splat((length - 1) << 16)), i32x4.splat(0))
  return i32x4.shr_s(i32x4.sub(within, i32x4.shl(before, 16)), 9)
}

/** Four places of a plane, times 64. */
function sampled(plane: usize, from: v128, stride: i32, right: v128, down: v128): v128 {
  const a = plane + usize(i32x4.extract_lane(from, 0))
  const b = plane + usize(i32x4.extract_lane(from, 1))
  const c = plane + usize(i32x4.extract_lane(from, 2))
  const d = plane + usize(i32x4.extract_lane(from, 3))
  const below = usize(stride)
  // Each lane holds two neighbours: those above first, then those below.
  let pairs = v128.load16_lane(a, v128.load16_lane(b, v128.load16_lane(c, v128.load16_lane(d, i16x8.splat(0), 3), 2), 1), 0)
  pairs = v128.load16_lane(a + below, v128.load16_lane(b + below, v128.load16_lane(c + below, v128.load16_lane(d + below, pairs, 7), 6), 5), 4)
  const first = v128.and(pairs, i16x8.splat(255))
  const second = i16x8.shr_u(pairs, 8)
  const rows = i16x8.add(i16x8.shl(first, 7), i16x8.mul(i16x8.sub(second, first), i16x8.narrow_i32x4_u(right, right)))
  const above = i32x4.extend_low_i16x8_u(rows)
  const under = i32x4.extend_high_i16x8_u(rows)
  return i32x4.shr_u(i32x4.add(i32x4.shl(above, 7), i32x4.mul(i32x4.sub(under, above), down)), 8)
}
