/*
 * Paints a single white click ring with the cursor painter, renders it in a real browser and reads
 * the pixels back. Counting nearly opaque and half-transparent pixels separately tells a solid
 * line with soft edges from a jagged or blurry one.
 */
import { expect, test } from 'vitest'
import { loadCursorAssets } from '../assets/cursor-assets'
import { CursorPainter } from './cursor-painter'
import { startRenderer } from './renderer-start'

test('the ring of a click is smooth, and as fine as a screen of twice the resolution shows it', async () => {
  await loadCursorAssets()
  const { renderer } = await startRenderer(['webgl'], { width: 128, height: 128, resolution: 2 }, 'No renderer.')
  const painter = new CursorPainter()
  const place = { cx: 0, cy: 0 }
  // The cursor stands at 1000, 1000, far outside the 128 wide canvas, so the ring alone adds to
  // the counts.
  painter.paint({
    x: 1000, y: 1000, height: 20, shape: 'arrow', style: 'tahoe', rotation: 0, alpha: 1, shadowOffset: 0, snapshot: { ...place, trail: [] },
    blur: { velocity: { x: 0, y: 0 }, kernelSize: 5, offset: 0 },
    click: { x: 64, y: 64, color: '#ffffff', circles: [{ radius: 40, strokeWidth: 1.5, alpha: 1 }] },
  })
  renderer.render(painter.view)
  const copy = new OffscreenCanvas(256, 256).getContext('2d')!
  copy.drawImage(renderer.canvas, 0, 0)
  // Pixels come as four bytes each, with alpha last.
  const alphas = copy.getImageData(0, 0, 256, 256).data.filter((_, at) => at % 4 === 3)
  painter.destroy()
  renderer.destroy({ removeView: true })
  const pixelsWith = (holds: (alpha: number) => boolean) => alphas.filter(holds).length
  // Its line is three pixels wide here and 500 long.
  expect(pixelsWith((alpha) => alpha > 250)).toBeGreaterThan(600)
  // Jagged edges would jump straight from clear to opaque and leave hardly any pixels between
  // these bounds.
  expect(pixelsWith((alpha) => alpha > 20 && alpha < 235)).toBeGreaterThan(200)
})
