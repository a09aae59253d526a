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
  for (let y = fromY; y < toY; y++) {
    for (let x = fromX; x < toX; x++) {
      const atX = startX + f32(x) * stepX - f32(y) * stepY
      const atY = startY + f32(x) * stepY + f32(y) * stepX
      if (atX < -0.5 || atY < -0.5 || atX > f32(width) - 0.5 || atY > f32(height) - 0.5) continue
      const left = max(floor(atX), 0)
      const top = max(floor(atY), 0)
      const right = max(atX - left, 0)
      const down = max(atY - top, 0)
      const from = usize(i32(top) * sourceStride + i32(left))
      const next = i32(left) + 1 < width ? 1 : 0
      const below = i32(top) + 1 < height ? sourceStride : 0
      const covered = sampled(alpha + from, next, below, right, down) * opacity
      if (covered <= 0) continue
      const value = sampled(source + from, next, below, right, down) * opacity
      const place = target + usize(y * stride + x)
      store<u8>(place, u8(min(f32(load<u8>(place)) * (1 - covered / 255) + value + 0.5, 255)))
    }
  }
}

function sampled(place: usize, next: i32, below: i32, right: f32, down: f32): f32 {
  const a = f32(load<u8>(place))
  const b = f32(load<u8>(place + usize(next)))
  const c = f32(load<u8>(place + usize(below)))
  const d = f32(load<u8>(place + usize(below + next)))
  const above = a + (b - a) * right
  return above + (c + (d - c) * right - above) * down
}
