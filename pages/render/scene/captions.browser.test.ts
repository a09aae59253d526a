/*
 * Lays out a single word at font size 72 on a canvas of 1080 by 1920 and measures it again with
 * the canvas font the layer returns. It needs a browser, as the widths come from real text
 * drawing.
 */
import { expect, test } from 'vitest'
import { defaultAutoCaptionSettings } from '../../model/captions'
import { sourceMs } from '../../model/time'
import { captionLayer } from './captions'
import { lengthFactor, textScale } from './layout'

test.each(['Screen', 'Bildschirmaufnahmen', 'www.example.com/a-very-long-address/of-a-page'])('the word "%s" is whole in an upright film, however large its letters', (text) => {
  const canvas = { width: 1080, height: 1920 }
  const autoCaptions = [{ id: 'cue-1', startMs: sourceMs(0), endMs: sourceMs(900), text }]
  const autoCaptionSettings = { ...defaultAutoCaptionSettings, enabled: true, fontSize: 72 }
  const { place, content } = captionLayer({ autoCaptions, autoCaptionSettings }, canvas, lengthFactor(canvas), textScale(9 / 16), 500)!
  if (content.type !== 'caption') throw new Error('It has no words')
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  context.font = content.font
  const [word] = content.words
  // The word is held against the width of its background, and the box against that of the canvas;
  // both must leave some room on either side.
  expect(word!.x).toBeGreaterThan(0)
  expect(word!.x + context.measureText(word!.text).width).toBeLessThan(content.background.width)
  expect(place.x).toBeGreaterThan(0)
  expect(place.x + place.width).toBeLessThan(canvas.width)
})
