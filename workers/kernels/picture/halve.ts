/** A plane at half its size, each sample the mean of four. */
export function halve(source: usize, sourceStride: i32, target: usize, targetStride: i32, width: i32, height: i32): void {
  const half = i16x8.splat(2)
  for (let y = 0; y < height; y++) {
    const above = source + usize(y * 2 * sourceStride)
    const below = above + usize(sourceStride)
    const row = target + usize(y * targetStride)
    for (let x = 0; x < width; x += 8) {
      const from = usize(x * 2)
      const sum = i16x8.add(i16x8.extadd_pairwise_i8x16_u(v128.load(above + from)), i16x8.extadd_pairwise_i8x16_u(v128.load(below + from)))
      const mean = i16x8.shr_u(i16x8.add(sum, half), 2)
      v128.store64_lane(row + usize(x), i8x16.narrow_i16x8_u(mean, mean), 0)
    }
  }
}
