/** A plane at half its size, each sample the mean of four; at an odd border, of those that there are. */
export function halve(source: usize, sourceStride: i32, width: i32, height: i32, target: usize, targetStride: i32): void {
  const half = i16x8.splat(2)
  const pairs = width >> 1
  for (let y = 0; y < (height + 1) >> 1; y++) {
    const above = source + usize(y * 2 * sourceStride)
    const below = y * 2 + 1 < height ? above + usize(sourceStride) : above
    const row = target + usize(y * targetStride)
    for (let x = 0; x < pairs; x += 8) {
      const from = usize(x * 2)
      const sum = i16x8.add(i16x8.extadd_pairwise_i8x16_u(v128.load(above + from)), i16x8.extadd_pairwise_i8x16_u(v128.load(below + from)))
      const mean = i16x8.shr_u(i16x8.add(sum, half), 2)
      v128.store64_lane(row + usize(x), i8x16.narrow_i16x8_u(mean, mean), 0)
    }
    if (width & 1) {
      const last = usize(width - 1)
      store<u8>(row + usize(pairs), u8((i32(load<u8>(above + last)) + i32(load<u8>(below + last)) + 1) >> 1))
    }
  }
}
