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

/** The widest plane, in blocks. */
const MOST_BLOCKS = 1024
const COPIES = 32
const columns = memory.data(MOST_BLOCKS * COPIES * 4, 16)
const lines = memory.data(COPIES * 4, 16)

/** The mean of two, rounded down: in turns with the usual one it leaves a picture as bright as it was. */
function meanBelow(a: v128, b: v128): v128 {
  return v128.not(i8x16.avgr_u(v128.not(a), v128.not(b)))
}

/** Of four copies that follow each other, in one block. */
function meanOfFour(at: usize, line: usize): v128 {
  const a = v128.load(load<usize>(line) + load<usize>(at))
  const b = v128.load(load<usize>(line, 4) + load<usize>(at, 4))
  const c = v128.load(load<usize>(line, 8) + load<usize>(at, 8))
  const d = v128.load(load<usize>(line, 12) + load<usize>(at, 12))
  return meanBelow(i8x16.avgr_u(a, b), i8x16.avgr_u(c, d))
}

/**
 * A plane as the mean of sixteen or thirty-two copies that shrink towards a centre: `copies` holds for each how much it
 * shrinks, and what is added to its columns and taken from its rows before they are rounded. Within a block a copy is only
 * moved.
 */
export function mixShrunk(
  source: usize, target: usize, stride: i32, height: i32, centreX: f32, centreY: f32, copies: usize, count: i32,
  fromX: i32, toX: i32, fromY: i32, toY: i32,
): void {
  const blocks = (toX - fromX) >> 4
  for (let block = 0; block < blocks; block++) {
    const x = fromX + block * 16
    for (let copy = 0; copy < count; copy++) {
      const numbers = copies + usize(copy * 8)
      const moved = (centreX - f32(x) - 7.5) * load<f32>(numbers) + load<f32>(numbers, 4)
      store<i32>(columns + usize((block * COPIES + copy) * 4), x + i32(nearest(moved)))
    }
  }
  for (let y = fromY; y < toY; y++) {
    for (let copy = 0; copy < count; copy++) {
      const numbers = copies + usize(copy * 8)
      const moved = (centreY - f32(y)) * load<f32>(numbers) - load<f32>(numbers, 4)
      store<usize>(lines + usize(copy * 4), source + usize(min(max(y + i32(nearest(moved)), 0), height - 1) * stride))
    }
    const row = target + usize(y * stride + fromX)
    for (let copy = 0; copy < count; copy += 16) {
      const line = lines + usize(copy * 4)
      for (let block = 0; block < blocks; block++) {
        const at = columns + usize((block * COPIES + copy) * 4)
        const place = row + usize(block * 16)
        const mean = meanBelow(
          i8x16.avgr_u(meanOfFour(at, line), meanOfFour(at + 16, line + 16)),
          i8x16.avgr_u(meanOfFour(at + 32, line + 32), meanOfFour(at + 48, line + 48)),
        )
        v128.store(place, copy == 0 ? mean : i8x16.avgr_u(v128.load(place), mean))
      }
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

/** Premultiplies a plane by its alpha. */
export function cover(plane: usize, alpha: usize, bytes: i32): void {
  const half = i16x8.splat(128)
  for (let at = 0; at < bytes; at += 16) {
    const before = v128.load(plane + usize(at))
    const share = v128.load(alpha + usize(at))
    const low = i16x8.add(i16x8.extmul_low_i8x16_u(before, share), half)
    const high = i16x8.add(i16x8.extmul_high_i8x16_u(before, share), half)
    const covered = i8x16.narrow_i16x8_u(
      i16x8.shr_u(i16x8.add(low, i16x8.shr_u(low, 8)), 8),
      i16x8.shr_u(i16x8.add(high, i16x8.shr_u(high, 8)), 8),
    )
    v128.store(plane + usize(at), covered)
  }
}
