/*
 * Paints a project's picture from two real videos, once with the webcam's shadow at 1 and once at
 * 0, and compares the results: the cut-out film must look the same both times, the other must not.
 */
import { expect, test } from 'vitest'
import { eventually } from '../../testing/eventually'
import { madeMedia } from '../../testing/made-media'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { sceneProjectOf } from '../render/scene/project'
import { paintProjectPicture } from './project-picture'

async function shownVideo(name: string): Promise<HTMLVideoElement> {
  const video = Object.assign(document.createElement('video'), { src: madeMedia(name), muted: true, preload: 'auto' })
  // Without a current picture `new VideoFrame(video)` throws, `paintProjectPicture` turns that
  // into null, and the test would fail on `toDataURL` instead.
  await eventually(() => expect(video.readyState).toBeGreaterThanOrEqual(HTMLMediaElement.HAVE_CURRENT_DATA))
  return video
}

test.each([['cut-out-1s.webm', false], ['numbered-3s.webm', true]])('the webcam film %s casts the shadow of a box in its project\'s picture: %s', async (file, casts) => {
  const [video, webcam] = await Promise.all(['numbered-6s.mp4', file].map(shownVideo))
  const pictureWith = async (shadow: number) => {
    const project = sceneProjectOf(normalizeEditorState({ showCursor: false, webcam: { enabled: true, sourcePath: file, size: 60, shadow } }), { cursorTelemetry: [] })
    return (await paintProjectPicture(project, { video: video!, film: () => webcam! }))!.toDataURL()
  }
  expect(await pictureWith(1) !== await pictureWith(0)).toBe(casts)
})
