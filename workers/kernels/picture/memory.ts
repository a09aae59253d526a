/** Room for pictures, in the memory that the page sees too. Rows are read sixteen bytes at a time, also at their end. */
export function allocate(bytes: i32): usize {
  return heap.alloc(bytes + 64)
}

export function release(place: usize): void {
  heap.free(place)
}
