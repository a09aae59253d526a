import { afterEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../testing/eventually'
import { PreviewPlaybackController, type PlaybackPlan } from './playback-controller'

let end = () => {}
afterEach(() => end())

/** A screen that stands still: its recording has a picture every two seconds. */
async function openStill(plan: Partial<PlaybackPlan> = {}) {
  const video = Object.assign(document.createElement('video'), { src: '/.cache/media/still-8s.mp4', muted: true })
  document.body.append(video)
  const shown: number[] = []
  const controller = new PreviewPlaybackController({
    video,
    plan: () => ({ trimRegions: [], speedRegions: [], playbackEndSourceMs: null, ...plan }),
    onPlayStateChange: () => {},
    onTimeUpdate: () => {},
    onPicture: (picture, timeMs) => {
      picture.close()
      shown.push(timeMs)
    },
    onMoment: (timeMs) => void shown.push(timeMs),
  })
  end = () => {
    controller.dispose()
    video.remove()
  }
  await eventually(() => expect(shown.length).toBeGreaterThan(0))
  return { controller, video, shown }
}

function takenSec(video: HTMLVideoElement): number {
  const picture = new VideoFrame(video)
  const { timestamp } = picture
  picture.close()
  return timestamp / 1e6
}

test('a jump shows the moment that was sought, however old the picture there is', async () => {
  const { controller, video, shown } = await openStill()
  const jumps = [3.5, 1.2, 5.9, 3.1, 7, 2.5]
  const rested: (number | undefined)[] = []
  for (const to of jumps) {
    const sought = new Promise((resolve) => video.addEventListener('seeked', resolve, { once: true }))
    controller.seek(to)
    await sought
    await eventually(() => expect(shown.at(-1)).toBe(to * 1000))
    // The picture may be reported again some frames later.
    for (let frame = 0; frame < 12; frame++) await new Promise(requestAnimationFrame)
    rested.push(shown.at(-1))
  }
  expect(rested).toEqual(jumps.map((to) => to * 1000))
})

test('playing goes on behind a cut that ends while the screen stands still', async () => {
  // So long that a busy machine does not sleep through it, and has nothing to jump over.
  const { controller, video, shown } = await openStill({ trimRegions: [{ id: 'cut', startMs: 500, endMs: 5000 }] as unknown as PlaybackPlan['trimRegions'] })
  const seeks = vi.fn()
  video.addEventListener('seeking', seeks)
  await controller.play()
  await eventually(() => expect(video.currentTime).toBeGreaterThan(6.5))
  expect(seeks).toHaveBeenCalledTimes(1)
  expect(shown.filter((timeMs) => timeMs > 600 && timeMs < 5000)).toEqual([])
  expect(shown.toSorted((a, b) => a - b)).toEqual(shown)
})

test('a jump out of footage that has been removed shows no picture of it', async () => {
  const plan: Partial<PlaybackPlan> = {}
  const { controller, video, shown } = await openStill(plan)
  controller.seek(5)
  // The element tells the new time before it has the picture.
  await eventually(() => expect(takenSec(video)).toBe(4))
  plan.trimRegions = [{ id: 'cut', startMs: 3000, endMs: 8000 }] as unknown as PlaybackPlan['trimRegions']
  const before = shown.length
  controller.seek(1)
  controller.reportStill()
  expect(shown.length).toBe(before)
  await eventually(() => expect(shown.at(-1)).toBe(1000))
})

test('a playhead that rests in footage which is cut out shows where the film goes on', async () => {
  const plan: Partial<PlaybackPlan> = {}
  const { controller, shown } = await openStill(plan)
  controller.seek(4)
  await eventually(() => expect(shown.at(-1)).toBe(4000))
  plan.trimRegions = [{ id: 'cut', startMs: 3000, endMs: 6000 }] as unknown as PlaybackPlan['trimRegions']
  controller.leaveRemoved()
  await eventually(() => expect(shown.at(-1)).toBe(6000))
})
