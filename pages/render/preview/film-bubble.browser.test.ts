import { afterEach, expect, test } from 'vitest'
import { eventually } from '../../../testing/eventually'
import { defaultWebcamSettings } from '../../model/bubble'
import { webcamLayer } from '../scene/bubbles'
import { FilmBubble } from './film-bubble'

afterEach(() => document.body.replaceChildren())

const webcam = { ...defaultWebcamSettings, enabled: true }

async function openBubble(file: string): Promise<FilmBubble> {
  const root = document.createElement('div')
  root.innerHTML = `<div><video src="/.cache/media/${file}" muted preload="auto"></video></div>`
  document.body.append(root)
  const bubble = new FilmBubble('webcam', root)
  await eventually(() => expect(bubble.video!.readyState).toBeGreaterThanOrEqual(HTMLMediaElement.HAVE_CURRENT_DATA))
  return bubble
}

const layerAt = (bubble: FilmBubble, timeMs: number, settings = webcam) => webcamLayer(settings, bubble.size, { width: 960, height: 540 }, 0.5, 1, timeMs)

test('a webcam that began later than the screen waits for its first moment, or it would stay ahead of the words', async () => {
  const bubble = await openBubble('numbered-6s.mp4')
  const playsAt = (timeMs: number) => {
    bubble.paint(layerAt(bubble, timeMs, { ...webcam, timeOffsetMs: 300 }), timeMs, 1, true)
    return !bubble.video!.paused
  }
  expect([0, 150, 300, 333].map(playsAt)).toEqual([false, false, false, true])
})

test.each([['numbered-6s.mp4', true], ['cut-out-1s.webm', false]])('the webcam film %s casts the shadow of a box: %s', async (file, casts) => {
  const bubble = await openBubble(file)
  bubble.paint(layerAt(bubble, 0), 0, 1, false)
  expect(bubble.root.querySelector('canvas')!.hidden).toBe(!casts)
})
