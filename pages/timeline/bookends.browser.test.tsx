/*
 * Checks, with real pointer input, how the timeline deals with an intro and an outro around the
 * recording. `showTimeline` mounts the editor over a small document held in memory and returns
 * helpers that drag, press and measure. Two clocks are in play: regions and the playhead count
 * from the start of the recording, while the drawn timeline begins with the intro, 2000 ms
 * earlier. The last test mounts the pan bar alone.
 */
import { useSyncExternalStore } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openDocument, type Operation } from '../model/editor-document'
import { normalizeEditorState } from '../model/normalize-editor-state'
import { combinedMs, timelineMs, type TimelineMs } from '../model/time'
import '../shell/theme.css'
import { TipProvider } from '../shell/ui/tip'
import { TimelinePanBar } from './pan-bar'
import { TimelineEditor } from './timeline-editor'
import { TimelineView } from './timeline-view'
import { wholeRange } from './visible-range'

/**
 * Pixels left of where the timeline's time begins; the helpers add or subtract them, so that the
 * tests can count from there.
 */
const heads = 116
const margin = 20
const rail = { mutedRowIds: [], allSelectedRowIds: [], onSelectAllInRow() {}, onToggleRowMute() {} }
const side = (label: string) => ({ label, onPlay() {} })

/** Ten seconds between an intro of two and an outro of one, a hundred pixels each. */
async function showTimeline() {
  // Wide enough for the 1436 px of the editor: 116 for the heads, 1300 for the time and 20 of
  // margin.
  await page.viewport(1500, 500)
  // Hides the global `document` within this function, which is why the page is reached through
  // `window.document` below.
  let document = openDocument(normalizeEditorState({
    clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 10_000 }],
    zoomRegions: [{ id: 'zoom-1', startMs: 1000, endMs: 3000 }],
    // Left behind by a clip that has become faster.
    audioRegions: [{ id: 'audio-1', startMs: 15_000, endMs: 20_000, audioPath: '/late.wav' }],
  }))
  // Replaced by React's listener once `Shown` subscribes; until then a change has nobody to tell.
  let changed = () => {}
  const run = (operation: Operation) => {
    const result = operation(document)
    // An operation returns either a document or a result that carries one.
    document = 'document' in result ? result.document : result
    changed()
  }
  // A getter, so that the editor reads the current document and not the one from the start.
  const session = { get state() { return { document, durationSec: 10 } }, commit: run, select: run }
  const dragged: TimelineMs[] = []
  const playhead = { timelineMs: timelineMs(0), endMs: timelineMs(10_000), plays: false, seek() {}, drag: (time: TimelineMs) => void dragged.push(time), drop() {}, onMove: () => () => {} }
  const view = new TimelineView()
  // 2000 of intro, 10,000 of recording and 1000 of outro. Over 1300 px that makes 100 px a second;
  // it has to agree with `bookends` below.
  view.setLength(13_000, wholeRange(13_000))
  const bookends = { leadInMs: 2000, tailMs: 1000, intro: side('Intro 2.0s'), outro: side('Outro 1.0s'), onAddIntro() {}, onAddOutro() {} }
  const Shown = () => {
    const current = useSyncExternalStore((listener) => ((changed = listener), () => {}), () => document)
    return <TimelineEditor view={view} session={session} playhead={playhead} document={current} narrationSilenced={false} rail={rail} bookends={bookends} />
  }
  const place = window.document.body.appendChild(window.document.createElement('div'))
  Object.assign(place.style, { width: `${heads + 1300 + margin}px`, height: '200px', display: 'flex', flexDirection: 'column' })
  const root = createRoot(place)
  onTestFinished(() => root.unmount())
  root.render(<TipProvider><Shown /></TipProvider>)
  // Waits for the zoom's text, since the block is looked up right after and has to be there.
  const zoom = page.elementLocator(place).getByText('1.8×')
  await expect.element(zoom).toBeVisible()
  const block = place.querySelector('[data-region=zoom-1]')!
  const canvas = place.querySelector('[data-canvas]')!
  return {
    dragged,
    // Rounded to 100 ms, which is 10 px here, so that a pixel's difference in the drag does no
    // harm.
    spanOf: () => document.zoomRegions.map(({ startMs, endMs }) => [Math.round(startMs / 100) * 100, Math.round(endMs / 100) * 100])[0],
    leftOf: () => Math.round(block.getBoundingClientRect().left - canvas.getBoundingClientRect().left - heads),
    // Takes the block by its middle, 100 of its 200 px, clear of the resize ends. Its left edge
    // thus lands 100 px before `x`.
    dragTo: (x: number) => userEvent.dragAndDrop(block, canvas, { sourcePosition: { x: 100, y: 5 }, targetPosition: { x: heads + x, y: block.getBoundingClientRect().top - canvas.getBoundingClientRect().top + 5 } }),
    pullSoundBy: async (x: number) => {
      // The sound begins at 17,000 on the drawn timeline, outside the 13,000 shown at first.
      view.show(wholeRange(25_000))
      await expect.poll(() => place.querySelector('[data-region=audio-1]')).not.toBeNull()
      const sound = place.querySelector('[data-region=audio-1]')!
      const { width } = sound.getBoundingClientRect()
      // One pixel inside the right edge still counts as the end for `gripAt`: even at the least
      // width of 6 px, a quarter is 1.5 px.
      await userEvent.dragAndDrop(sound, sound, { sourcePosition: { x: width - 1, y: 5 }, targetPosition: { x: width - 1 + x, y: 5 } })
      return document.audioRegions.map(({ startMs, endMs }) => [startMs, endMs])[0]
    },
    pressRuler: (x: number) => userEvent.click(canvas, { position: { x: heads + x, y: 20 } }),
  }
}

test('what lies on the recording is drawn behind the intro, and never gets into it', async () => {
  const timeline = await showTimeline()
  // It starts at 1000, plus 2000 of intro: 3000 ms, or 300 px.
  expect(timeline.leftOf()).toBe(300)
  await timeline.dragTo(500)
  // Dropped at 500 and held 100 px in, it begins at 400 px, which is 4000 ms drawn and 2000 in the
  // recording.
  expect([timeline.spanOf(), timeline.leftOf()]).toEqual([[2000, 4000], 400])
  await timeline.dragTo(150)
  // The left edge would come to 50 px, within the intro, so the zoom stops at the recording's
  // start, 200 px in. Its spoken times count the intro, hence 2.0s to 4.0s for a span of 0 to
  // 2000.
  expect([timeline.spanOf(), timeline.leftOf()]).toEqual([[0, 2000], 200])
  await expect.element(page.getByRole('button', { name: /^Zoom .*, 2\.0s – 4\.0s$/ })).toBeVisible()

  await timeline.pressRuler(100)
  // 100 px are 1000 ms, a second before the recording starts: -1000, or -10 in hundreds. Unlike a
  // region, the playhead may go into the intro.
  expect(Math.round(timeline.dragged.at(-1)! / 100)).toBe(-10)
  await expect.element(page.getByRole('button', { name: 'Play intro' })).toBeVisible()
})

test('a sound that begins behind the end keeps its length when its edge is pulled', async () => {
  const timeline = await showTimeline()
  // The recording ends at 10,000, before this sound begins; a pull at its edge must not cut it to
  // fit.
  expect(await timeline.pullSoundBy(12)).toEqual([15_000, 20_000])
})

test('the pan bar holds its thumb where the view reaches behind the end', async () => {
  const place = window.document.body.appendChild(window.document.createElement('div'))
  const root = createRoot(place)
  onTestFinished(() => root.unmount())
  // The view ends 4000 ms behind the total, so a thumb drawn to scale would stick out of the
  // track.
  root.render(<TimelinePanBar range={{ startMs: combinedMs(45_000), endMs: combinedMs(55_000) }} totalMs={51_000} onRangeChange={() => {}} />)
  const bar = page.elementLocator(place).getByRole('scrollbar')
  await expect.element(bar).toBeVisible()
  const [thumb, track] = [bar.element().firstElementChild!, bar.element()].map((element) => element.getBoundingClientRect().right)
  // With no decimals asked for, the two edges may differ by less than half a pixel.
  expect(thumb).toBeCloseTo(track, 0)
})
