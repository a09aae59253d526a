/** Three rows, one for each plane: the shares of red, green and blue, and an offset. */
function toPlane(matrix: usize, row: i32, red: f32, green: f32, blue: f32, alpha: f32): f32 {
  const at = matrix + usize(row * 16)
  return load<f32>(at) * red + load<f32>(at, 4) * green + load<f32>(at, 8) * blue + load<f32>(at, 12) * alpha
}

const toByte = (value: f32): u8 => u8(min(max(value + 0.5, 0), 255))

/** Turns RGBA into planes, premultiplied. Without alpha planes the picture counts as one that nothing shines through. */
export function convertPixels(
  pixels: usize, width: i32, height: i32, stride: i32,
  luma: usize, u: usize, v: usize, alpha: usize, halfAlpha: usize, matrix: usize,
): void {
  for (let y = 0; y < height; y += 2) {
    for (let x = 0; x < width; x += 2) {
      let red: f32 = 0
      let green: f32 = 0
      let blue: f32 = 0
      let covered: f32 = 0
      for (let corner = 0; corner < 4; corner++) {
        const column = min(x + (corner & 1), width - 1)
        const row = min(y + (corner >> 1), height - 1)
        const from = pixels + usize((row * width + column) * 4)
        const a: f32 = alpha == 0 ? 1 : f32(load<u8>(from, 3)) / 255
        const r = f32(load<u8>(from)) * a
        const g = f32(load<u8>(from, 1)) * a
        const b = f32(load<u8>(from, 2)) * a
        const into = usize(row * stride + column)
        store<u8>(luma + into, toByte(toPlane(matrix, 0, r, g, b, a)))
        if (alpha != 0) store<u8>(alpha + into, toByte(a * 255))
        red += r
        green += g
        blue += b
        covered += a
      }
      const into = usize((y >> 1) * (stride >> 1) + (x >> 1))
      store<u8>(u + into, toByte(toPlane(matrix, 1, red, green, blue, covered) / 4))
      store<u8>(v + into, toByte(toPlane(matrix, 2, red, green, blue, covered) / 4))
      if (halfAlpha != 0) store<u8>(halfAlpha + into, toByte(covered * 63.75))
    }
  }
}

/**
 * Gives a picture's planes other colours in place. `toColor` has three rows that make red, green and blue out of its
 * planes, `toPlanes` those that make planes of them again; in between, colours end where they do on a screen. Numbers are
 * in 16ths; rows hold three shares in 4096ths and an offset, for colour planes that count from their middle.
 */
export function recolor(luma: usize, u: usize, v: usize, stride: i32, width: i32, height: i32, toColor: usize, toPlanes: usize): void {
  for (let y = 0; y < height; y += 2) {
    const above = luma + usize(y * stride)
    const below = y + 1 < height ? above + usize(stride) : above
    for (let x = 0; x < width; x += 16) {
      const place = usize((y >> 1) * (stride >> 1) + (x >> 1))
      const middle = i16x8.splat(128)
      const blue = i16x8.shl(i16x8.sub(v128.load8x8_u(u + place), middle), 4)
      const red = i16x8.shl(i16x8.sub(v128.load8x8_u(v + place), middle), 4)
      const tintR = tint(toColor, 0, blue, red)
      const tintG = tint(toColor, 1, blue, red)
      const tintB = tint(toColor, 2, blue, red)
      let sumR = i16x8.splat(0)
      let sumG = i16x8.splat(0)
      let sumB = i16x8.splat(0)
      for (let row = 0; row < 2; row++) {
        const line = (row == 0 ? above : below) + usize(x)
        const bytes = v128.load(line)
        // Every second pixel at a time, so that each lane has its own sample of the colour.
        const evens = i16x8.shl(v128.and(bytes, i16x8.splat(255)), 4)
        const odds = i16x8.shl(i16x8.shr_u(bytes, 8), 4)
        const evenR = clamped(toColor, 0, evens, tintR)
        const evenG = clamped(toColor, 1, evens, tintG)
        const evenB = clamped(toColor, 2, evens, tintB)
        const oddR = clamped(toColor, 0, odds, tintR)
        const oddG = clamped(toColor, 1, odds, tintG)
        const oddB = clamped(toColor, 2, odds, tintB)
        sumR = i16x8.add(sumR, i16x8.add(evenR, oddR))
        sumG = i16x8.add(sumG, i16x8.add(evenG, oddG))
        sumB = i16x8.add(sumB, i16x8.add(evenB, oddB))
        const even = mixed(toPlanes, 0, evenR, evenG, evenB)
        const odd = mixed(toPlanes, 0, oddR, oddG, oddB)
        v128.store(line, v128.or(even, i16x8.shl(odd, 8)))
        // A last row by itself counts for both.
        if (below == above) {
          sumR = i16x8.add(sumR, sumR)
          sumG = i16x8.add(sumG, sumG)
          sumB = i16x8.add(sumB, sumB)
          break
        }
      }
      sumR = i16x8.shr_u(sumR, 2)
      sumG = i16x8.shr_u(sumG, 2)
      sumB = i16x8.shr_u(sumB, 2)
      storeHalf(u + place, mixed(toPlanes, 1, sumR, sumG, sumB))
      storeHalf(v + place, mixed(toPlanes, 2, sumR, sumG, sumB))
    }
  }
}

function storeHalf(place: usize, values: v128): void {
  v128.store64_lane(place, i8x16.narrow_i16x8_u(values, values), 0)
}

/** A number in 16ths times a share in 4096ths; the shares go up to 8. */
function times(values: v128, matrix: usize, at: i32): v128 {
  return i16x8.q15mulr_sat_s(i16x8.shl(values, 3), i16x8.splat(load<i16>(matrix + usize(at * 2))))
}

/** What the two colour planes add to a row's result. */
function tint(matrix: usize, row: i32, u: v128, v: v128): v128 {
  const sum = i16x8.add_sat_s(times(u, matrix, row * 4 + 1), times(v, matrix, row * 4 + 2))
  return i16x8.add_sat_s(sum, i16x8.splat(load<i16>(matrix + usize(row * 8 + 6))))
}

function clamped(matrix: usize, row: i32, light: v128, tint: v128): v128 {
  const value = i16x8.add_sat_s(times(light, matrix, row * 4), tint)
  return i16x8.min_s(i16x8.max_s(value, i16x8.splat(0)), i16x8.splat(255 * 16))
}

function mixed(matrix: usize, row: i32, red: v128, green: v128, blue: v128): v128 {
  const sum = i16x8.add(
    i16x8.add(times(red, matrix, row * 4), times(green, matrix, row * 4 + 1)),
    i16x8.add(times(blue, matrix, row * 4 + 2), i16x8.splat(load<i16>(matrix + usize(row * 8 + 6)) + 8)),
  )
  return i16x8.min_s(i16x8.shr_s(i16x8.max_s(sum, i16x8.splat(0)), 4), i16x8.splat(255))
}

/** Takes interleaved colour samples apart. */
export function splitColors(source: usize, sourceStride: i32, u: usize, v: usize, stride: i32, width: i32, height: i32): void {
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x += 8) {
      const bytes = v128.load(source + usize(y * sourceStride + x * 2))
      const apart = i8x16.swizzle(bytes, i8x16(0, 2, 4, 6, 8, 10, 12, 14, 1, 3, 5, 7, 9, 11, 13, 15))
      const into = usize(y * stride + x)
      v128.store64_lane(u + into, apart, 0)
      v128.store64_lane(v + into, apart, 1)
    }
  }
}

/** Turns a plane by quarters to the right; `width` and `height` are the source's. */
export function turn(source: usize, sourceStride: i32, target: usize, targetStride: i32, width: i32, height: i32, quarters: i32): void {
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const column = quarters == 1 ? height - 1 - y : quarters == 2 ? width - 1 - x : y
      const row = quarters == 1 ? x : quarters == 2 ? height - 1 - y : width - 1 - x
      store<u8>(target + usize(row * targetStride + column), load<u8>(source + usize(y * sourceStride + x)))
    }
  }
}
