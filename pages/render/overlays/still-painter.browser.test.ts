/*
 * Paints texts through `StillCanvas` in a real browser and compares the pixels, to show that
 * painting waits for a font's face and still happens when there is none.
 */
import { expect, test } from 'vitest'
import { defaultAnnotationStyle } from '../../model/annotation'
import type { StillLayer } from '../scene/layers'
import { StillCanvas } from './still-painter'

const fontFile = '/node_modules/@fontsource-variable/inter/files/inter-latin-wght-normal.woff2'
const size = { width: 400, height: 100 }

async function painted(fontFamily: string, fontWeight: 'normal' | 'bold' = 'bold'): Promise<string> {
  const content = { type: 'text', text: 'Mind the gap', style: { ...defaultAnnotationStyle, fontFamily, fontWeight } } as const
  // The key stands for the content: `show` compares it, with the detail, to tell whether to paint
  // anew.
  const layer: StillLayer = { kind: 'still', id: 'a', place: { x: 0, y: 0, ...size }, size, content, key: JSON.stringify(content) }
  const still = new StillCanvas(document.createElement('canvas'))
  expect(await still.show(layer, 1)).toBe(true)
  // The same key and detail again must paint nothing.
  expect(await still.show(layer, 1)).toBe(false)
  return still.canvas.toDataURL()
}

test('a text waits for its very face: nothing would draw it anew', async () => {
  const face = new FontFace('Late Face', `url(${fontFile})`, { weight: '700' })
  document.fonts.add(face)
  const first = await painted('"Late Face", monospace')
  expect(face.status).toBe('loaded')
  // The first picture began before the face had loaded, the second after. They are equal only if
  // the first one waited.
  expect(first).toBe(await painted('"Late Face", monospace'))
  // Rules out that both were drawn in the fallback.
  expect(first).not.toBe(await painted('monospace'))
  // Named as the web names it: with a number, CSS would take it for no name at all.
  document.fonts.add(new FontFace('Late Face 3', `url(${fontFile})`, { weight: '700' }))
  expect(await painted('Late Face 3')).toBe(first)
  // One that cannot be loaded does not hold up the picture.
  document.fonts.add(new FontFace('No Face', 'url(/nowhere.woff2)'))
  expect(await painted('"No Face", monospace', 'normal')).toBe(await painted('monospace', 'normal'))
  // Not a family's name at all, yet a picture must come out.
  expect(await painted('}', 'normal')).toMatch(/^data:image/)
})
