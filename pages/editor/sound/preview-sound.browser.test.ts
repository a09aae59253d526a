/*
 * Plays real audio elements in a browser to check that PreviewSound keeps them in step with the
 * preview. Each test opens a session with one added sound, then writes the playhead or a card's
 * progress straight into the transport's store. PreviewSound listens to that store and acts within
 * the same call, so most expectations can follow at once; only loading and real playback are
 * waited for. Files beside a recording come from a stubbed host, which has to be in place before
 * the session opens.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../testing/eventually'
import { addAudio, addNarrationRegion } from '../../model/audio-edits'
import { defaultIntroOutroConfig, defaultIntroOutroSide } from '../../model/cards'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { sourceMs, timelineMs } from '../../model/time'
import { EditorActionLog } from '../../shell/action-log'
import type { VideoPlaybackHandle } from '../../render/preview/video-playback'
import { EditorSession } from '../session/editor-session'
import { Transport } from '../transport/transport'
import { PreviewSound } from './preview-sound'

const file = new URL('/.cache/media/numbered-6s.mp4', location.href).href
/**
 * Each opening puts its own cleanup here, so that the subscriptions, the running video and the
 * stubbed globals of one test don't reach into the next.
 */
let end = () => {}
afterEach(() => end())

/** An open recording with a sound from 1 s on, and the elements that play it. */
async function openWithSound({ clipRegions = [] as object[], startMs = 1000 } = {}) {
  // In order of creation. The added sound is the first, since files beside the recording are
  // created only after the host has answered.
  const elements: HTMLAudioElement[] = []
  const RealAudio = window.Audio
  // FollowingSound calls new Audio(). A constructor that returns an object hands out that object,
  // so the code gets a real element and the test keeps hold of it. An arrow function couldn't be
  // called with new.
  vi.stubGlobal('Audio', function create() {
    elements.push(new RealAudio())
    return elements.at(-1)
  })
  const session = new EditorSession({ keepsPreferences: false })
  const transport = new Transport(session)
  const video = Object.assign(document.createElement('video'), { src: file, muted: true })
  // PreviewSound reads nothing of this handle but its video.
  transport.attach({ video } as unknown as VideoPlaybackHandle)
  session.open({ work: { sourcePath: file, projectPath: null, projectId: null, isStored: false }, videoUrl: file, state: normalizeEditorState({ clipRegions }) })
  session.setDuration(6)
  session.commit((current) => addAudio(current, { startMs: timelineMs(startMs), endMs: timelineMs(startMs + 4000) }, file, 0))
  const stop = new PreviewSound(session, transport).start()
  end = () => {
    stop()
    video.pause()
    vi.unstubAllGlobals()
  }
  // While playing, PreviewSound takes the time from the video element and not from sourceMs. A
  // test that passes true therefore has to set video.currentTime first; the seconds given here
  // count only when paused.
  const moveTo = (sec: number, isPlaying: boolean) => transport.store.setState({ sourceMs: sourceMs(sec * 1000), isPlaying })
  // Before the file is loaded its length is unknown and a sound can't be placed, so the tests
  // begin only once it could play.
  await eventually(() => expect(elements[0]!.readyState).toBeGreaterThan(2))
  return { session, transport, video, moveTo, elements }
}

test('an added sound starts where the playhead reaches it, keeps in step through a jump, and stops with the preview', async () => {
  const { video, moveTo, elements } = await openWithSound()
  const [sound] = elements
  moveTo(0.5, true)
  // The video still stands at 0, ahead of the sound's start at 1 s.
  expect(sound!.paused).toBe(true)

  video.currentTime = 2
  // Round and round: it must not have come to its end before a busy machine looks.
  video.loop = true
  await video.play()
  // Stands in for the transport, which isn't playing here, and reports the playhead every 30 ms.
  const timer = setInterval(() => moveTo(video.currentTime, true), 30)
  // The sound begins at 1 s, so with the video at 3 s it should be at 2 s.
  const lag = () => Math.abs(video.currentTime - 1 - sound!.currentTime)
  const paces = new Set<number>()
  sound!.addEventListener('ratechange', () => paces.add(sound!.playbackRate))
  await eventually(() => expect(!sound!.paused && lag() < 0.2).toBe(true))
  video.currentTime = 3
  await eventually(() => expect(sound!.currentTime > 1.9 && lag() < 0.2).toBe(true))
  // The jump lands near 2 s, so 2.8 s is reached only by playing on, which gives a wrong pace time
  // to show itself.
  await eventually(() => expect(sound!.currentTime).toBeGreaterThan(2.8))
  // Music that is paced after the picture warbles.
  expect([...paces]).toEqual([])
  // Stopped first, or the next tick would set the sound playing again.
  clearInterval(timer)
  moveTo(video.currentTime, false)
  expect(sound!.paused).toBe(true)
})

test('a sound that is taken off the timeline falls silent and lets its file go', async () => {
  const { session, video, moveTo, elements } = await openWithSound()
  video.currentTime = 2
  moveTo(2, true)
  session.commit((current) => ({ ...current, audioRegions: [] }))
  // No waiting is needed: the commit reaches PreviewSound through the session's store, and a sound
  // that is no longer in the mix is ended in the same pass.
  expect([elements[0]!.paused, elements[0]!.hasAttribute('src')]).toEqual([true, false])
})

test('behind a gap between clips a sound starts with the footage that it lies on, as in the film', async () => {
  // The timeline is empty from 2 s to 7 s, while the footage runs on without a break: second 2 of
  // the film is second 7 of the timeline.
  const clipRegions = [{ id: 'clip-1', startMs: 0, endMs: 2000 }, { id: 'clip-2', startMs: 7000, endMs: 11_000, sourceStartMs: 2000 }]
  const { video, moveTo, elements } = await openWithSound({ clipRegions, startMs: 7000 })
  const [sound] = elements
  video.currentTime = 1.5
  moveTo(1.5, true)
  expect(sound!.paused).toBe(true)
  video.currentTime = 3
  moveTo(3, true)
  // Second 3 of the film lies 1 s into the second clip, at 8 s on the timeline. The sound began at
  // 7 s, so it should be 1 s in.
  expect([sound!.paused, Math.abs(sound!.currentTime - 1) < 0.1]).toEqual([false, true])
})

test('a file beside the recording that was noted to begin late is as much behind the picture', async () => {
  // The same media under another address, so that the side file's element can be told from the
  // added sound's by its src.
  const voice = `${file}?mic`
  vi.stubGlobal('appApi', { getVideoAudioFallbackPaths: async () => ({ success: true, paths: [voice], startDelayMsByPath: { [voice]: 500 } }) })
  const { moveTo, elements } = await openWithSound()
  const side = () => elements.find(({ src }) => src === voice)
  await eventually(() => expect(side()?.readyState).toBeGreaterThan(2))
  moveTo(2, false)
  // 2 s less the noted 0.5 s. The preview is paused, so this also shows that a side file is placed
  // while it stands still.
  expect(side()!.currentTime).toBeCloseTo(1.5, 1)
})

test('a file beside the recording goes as fast as an element can through a clip that is faster', async () => {
  const voice = `${file}?mic`
  vi.stubGlobal('appApi', { getVideoAudioFallbackPaths: async () => ({ success: true, paths: [voice] }) })
  // 200 ms on the timeline at speed 30 cover all 6 s of the film, so the playhead at 2 s is still
  // inside this clip.
  const { moveTo, elements } = await openWithSound({ clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 200, speed: 30 }], startMs: 0 })
  const side = () => elements.find(({ src }) => src === voice)
  await eventually(() => expect(side()?.readyState).toBeGreaterThan(2))
  moveTo(2, false)
  // The clip asks for 30, and the rate is held to 16. It is set on a paused element too.
  expect(side()!.playbackRate).toBe(16)
})

test("a card's sound goes with the card: on, frozen, and from wherever it is held", async () => {
  const { session, transport, elements } = await openWithSound()
  const intro = { ...defaultIntroOutroSide, enabled: true, durationMs: 4000, text: { brandName: 'Acme', tagline: '', color: '#ffffff' } }
  session.change({ introOutro: { ...defaultIntroOutroConfig, intro: { ...intro, audio: { mode: 'upload', trackId: '', dataUrl: file, volume: 0.5 } } } })
  // The change creates the card's sound at once, so it is the newest element.
  const sound = elements.at(-1)!
  await eventually(() => expect(sound.readyState).toBeGreaterThan(2))
  const stand = (cardProgress: number, isPlaying: boolean) =>
    transport.store.setState({ card: { band: 'intro', fromProgress: cardProgress, isPlaying }, cardProgress })
  // Playing or not, the position to a tenth of a second, and the volume.
  const heard = () => [!sound.paused, Math.round(sound.currentTime * 10) / 10, sound.volume]
  expect(heard()).toEqual([false, 0, 0.5])
  stand(0.5, true)
  // Half of a card of 4000 ms is 2 s into its sound.
  expect(heard()).toEqual([true, 2, 0.5])
  stand(0.25, false)
  expect(heard()).toEqual([false, 1, 0.5])
  stand(0.75, true)
  transport.store.setState({ card: null })
  // Without a card the sound is paused where it was and not rewound. With 1 s of the card left,
  // its volume is still full.
  expect(heard()).toEqual([false, 3, 0.5])
})

test('a take that stands for a card is heard with its voice, which lies in a file beside it', async () => {
  const voice = `${file}?mic`
  const take = '/r/next-part.mp4'
  // Only the take has a file beside it; the recording itself gets an empty list.
  const getVideoAudioFallbackPaths = vi.fn(async (path: string) => ({ success: true, paths: path === take ? [voice] : [], startDelayMsByPath: { [voice]: 500 } }))
  vi.stubGlobal('appApi', { getVideoAudioFallbackPaths })
  const { session, transport, elements } = await openWithSound()
  // Set by hand, because no film exists at the take's path whose length could be read.
  session.store.setState({ cardClipLengthsMs: { [take]: 4000 } })
  const introOutro = { ...defaultIntroOutroConfig, outro: { ...defaultIntroOutroSide, enabled: true, mode: 'video' as const, videoPath: take } }
  session.change({ introOutro })
  const side = () => elements.find(({ src }) => src === voice)
  await eventually(() => expect(side()?.readyState).toBeGreaterThan(2))
  transport.store.setState({ card: { band: 'outro', fromProgress: 0.5, isPlaying: true }, cardProgress: 0.5 })
  expect(side()!.paused).toBe(false)
  // Half of 4000 ms is 2 s, less the voice's delay of 0.5 s.
  expect(side()!.currentTime).toBeCloseTo(1.5, 1)

  // The host lets the page have that file for one project at a time.
  getVideoAudioFallbackPaths.mockClear()
  session.open({ work: { sourcePath: '/r/other.mp4', projectPath: null, projectId: null, isStored: false }, videoUrl: '', state: normalizeEditorState({ introOutro }) })
  session.store.setState({ cardClipLengthsMs: { [take]: 4000 } })
  // The earlier calls were cleared, so only a new request for the same take satisfies this: what
  // was learned in one opening must not serve the next.
  expect(getVideoAudioFallbackPaths).toHaveBeenCalledWith(take)
})

test('what becomes of added sounds is noted for reports', async () => {
  const { session, moveTo } = await openWithSound()
  session.commit((current) => addNarrationRegion(current, '/narration.mp3', 1, 2))
  moveTo(0.5, true)
  const noted = (action: string) => EditorActionLog.findLast((entry) => entry.action === action)?.details
  // The entry is written when playing begins. The other added sound is absent from it, because
  // only narration is listed.
  expect(noted('play-narration-state')).toEqual({
    regions: [{ startMs: 1000, endMs: 3000, volume: 1, file: 'narration.mp3' }], narrationMuted: false, silencedByAvatarVoice: false, previewVolume: expect.any(Number),
  })
  // Code 4 is the media element's error for a source that it can't use. It arrives after loading
  // has been tried, hence the wait.
  await eventually(() => expect(noted('audio-track-load-failed')).toMatchObject({ file: 'narration.mp3', code: 4, message: expect.any(String) }))
})
