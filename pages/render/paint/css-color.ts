/**
 * Red, green, blue and opacity, each 0 to 1, of a colour as pages name it. A text that is no colour gives the black that a new
 * canvas has: what is to be hidden stays hidden.
 */
export function channelsOf(color: string): readonly [red: number, green: number, blue: number, opacity: number] {
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  context.fillStyle = color
  context.fillRect(0, 0, 1, 1)
  const [red, green, blue, opacity] = [...context.getImageData(0, 0, 1, 1).data].map((value) => value / 255)
  return [red!, green!, blue!, opacity!]
}
