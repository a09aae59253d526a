/*
 * Filters read a plane and write a part of another of the same size, in blocks of sixteen samples. What lies beyond a row's
 * end is its neighbour's: whoever blurs leaves room around what counts.
 */

/** A plane as a sum of its own moved copies: `taps` holds for each how far right and down it lies, and its share of 256. */
export function mixMoved(
  source: usize, target: usize, stride: i32, height: i32, taps: usize, count: i32, fromX: i32, toX: i32, fromY: i32, toY: i32,
): void {
  const half = i16x8.splat(128)
  for (let y = fromY; y < toY; y++) {
    const row = target + usize(y * stride)
    for (let x = fromX; x < toX; x += 16) {
      let low = half
      let high = half
      for (let tap = 0; tap < count; tap++) {
        const entry = taps + usize(tap * 12)
        const line = min(max(y + load<i32>(entry, 4), 0), height - 1)
        const bytes = v128.load(source + usize(line * stride + x + load<i32>(entry)))
        const share = i8x16.splat(i8(load<i32>(entry, 8)))
        low = i16x8.add(low, i16x8.extmul_low_i8x16_u(bytes, share))
        high = i16x8.add(high, i16x8.extmul_high_i8x16_u(bytes, share))
      }
      v128.store(row + usize(x), i8x16.narrow_i16x8_u(i16x8.shr_u(low, 8), i16x8.shr_u(high, 8)))
    }
  }
}

const MOST_TAPS = 16
const LONGEST = 16384
const bases = memory.data(MOST_TAPS * (LONGEST / 16) * 4, 16)
const picks = memory.data(MOST_TAPS * LONGEST, 16)
const lines = memory.data(MOST_TAPS * 4, 16)

/**
 * One plane as a sum of copies that shrink towards a centre: `taps` holds for each its share of 256, how much it shrinks,
 * and what is added to its places before they are rounded. A block of sixteen pixels comes out of no more than sixteen.
 */
export function mixShrunk(
  source: usize, target: usize, stride: i32, width: i32, height: i32, centreX: f32, centreY: f32, taps: usize, count: i32,
  fromX: i32, toX: i32, fromY: i32, toY: i32,
): void {
  const blocks = (toX - fromX) >> 4
  for (let tap = 0; tap < count; tap++) {
    const share = load<f32>(taps + usize(tap * 16), 4)
    const added = load<f32>(taps + usize(tap * 16), 8)
    for (let block = 0; block < blocks; block++) {
      const entry = usize(block * MOST_TAPS + tap)
      let base = 0
      for (let i = 0; i < 16; i++) {
        const x = f32(fromX + block * 16 + i)
        const from = min(max(i32(nearest(x + (centreX - x) * share + added)), 0), width - 1)
        if (i == 0) base = from
        store<u8>(picks + entry * 16 + usize(i), u8(from - base))
      }
      store<i32>(bases + entry * 4, base)
    }
  }
  const half = i16x8.splat(128)
  for (let y = fromY; y < toY; y++) {
    const row = target + usize(y * stride + fromX)
    for (let tap = 0; tap < count; tap++) {
      const numbers = taps + usize(tap * 16)
      const place = f32(y) + (centreY - f32(y)) * load<f32>(numbers, 4) + load<f32>(numbers, 12)
      store<usize>(lines + usize(tap * 4), source + usize(min(max(i32(nearest(place)), 0), height - 1) * stride))
    }
    for (let block = 0; block < blocks; block++) {
      let low = half
      let high = half
      for (let tap = 0; tap < count; tap++) {
        const entry = usize(block * MOST_TAPS + tap)
        const bytes = v128.load(load<usize>(lines + usize(tap * 4)) + usize(load<i32>(bases + entry * 4)))
        const picked = i8x16.swizzle(bytes, v128.load(picks + entry * 16))
        const weight = i8x16.splat(i8(load<i32>(taps + usize(tap * 16))))
        low = i16x8.add(low, i16x8.extmul_low_i8x16_u(picked, weight))
        high = i16x8.add(high, i16x8.extmul_high_i8x16_u(picked, weight))
      }
      v128.store(row + usize(block * 16), i8x16.narrow_i16x8_u(i16x8.shr_u(low, 8), i16x8.shr_u(high, 8)))
    }
  }
}

/** Sinks a plane into one value. */
export function sink(plane: usize, bytes: i32, value: i32, amount: i32): void {
  const share = i8x16.splat(i8(255 - amount))
  const added = i16x8.splat(i16(value * amount + 128))
  for (let at = 0; at < bytes; at += 16) {
    const before = v128.load(plane + usize(at))
    const low = i16x8.add(i16x8.extmul_low_i8x16_u(before, share), added)
    const high = i16x8.add(i16x8.extmul_high_i8x16_u(before, share), added)
    const mixed = i8x16.narrow_i16x8_u(
      i16x8.shr_u(i16x8.add(low, i16x8.shr_u(low, 8)), 8),
      i16x8.shr_u(i16x8.add(high, i16x8.shr_u(high, 8)), 8),
    )
    v128.store(plane + usize(at), mixed)
  }
}
