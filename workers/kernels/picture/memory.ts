/** Blurs read as far as this beyond a picture's ends. */
const ROOM = 1024

/** Room for pictures, in the memory that the page sees too. It is empty: blurs would show what earlier pictures left there. */
export function allocate(bytes: i32): usize {
  const place = heap.alloc(bytes + 2 * ROOM)
  memory.fill(place, 0, bytes + 2 * ROOM)
  return place + ROOM
}

export function release(place: usize): void {
  heap.free(place - ROOM)
}

export function fill(plane: usize, stride: i32, fromX: i32, toX: i32, fromY: i32, toY: i32, value: i32): void {
  for (let y = fromY; y < toY; y++) memory.fill(plane + usize(y * stride + fromX), u8(value), usize(toX - fromX))
}

/** Whether two planes show the same. What lies beyond their width says nothing. */
export function isSame(plane: usize, other: usize, stride: i32, width: i32, height: i32): bool {
  for (let y = 0; y < height; y++) {
    const row = usize(y * stride)
    if (memory.compare(plane + row, other + row, usize(width)) != 0) return false
  }
  return true
}
