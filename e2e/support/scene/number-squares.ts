export const bits = 10
export const cell = 24

/** Where the centres of a numbered test video's squares lie, as fractions of the picture. */
export const numberSquares = (width = 640, height = 360) =>
  Array.from({ length: bits }, (_, bit) => ({ x: (16 + (bit + 0.5) * cell) / width, y: (16 + cell / 2) / height }))
