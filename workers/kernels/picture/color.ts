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
