import { afterEach, expect, test } from 'vitest'
import { eventually } from '../../../testing/eventually'
import { defaultWebcamSettings } from '../../model/bubble'
import { webcamLayer } from '../scene/bubbles'
import { FilmBubble } from './film-bubble'

afterEach(() => document.body.replaceChildren())

test('a webcam that began later than the screen waits for its first moment, or it would stay ahead of the words', async () => {
  const root = document.createElement('div')
  root.innerHTML = '<div><video src="/.cache/media/numbered-6s.mp4" muted preload="auto"></video></div>'
  document.body.append(root)
  const bubble = new FilmBubble('webcam', root)
  const { size } = await eventually(() => {
    expect(bubble.size).not.toBeNull()
    return bubble
  })
  const webcam = { ...defaultWebcamSettings, enabled: true, timeOffsetMs: 300 }
  const playsAt = (timeMs: number) => {
    bubble.paint(webcamLayer(webcam, size, { width: 960, height: 540 }, 0.5, 1, timeMs), timeMs, 1, true)
    return !bubble.video!.paused
  }
  expect([0, 150, 300, 333].map(playsAt)).toEqual([false, false, false, true])
})
