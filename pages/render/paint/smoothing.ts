/**
 * Turns on high-quality image smoothing and returns the context, passing null through unchecked.
 */
export function withHighQualitySmoothing<C extends CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D>(
  context: C | null,
): C | null {
  if (context) {
    context.imageSmoothingEnabled = true
    context.imageSmoothingQuality = 'high'
  }
  return context
}
