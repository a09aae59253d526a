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
 * planes, `toPlanes` those that make planes of them again; in between, colours end where they do on a screen.
 */
export function recolor(luma: usize, u: usize, v: usize, stride: i32, width: i32, height: i32, toColor: usize, toPlanes: usize): void {
  for (let y = 0; y < height; y += 2) {
    const rows = min(2, height - y)
    for (let x = 0; x < width; x += 8) {
      const place = usize((y >> 1) * (stride >> 1) + (x >> 1))
      const blue = fourNumbers(u + place)
      const red = fourNumbers(v + place)
      let sumR = f32x4.splat(0)
      let sumG = f32x4.splat(0)
      let sumB = f32x4.splat(0)
      const tintR = tint(toColor, 0, blue, red)
      const tintG = tint(toColor, 1, blue, red)
      const tintB = tint(toColor, 2, blue, red)
      for (let row = 0; row < rows; row++) {
        const line = luma + usize((y + row) * stride + x)
        const bytes = v128.load64_zero(line)
        // Every second pixel at a time, so that each lane has its own sample of the colour.
        let even = i32x4.splat(0)
        for (let side = 0; side < 2; side++) {
          const picked = side == 0
            ? i8x16.swizzle(bytes, i8x16(0, -1, -1, -1, 2, -1, -1, -1, 4, -1, -1, -1, 6, -1, -1, -1))
            : i8x16.swizzle(bytes, i8x16(1, -1, -1, -1, 3, -1, -1, -1, 5, -1, -1, -1, 7, -1, -1, -1))
          const light = f32x4.convert_i32x4_u(picked)
          const r = clamped(toColor, 0, light, tintR)
          const g = clamped(toColor, 1, light, tintG)
          const b = clamped(toColor, 2, light, tintB)
          sumR = f32x4.add(sumR, r)
          sumG = f32x4.add(sumG, g)
          sumB = f32x4.add(sumB, b)
          const value = i32x4.trunc_sat_f32x4_u(mixed(toPlanes, 0, r, g, b))
          if (side == 0) even = value
          else even = v128.or(even, i32x4.shl(value, 8))
        }
        const packed = i8x16.swizzle(even, i8x16(0, 1, 4, 5, 8, 9, 12, 13, -1, -1, -1, -1, -1, -1, -1, -1))
        v128.store64_lane(line, packed, 0)
      }
      const share = f32x4.splat(1 / f32(rows * 2))
      sumR = f32x4.mul(sumR, share)
      sumG = f32x4.mul(sumG, share)
      sumB = f32x4.mul(sumB, share)
      storeFour(u + place, mixed(toPlanes, 1, sumR, sumG, sumB))
      storeFour(v + place, mixed(toPlanes, 2, sumR, sumG, sumB))
    }
  }
}

function fourNumbers(place: usize): v128 {
  return f32x4.convert_i32x4_u(i32x4.extend_low_i16x8_u(i16x8.extend_low_i8x16_u(v128.load32_zero(place))))
}

function storeFour(place: usize, values: v128): void {
  const whole = i32x4.trunc_sat_f32x4_u(values)
  v128.store32_lane(place, i8x16.swizzle(whole, i8x16(0, 4, 8, 12, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1)), 0)
}

/** What the two colour planes add to a row's result. */
function tint(matrix: usize, row: i32, u: v128, v: v128): v128 {
  const at = matrix + usize(row * 16)
  return f32x4.add(
    f32x4.add(f32x4.mul(f32x4.splat(load<f32>(at, 4)), u), f32x4.mul(f32x4.splat(load<f32>(at, 8)), v)),
    f32x4.splat(load<f32>(at, 12)),
  )
}

function clamped(matrix: usize, row: i32, light: v128, tint: v128): v128 {
  const value = f32x4.add(f32x4.mul(f32x4.splat(load<f32>(matrix + usize(row * 16))), light), tint)
  return f32x4.min(f32x4.max(value, f32x4.splat(0)), f32x4.splat(255))
}

/** Rounded when it is cut off. */
function mixed(matrix: usize, row: i32, red: v128, green: v128, blue: v128): v128 {
  const at = matrix + usize(row * 16)
  const value = f32x4.add(
    f32x4.add(f32x4.mul(f32x4.splat(load<f32>(at)), red), f32x4.mul(f32x4.splat(load<f32>(at, 4)), green)),
    f32x4.add(f32x4.mul(f32x4.splat(load<f32>(at, 8)), blue), f32x4.splat(load<f32>(at, 12) + 0.5)),
  )
  return f32x4.min(value, f32x4.splat(255))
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
