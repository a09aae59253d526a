/*
 * Compares drawShadow with the plain way, the same layers each blurred whole on a canvas of equal
 * size: no channel of a pixel may differ by 8 or more of 255.
 */
import { expect, test } from 'vitest'
import { traceRoundedRectOnCanvas } from '../../model/rounded-rect'
import { videoShadowLayers } from '../../model/shadow'
import { drawShadow } from './shadow-image'

// In the last two cases the radius is half the height, so the sides have no straight part; the
// third is a full circle.
test.each([[1067, 600, 12], [1067, 300, 150], [160, 160, 80]])('a shadow of %i x %i is the same as one that is blurred whole', (width, height, radius) => {
  const shadows = videoShadowLayers(0.67, 0.6)
  const { image, place } = drawShadow({ outline: { x: 0, y: 0, width, height, radius }, shadows })
  const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!
  for (const { offsetY, blur, alpha } of shadows) {
    context.filter = `blur(${blur}px)`
    context.fillStyle = `rgba(0, 0, 0, ${alpha})`
    traceRoundedRectOnCanvas(context, { x: -place.x, y: offsetY - place.y, width, height, radius })
    context.fill()
  }
  const { data } = context.getImageData(0, 0, image.width, image.height)
  expect(data.reduce((most, value, at) => Math.max(most, Math.abs(value - image.data[at]!)), 0)).toBeLessThan(8)
})
