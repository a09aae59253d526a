/** One of the soft shadows that together lift the video off its background; lengths in canvas pixels. */
export interface ShadowLayer {
  offsetY: number
  blur: number
  alpha: number
}

const videoShadows = [
  { offsetY: 12, blur: 48, alpha: 0.7 },
  { offsetY: 4, blur: 16, alpha: 0.5 },
  { offsetY: 2, blur: 8, alpha: 0.3 },
]

/** A lighter shadow is also a smaller one. */
export function videoShadowLayers(intensity: number, lengthFactor: number): ShadowLayer[] {
  const strength = Math.min(1, Math.max(0, intensity || 0))
  if (strength === 0) return []
  return videoShadows.map(({ offsetY, blur, alpha }) => ({
    offsetY: offsetY * strength * lengthFactor,
    blur: blur * strength * lengthFactor,
    alpha: alpha * strength,
  }))
}

/** The shadow of the webcam bubble or the avatar, which grows with the bubble. */
export const bubbleShadow = (size: number, { offset, blur, alpha }: { offset: number; blur: number; alpha: number }): ShadowLayer => ({
  offsetY: offset * size,
  blur: blur * size,
  alpha,
})
