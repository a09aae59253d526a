/*
 * Runs a real FFmpeg through SharedGrabber on a pretend screen and counts the pictures that come
 * out. Changes are told ahead of their times, so a picture put off waits until the real clock has
 * caught up, and the grabber may stop only after that.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { steadyNow } from '../../bridge/steady-time'
import type { GrabbedPicture } from './grabber'
import { SharedGrabber } from './shared-grabber'
import type { SharedPicture, SharedScreen } from './shared-screen'

const size = { width: 16, height: 16 }

/** Films a screen that changes at these moments, in ms from the first picture on, and then stands still. */
async function film(changesMs: number[]): Promise<GrabbedPicture[]> {
  const pictureAt = (takenAtMs: number): SharedPicture => ({ ...size, takenAtMs, pixels: 'bgr0', data: Buffer.alloc(size.width * size.height * 4, 128) })
  let tell: (picture: SharedPicture) => void = () => {}
  const screen = {
    last: pictureAt(steadyNow()),
    follow(follower: typeof tell) {
      tell = follower
      return () => {}
    },
  }
  const pictures: GrabbedPicture[] = []
  let onStart: (atMs: number) => void = () => {}
  const started = new Promise<number>((resolve) => { onStart = resolve })
  const grabber = new SharedGrabber('ffmpeg', screen as unknown as SharedScreen, size, 60, { onStart, onPicture: (picture) => pictures.push(picture) })
  grabber.start()
  const beganAtMs = await started
  for (const changeMs of changesMs) {
    // Set before the call, because a picture put off is later read from here.
    screen.last = pictureAt(beganAtMs + changeMs)
    tell(screen.last)
    // Gives the encoder's input a turn to drain, as a backlog puts pictures off.
    await pause(0)
  }
  // Timers keep their order, however busy the machine.
  await pause(Math.max(0, beganAtMs + changesMs.at(-1)! - steadyNow()) + 500)
  grabber.stop()
  await grabber.ended
  return pictures
}

test('what a screen shows when it comes to rest is in the film, however soon it came after the picture before', async () => {
  // The picture at the start, the one at 1000 ms, and the one 1 ms later.
  expect(await film([1000, 1001])).toHaveLength(3)
})

test('a screen that changes more often than the film has frames gives it no more pictures than it has time for', async () => {
  const pictures = await film(Array.from({ length: 150 }, (_, index) => ((index + 1) * 1000) / 75))
  // A busy machine's encoder may leave some out.
  expect(pictures.length).toBeGreaterThan(60)
  // 150 changes at 75 a second last 2 s, which is 120 frames, with room for the first picture and
  // a late last one.
  expect(pictures.length).toBeLessThanOrEqual(2 * 60 + 2)
})
