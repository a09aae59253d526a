/** An image that a canvas can draw at once, and be read afterwards. Rejects with the given text. */
export async function loadImage(url: string, failure: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.src = url
  try {
    await image.decode()
  } catch {
    throw new Error(failure)
  }
  return image
}
