/*
 * Runs the player in a real browser on a real recording and watches it through spied callbacks and
 * the page's elements. Each test lays out elements, attaches and opens the player, and waits with
 * `eventually`, since renderer and video start asynchronously. The functions that attaching and
 * opening return are called at the end to let go of both.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../testing/eventually'
import { extensionHost } from '../../extensions/extension-host'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { sceneProjectOf } from '../scene/project'
import { PreviewPlayer, type ShownPreview } from './preview-player'

afterEach(() => document.body.replaceChildren())

function layOut() {
  const [container, place, dip] = [document.createElement('div'), document.createElement('div'), document.createElement('div')]
  const extensionCanvas = document.createElement('canvas')
  const video = Object.assign(document.createElement('video'), { src: '/.cache/media/numbered-6s.mp4', crossOrigin: 'anonymous', preload: 'auto' })
  // Both lengths are even, so the player's rounding up to even pixels leaves them, and their ratio
  // is the project's 16:9.
  Object.assign(container.style, { width: '320px', height: '180px' })
  container.append(place, extensionCanvas, video, dip)
  document.body.append(container)
  return { elements: { container, place, dip, extensionCanvas }, video }
}

function newPlayer() {
  // `satisfies` checks the shape but keeps the type of the spies, so tests can read `mock` from
  // them.
  const shown = {
    project: sceneProjectOf(normalizeEditorState({ wallpaper: '#00ff00' }), { cursorTelemetry: [] }), aspectRatio: '16:9', volume: 0,
    onFrame: vi.fn(), onPreviewReadyChange: vi.fn(), onError: vi.fn(),
  } satisfies ShownPreview
  return { player: new PreviewPlayer(shown), shown }
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

test('what has begun ends with the player, also one that still starts, and it can begin again', async () => {
  const { elements, video } = layOut()
  const { player, shown } = newPlayer()
  // Gone before anything was drawn.
  player.attach(elements)()
  // The second round uses the same player and elements, so anything left over from the first would
  // show.
  for (let round = 0; round < 2; round += 1) {
    const ends = [player.attach(elements), player.open(video)]
    await eventually(() => expect(shown.onPreviewReadyChange).toHaveBeenLastCalledWith(true))
    // On a busy machine the round before may have come near the end.
    player.seek(0)
    await player.play()
    const drawn = shown.onFrame.mock.calls.length
    // One redraw could come from the seek or the start; more than three further frames show that
    // playback goes on.
    await eventually(() => expect(shown.onFrame.mock.calls.length).toBeGreaterThan(drawn + 3))
    expect(elements.place.childElementCount).toBeGreaterThan(0)

    ends.forEach((end) => end())
    // Counted after the end, so a frame that still arrives during the pause would raise the number
    // and fail the comparison.
    const last = shown.onFrame.mock.calls.length
    await pause(300)
    expect([video.paused, elements.place.childElementCount, shown.onFrame.mock.calls.length, player.picture, player.video]).toEqual([true, 0, last, null, null])
    expect([shown.onPreviewReadyChange.mock.lastCall, player.store.getState().playing]).toEqual([[false], false])
  }
  // This also covers the renderer start that was abandoned at the top, which has to end silently.
  expect(shown.onError).not.toHaveBeenCalled()
})

test('an edit is drawn while the recording rests, unless drawing is suspended', async () => {
  const { elements, video } = layOut()
  const { player, shown } = newPlayer()
  const ends = [player.attach(elements), player.open(video)]
  await eventually(() => expect(shown.onFrame).toHaveBeenCalled())
  // Reads the outline from the last drawn frame, so it changes only when an edit has really been
  // drawn.
  const radius = () => shown.onFrame.mock.lastCall![0].layout.outline.radius
  const withRadius = (borderRadius: number) => ({ ...shown.project, borderRadius })
  const before = radius()
  player.show({ ...shown, project: withRadius(40) })
  await eventually(() => expect(radius()).toBeGreaterThan(before))
  const larger = radius()
  player.show({ ...shown, project: withRadius(80), suspendRendering: true })
  // That nothing happens can't be awaited, so a fixed time has to pass.
  await pause(300)
  expect(radius()).toBe(larger)
  // Lifting the suspension makes the player report the resting picture again, which draws the edit
  // held back until now.
  player.show({ ...shown, project: withRadius(80) })
  await eventually(() => expect(radius()).toBeGreaterThan(larger))
  ends.forEach((end) => end())
})

test('a device frame is drawn in the shape of its recording, also when that comes late and when it is cropped', async () => {
  const drawn: number[] = []
  // Notes the ratio of each drawing it is asked for, so the last entry tells the shape the player
  // believes in.
  extensionHost.frames.push({ id: 'frame', extensionId: 'test', label: '', filePath: '', thumbnailPath: '', draw: (_, width, height) => void drawn.push(width / height) })
  const { elements, video } = layOut()
  const { src } = video
  // Without a source there is no metadata, and the frame is first drawn while the recording's
  // shape is unknown.
  video.removeAttribute('src')
  const { player, shown } = newPlayer()
  const withCrop = (height: number) => ({ ...shown, project: { ...shown.project, frame: 'frame', cropRegion: { x: 0, y: 0, width: 1, height } } })
  player.show(withCrop(0.5))
  const ends = [player.attach(elements), player.open(video)]
  await eventually(() => expect(drawn.length).toBeGreaterThan(0))
  video.src = src
  // Half the height of a 16:9 recording is left: 16 / 9 / 0.5 = 32 / 9, about 3.56.
  await eventually(() => expect(drawn.at(-1)).toBeCloseTo(32 / 9, 1))
  // The ratio halves, far beyond the one percent up to which the player keeps a frame it has
  // drawn.
  player.show(withCrop(1))
  await eventually(() => expect(drawn.at(-1)).toBeCloseTo(16 / 9, 1))
  ends.forEach((end) => end())
  // The extension host is shared by the tests here, so the frame is taken out again.
  extensionHost.frames.pop()
})
