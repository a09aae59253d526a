import { beforeAll, expect, test, vi } from 'vitest'
import { defaultIntroOutroConfig, defaultIntroOutroSide } from '../../model/cards'
import { setClipSpeed, splitClip } from '../../model/clip-edits'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { combinedMs, timelineMs } from '../../model/time'
import type { VideoPlaybackHandle } from '../../render/preview/video-playback'
import { EditorSession } from '../session/editor-session'
import { mapPlayheadToBand } from './film-steps'
import { isFilmPlaying, Transport } from './transport'

beforeAll(() => vi.stubGlobal('window', {}))

const card = { ...defaultIntroOutroSide, enabled: true, text: { brandName: 'Acme', tagline: '', color: '#ffffff' } }

/** Ten seconds between an intro of two and an outro of one, with a preview that plays when told. */
function openFilm({ intro = true, outro = true } = {}) {
  const session = new EditorSession({ keepsPreferences: false })
  const transport = new Transport(session)
  // The transport reads paused from here to learn whether the recording plays, so play and pause
  // must keep it true to what they report. As addEventListener does nothing, no seeked ever
  // arrives, and a drag asks for a single picture.
  const video = { paused: true, ended: false, addEventListener() {} }
  // The position goes first: when told of the stop, the transport compares it with the recording's
  // end. 9.97 lies within the last 150 ms and leads on to the outro, 4 does not.
  const stopAt = (seconds: number) => {
    transport.report(seconds)
    video.paused = true
    transport.reportPlaying(false)
  }
  transport.attach({
    video,
    // With no await inside, the body has run by the time the call returns, so an act can be
    // checked at once.
    play: async () => {
      video.paused = false
      transport.reportPlaying(true)
    },
    pause: () => {
      // A pause while paused reports nothing. The transport pauses before it shows any card, also
      // when the recording already stands still.
      if (video.paused) return
      video.paused = true
      transport.reportPlaying(false)
    },
    seek: transport.report,
  } as unknown as VideoPlaybackHandle)
  // From here on the transport hears of openings and of cards taken away, which two of the events
  // below rely on.
  transport.start()
  const introOutro = { ...defaultIntroOutroConfig, ...(intro && { intro: card }), ...(outro && { outro: { ...card, durationMs: 1000 } }) }
  const open = () => session.open({ work: { sourcePath: '/r.mp4', projectPath: null, projectId: null, isStored: true }, videoUrl: '/r.mp4', state: normalizeEditorState({ introOutro }) })
  open()
  session.setDuration(10)
  // Until this is set, play and playCard do nothing.
  session.store.setState({ isPreviewReady: true })

  const acts: Record<string, () => void> = {
    toggle: () => transport.toggle(),
    back: () => transport.skip(-1),
    forward: () => transport.skip(1),
    'card half way': () => transport.reportCard(0.5),
    'card ends': () => transport.endCard(),
    'recording ends': () => stopAt(9.97),
    'stops by itself': () => stopAt(4),
    'intro goes': () => session.change({ introOutro: { ...introOutro, intro: defaultIntroOutroSide } }),
    'another opens': open,
    'is held at 6': () => transport.drag(timelineMs(6000)),
    'play intro': () => transport.playCard('intro'),
    'play outro': () => transport.playCard('outro'),
  }
  // A name that is not listed above is a place on the timeline in seconds. "-1" seeks to -1000 ms,
  // which is half way through an intro of 2000 ms.
  const act = (name: string) => (acts[name] ? acts[name]() : transport.seek(timelineMs(Number(name) * 1000)))
  /** Such as "intro 1 plays": the seconds that have gone by of what is shown. */
  const shown = () => {
    const { card: over, cardProgress, sourceMs } = transport.store.getState()
    // Progress runs from 0 to 1, so it is multiplied by the card's length in seconds, as openFilm
    // sets it: 0.5 of the intro reads as 1.
    const seconds = over ? cardProgress * (over.band === 'intro' ? 2 : 1) : sourceMs / 1000
    return `${over?.band ?? 'recording'} ${seconds}${isFilmPlaying(transport.store.getState()) ? ' plays' : ''}`
  }
  return { act, shown, transport, session }
}

// No marks are set, so a skip within the recording goes five seconds: from 0 to 5, then to 10.
// Going back from the outro counts from the recording's end, hence 5. In the row with the held
// playhead, the report of 4 gets through only because opening has let go of the drag; until then
// the position stays at 6.
test.each<[string, [event: string, shown: string][]]>([
  ['plays from the intro through to the outro, whose last picture stays, and then from the beginning', [
    ['toggle', 'intro 0 plays'], ['card ends', 'recording 0 plays'], ['recording ends', 'outro 0 plays'], ['card ends', 'outro 1'], ['toggle', 'intro 0 plays'],
  ]],
  ['freezes a card where it stands, and goes on from there', [
    ['toggle', 'intro 0 plays'], ['card half way', 'intro 1 plays'], ['toggle', 'intro 1'], ['toggle', 'intro 1 plays'], ['card ends', 'recording 0 plays'],
  ]],
  ['plays from wherever the playhead has been put', [
    ['4', 'recording 4'], ['toggle', 'recording 4 plays'], ['10.5', 'outro 0.5'], ['toggle', 'outro 0.5 plays'], ['-1', 'intro 1'], ['toggle', 'intro 1 plays'],
    ['6', 'recording 6'], ['toggle', 'recording 6 plays'], ['toggle', 'recording 6'], ['toggle', 'recording 6 plays'], ['0', 'recording 0'], ['toggle', 'intro 0 plays'],
  ]],
  ['skips out of a card and into it without stopping', [
    ['toggle', 'intro 0 plays'], ['forward', 'recording 0 plays'], ['back', 'intro 0 plays'], ['forward', 'recording 0 plays'], ['forward', 'recording 5 plays'],
    ['forward', 'recording 10 plays'], ['forward', 'outro 0 plays'], ['back', 'recording 5 plays'],
  ]],
  ['skips from one standing picture to the next', [
    ['back', 'intro 0'], ['forward', 'recording 0'], ['10', 'recording 10'], ['forward', 'outro 0'], ['forward', 'outro 1'], ['back', 'recording 5'],
  ]],
  ['takes no other stop for the end of the recording', [
    ['4', 'recording 4'], ['toggle', 'recording 4 plays'], ['stops by itself', 'recording 4'], ['9.9', 'recording 9.9'], ['toggle', 'recording 9.9 plays'], ['toggle', 'recording 9.9'],
  ]],
  ['plays a single card', [
    ['5', 'recording 5'], ['play outro', 'outro 0 plays'], ['card ends', 'outro 1'], ['play intro', 'intro 0 plays'], ['card ends', 'recording 0 plays'],
  ]],
  ['stands still once another one is opened', [['toggle', 'intro 0 plays'], ['card ends', 'recording 0 plays'], ['another opens', 'recording 0']]],
  ['goes on also when another one was opened under the hand that held its playhead', [
    ['is held at 6', 'recording 6'], ['another opens', 'recording 6'], ['stops by itself', 'recording 4'],
  ]],
  ['lets go of a card that is taken away', [['-1', 'intro 1'], ['intro goes', 'recording 0']]],
])('the film %s', (_, steps) => {
  const { act, shown } = openFilm()
  for (const [event, after] of steps) {
    act(event)
    // The event stands on both sides so that a failure tells which step of the row it was.
    expect(`${event}: ${shown()}`).toBe(`${event}: ${after}`)
  }
})

test('without cards the recording plays alone, and starts over behind its end', () => {
  const { act, shown, transport } = openFilm({ intro: false, outro: false })
  const seen = ['toggle', 'recording ends', 'toggle', 'back', '-3', '12'].map((event) => {
    act(event)
    return shown()
  })
  // With no outro, the end leads nowhere and 9.97 stays. That is within 50 ms of the end, so the
  // next toggle starts over. Back at the start finds no intro and lets the recording play on; -3
  // and 12 are clamped to 0 and 10.
  expect(seen).toEqual(['recording 0 plays', 'recording 9.97', 'recording 0 plays', 'recording 0 plays', 'recording 0', 'recording 10'])
  expect(transport.timelineMs).toBe(10_000)
})

test('the playhead counts before 0 within the intro and behind the end within the outro', () => {
  const { act, transport } = openFilm()
  const places = ['-1.5', '3', '10.25'].map((event) => {
    act(event)
    return [transport.timelineMs, transport.filmMs]
  })
  // The first number counts from the recording's start, the second from the film's. At 10.25 the
  // outro is a quarter through: 2000 + 10,000 + 250 = 12,250.
  expect(places).toEqual([[-1500, 500], [3000, 5000], [10_250, 12_250]])
})

// The pair is pictureMs, rounded down, and cutMs, rounded up, so 3016.667 gives 3016 and 3017. At
// double speed 3016.667 / 2 = 1508.33 gives 1508 and 1509. A picture taken 100 ms or more before
// the playhead no longer counts, and 3030 is used.
test.each([
  ['begins with it', { takenMs: 3016.667 }, [3016, 3017]],
  ['begins with it, also where it began on the millisecond', { takenMs: 3000 }, [3000, 3000]],
  ['is done at the playhead where it has stood for long, as a still screen does', { takenMs: 1000 }, [3030, 3030]],
  ['stays behind the cut where the clip begins within it', { takenMs: 3000, splitMs: 3020 }, [3020, 3020]],
  ['takes twice the speed into account', { takenMs: 3016.667, speed: 2 }, [1508, 1509]],
  ['is done at the playhead while the film plays', { takenMs: 3016.667, plays: true }, [3030, 3030]],
])('what is done at a standing picture %s', (_name, { takenMs, splitMs = 0, speed = 1, plays = false }: { takenMs: number; splitMs?: number; speed?: number; plays?: boolean }, expected) => {
  const { act, transport, session } = openFilm({ intro: false, outro: false })
  if (splitMs) session.commit((document) => splitClip(document, timelineMs(splitMs)))
  if (speed !== 1) session.commit((document) => setClipSpeed(document, document.clipRegions[0]!.id, speed))
  // Divided by the speed, the playhead stands at 3030 ms of the source in every row.
  act(String(3.03 / speed))
  if (plays) act('toggle')
  Object.assign(transport.preview!, { takenMs })
  expect([transport.pictureMs, transport.cutMs]).toEqual(expected)
})

test('each moment belongs to one band', () => {
  const at = (time: number, introMs = 2000, outroMs = 1000) => mapPlayheadToBand(combinedMs(time), introMs, 10_000, outroMs)
  // Both edges go to the recording: 2000 is its first moment and 12,000 its last. Times outside
  // the film are clamped to its first or last picture.
  expect([at(-5), at(1000), at(2000), at(12_000), at(12_500), at(20_000)]).toEqual([
    { band: 'intro', progress: 0 }, { band: 'intro', progress: 0.5 }, { band: 'recording', recordingMs: 0 }, { band: 'recording', recordingMs: 10_000 },
    { band: 'outro', progress: 0.5 }, { band: 'outro', progress: 1 },
  ])
  expect([at(0, 0), at(20_000, 0, 0)]).toEqual([{ band: 'recording', recordingMs: 0 }, { band: 'recording', recordingMs: 10_000 }])
})
