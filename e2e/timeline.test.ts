// The timeline under a real pointer and real keys, seen in the project that they leave behind.

import { readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorState } from '../pages/model/editor-state'
import { makeUserDataDir, TestApplication } from './support/application'
import { lookOutFor } from './support/passing-words'
import { makeProject } from './support/project-file'
import { pause, TestScreen, waitFor } from './support/screen'
import { placeOnTimeline, shownRange } from './support/timeline-place'

/**
 * The tests share one application and one project and run in order: each begins with the regions,
 * the playhead and the view that the one before it left.
 */
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page
let project: string

const note = (id: string, startMs: number, endMs: number, trackIndex: number) => ({ id, startMs, endMs, trackIndex, type: 'text', content: id })
const edited = {
  clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 20_000, speed: 1, sourceStartMs: 0 }],
  zoomRegions: [{ id: 'zoom-1', startMs: 2000, endMs: 5000, depth: 2, focus: { cx: 0.5, cy: 0.5 } }],
  annotationRegions: [note('annotation-1', 1000, 4000, 0), note('annotation-2', 12_000, 15_000, 1)],
}

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  project = (await makeProject(userDataDir, 20, edited)).project
  application = await TestApplication.start({ screen, userDataDir })
  // One key is the user's own.
  await (await application.page('home')).evaluate(() => window.appApi!.saveShortcuts({ addKeyframe: { key: 'g' } }))
  page = await application.openProject(project)
})
// The optional calls matter when the setup fails halfway: what was opened is still closed, and the
// first error is not hidden by a second.
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * Reads the file afresh at each call, so the tests judge what was really saved. Saving comes some
 * time after a gesture, which is why most checks wait for it.
 */
const saved = () => (JSON.parse(readFileSync(project, 'utf8')) as { editor: EditorState }).editor
/**
 * To the nearest half second: 4980 becomes 5000, and 5260 becomes 5500.
 */
const rounded = (ms: number) => Math.round(ms / 500) * 500
/** Regions as "2-5", in seconds and to the half of one: a pixel is a few milliseconds. */
const spans = (regions: readonly { startMs: number; endMs: number }[]) =>
  regions.map(({ startMs, endMs }) => `${rounded(startMs) / 1000}-${rounded(endMs) / 1000}`).join(' ')

const place = (row: string, seconds: number) => placeOnTimeline(application, page, row, seconds)
const click = async (row: string, seconds: number) => {
  const { x, y } = await place(row, seconds)
  await screen.click(x, y)
}
/**
 * Both ends are worked out before the pointer moves, so the target is where the row stood before
 * the drag.
 */
const drag = async (row: string, from: number, to: number, toRow = row) => screen.drag(await place(row, from), await place(toRow, to))
const selected = () => page.locator('[data-timeline-item][data-selected=true]').evaluateAll((blocks) => blocks.map((block) => (block as HTMLElement).dataset.region))
const count = (selector: string) => page.locator(selector).count()
const shownTime = async () => (await page.getByTestId('editor-playback-time').textContent())!.split(' ')[0]

/** What the saved project must hold after each gesture. */
const gestures: [name: string, act: () => Promise<unknown>, of: () => string, after: string][] = [
  ['a zoom is dragged', () => drag('row-zoom', 3.5, 6.5), () => spans(saved().zoomRegions), '5-8'],
  ['its end is dragged', () => drag('row-zoom', 7.95, 10), () => spans(saved().zoomRegions), '5-10'],
  ['a note is dropped on another row', () => drag('row-annotation-0', 2, 2, 'row-annotation-1'), () => saved().annotationRegions.map(({ trackIndex }) => trackIndex).join(), '1,1'],
  ['the free zoom row is clicked', () => click('row-zoom', 14), () => spans(saved().zoomRegions), '5-10 14-15'],
  ['two places are pressed with Shift', async () => {
    // Shift stays down over both clicks. The marker shows that the first place has been taken
    // before the second is pressed; the clip is then cut at 12 and at 16.
    await screen.tell('xdotool', 'keydown', 'shift')
    await click('row-clip', 12)
    await waitFor('the marker', () => count('[data-marker]'))
    await click('row-clip', 16)
    await screen.tell('xdotool', 'keyup', 'shift')
  }, () => spans(saved().clipRegions), '0-12 12-16 16-20'],
  ['the last clip is made twice as fast at its end', () => drag('row-clip', 19.95, 18), () => saved().clipRegions.map(({ speed }) => Math.round(speed)).join(), '1,1,2'],
]

test('what a pointer does on the timeline is what the project holds', async () => {
  // A hand is never quite still: this is a click, not a drag.
  const { x, y } = await place('row-zoom', 3)
  // Three pixels of movement must still select the block, and the time shown must stay at the
  // beginning.
  await screen.drag({ x, y }, { x: x + 3, y })
  await waitFor('the selection', async () => (await selected())[0] === 'zoom-1')
  expect(await shownTime()).toBe('0:00')

  // Each gesture builds on the last. The zoom at 2-5, taken at 3.5 and dropped at 6.5, moves by 3
  // to 5-8; its end then goes to 10. The final one squeezes the clip at 16-20 into 16-18, four
  // seconds in two, so its speed is 2 and the timeline is 18 seconds long from here on.
  for (const [name, act, of, after] of gestures) {
    await act()
    // A failed wait is told again with the value found beside the one expected; the first error
    // stays as the cause.
    await waitFor(name, () => of() === after).catch((error) => {
      throw new Error(`${name}: ${of()} instead of ${after}`, { cause: error })
    })
  }
  // The note changed its row but was dropped at the second where it was taken, so its times must
  // be the same.
  expect(spans(saved().annotationRegions)).toBe('1-4 12-15')
})

test('Escape takes a drag back; free places move the playhead', async () => {
  const before = spans(saved().zoomRegions)
  const notes = spans(saved().annotationRegions)
  const from = await place('row-zoom', 7)
  // The button is left down when this command ends, so the block is still held while the next
  // steps run.
  await screen.tell('xdotool', 'mousemove', `${from.x}`, `${from.y}`, 'mousedown', '1', 'mousemove_relative', '20', '0', 'mousemove_relative', '20', '0')
  await waitFor('the block in the hand', () => count('[data-hand=move]'))
  // Eight undo keys arrive while the block is held, then Escape, and the hand moves on before it
  // lets go. Neither the undo keys nor the rest of the movement may leave a trace in the project.
  await screen.tell('xdotool', ...Array.from({ length: 8 }, () => ['key', 'ctrl+z']).flat(), 'key', 'Escape', 'mousemove_relative', '20', '0', 'mouseup', '1')
  // The row's notes lie at 1-4 and 12-15, so this drag runs over free space and the playhead ends
  // at 9.
  await drag('row-annotation-1', 6, 9)
  await waitFor('the playhead', async () => (await shownTime()) === '0:09')
  expect(await selected()).toEqual([])
  // Nothing can be waited for when a file should stay as it is. The pause gives an unwanted change
  // time to be saved before the comparison.
  await pause(1500)
  expect(spans(saved().zoomRegions)).toBe(before)
  // What was undone while the hand held the block.
  expect(spans(saved().annotationRegions)).toBe(notes)
})

test('under the playhead lies what was just cut, and a folded row takes nothing', async () => {
  // The cut falls at the playhead, which the previous test left at 9 seconds, and splits the clip
  // at 0-12.
  await screen.press('c')
  await waitFor('the cut', () => spans(saved().clipRegions).startsWith('0-9 9-12'))
  // The playhead and the new cut are at the same place here. The press must select a clip and
  // leave the time alone.
  await click('row-clip', 9)
  await waitFor('a clip', async () => (await selected())[0]?.startsWith('clip'))
  expect(await shownTime()).toBe('0:09')
  // The press was a step, too.
  await screen.press('ctrl+z', 'ctrl+z')
  await waitFor('no cut', () => spans(saved().clipRegions).startsWith('0-12 '))

  await application.click(page, '[aria-label^="Add speed point"]')
  // The speed point was added at the playhead, at 9 seconds. Pulling that place to 10.2 must take
  // the shown time along to 0:10; the two undo steps after it take back the drag and the point.
  await drag('row-clip', 9, 10.2)
  await waitFor('the time to go with its picture', async () => (await shownTime()) === '0:10')
  await screen.press('ctrl+z', 'ctrl+z')
  await waitFor('no speed point', () => spans(saved().clipRegions).startsWith('0-12 '))

  const zooms = spans(saved().zoomRegions)
  await application.click(page, '[data-row=row-zoom] [aria-label="Collapse this track"]')
  // The click has to wait for the row to fold: on an open row, a press in free space adds a zoom,
  // as the gestures above showed. At 12.5 there is none, so here only the playhead may move.
  await page.locator('[data-row=row-zoom][data-collapsed=true]').waitFor()
  await click('row-zoom', 12.5)
  await waitFor('the playhead', async () => (await shownTime()) === '0:12')
  await application.click(page, '[data-row=row-zoom] [aria-label="Expand this track"]')
  expect(spans(saved().zoomRegions)).toBe(zooms)
})

test('the playhead can be drawn away from the beginning, where everything else begins too', async () => {
  const clips = spans(saved().clipRegions)
  await application.focusByKey(page, 'F6', 'Back to Home')
  await application.focusByKey(page, 'F6', 'Add background music')
  await application.focusByKey(page, 'Tab', 'Playhead')
  await screen.press('Home')
  await waitFor('the beginning', async () => (await shownTime()) === '0:00')
  // The watch begins before the key is pressed, so that a message that shows only briefly is not
  // missed.
  const refused = await lookOutFor(page, 'Nothing to split here')
  await screen.press('c')
  await refused()
  // The playhead and the first clip both begin at 0. The drag must take the playhead, which the
  // unchanged clips confirm at the end.
  await drag('row-clip', 0, 3)
  await waitFor('the playhead', async () => (await shownTime()) === '0:03')
  expect(spans(saved().clipRegions)).toBe(clips)
})

test('the wheel zooms with Control and pans with Shift; only what is in view is in the page', async () => {
  const { x, y } = await place('row-clip', 2)
  // Buttons 4 and 5 are the wheel turned up and down. Twelve notches come 30 ms apart while the
  // key is held, and one command also releases the key, so it cannot stay down for later steps.
  const turn = (key: string, button: string) => screen.tell('xdotool', 'mousemove', `${x}`, `${y}`, 'keydown', key, 'click', '--repeat', '12', '--delay', '30', button, 'keyup', key)
  await turn('ctrl', '4')
  // A range that ends before 15 seconds leaves out the clip at 16-18. Its start must stay below 2
  // seconds, where the pointer is.
  await waitFor('a closer look', async () => (await shownRange(page))[1] < 15_000)
  expect((await shownRange(page))[0]).toBeLessThan(2000)
  expect(await count('[data-region=clip-3]')).toBe(0)
  await turn('shift', '5')
  await waitFor('a later part', async () => (await shownRange(page))[0] > 3000)
  const bar = await application.placeOnScreen(page, '[data-thumb]')
  await screen.drag({ x: Math.round(bar.x), y: Math.round(bar.y) }, { x: 60, y: Math.round(bar.y) })
  await waitFor('the beginning', async () => (await shownRange(page))[0] === 0)
  for (let turns = 0; turns < 3; turns += 1) await turn('ctrl', '5')
  // The whole is 18 seconds since the last clip was sped up (12 + 4 + 2); the limit leaves a tenth
  // of a second for rounding.
  await waitFor('the whole timeline', async () => (await shownRange(page))[1] - (await shownRange(page))[0] > 17_900)
})

test('keys work beside the panels; in them only Delete does', async () => {
  const zooms = () => count('[data-item-kind=zoom]')
  // A free place between the zooms at 5-10 and 14-15, so that `z` has room for a new one. The
  // count is of blocks in the page, which works because the previous test left the whole timeline
  // in view.
  await click('row-annotation-1', 10.5)
  const before = await zooms()
  await screen.press('z')
  await waitFor('a zoom', async () => (await zooms()) === before + 1)
  // `g` is the key that the setup saved for keyframes. Exactly one keyframe may appear, so `f`
  // must not add another.
  await screen.press('f', 'g', 'a')
  await waitFor('a keyframe and a note', async () => (await count('[data-keyframe]')) === 1 && (await selected())[0] === 'annotation-3')

  // A new note takes the focus into its text field. The focus has to leave it before the next
  // keys, or they would be typed as text.
  await page.locator('[data-note-text]:focus').waitFor()
  await application.focusByKey(page, 'F6', 'Back to Home')
  await screen.press('z', 'c', 'Delete')
  await waitFor('the note to go', async () => (await count('[data-region=annotation-3]')) === 0)
  // The keys arrive in order, so once Delete has taken effect, `z` has had its turn too, and the
  // count can be compared at once.
  expect(await zooms()).toBe(before + 1)

  await click('row-annotation-1', 10)
  await screen.press('ctrl+a', 'Delete')
  await waitFor('no zooms', async () => (await zooms()) === 0)
})

test('the rows of one project leave the next one its picture', async () => {
  const height = () => page.getByTestId('timeline').evaluate((panel) => panel.clientHeight)
  await screen.press('a')
  await waitFor('a row more', async () => (await height()) > 160)
  const before = await height()
  await page.locator('[data-note-text]:focus').waitFor()
  // Escape first leaves the text field, so that Delete removes the note and not a letter.
  await screen.press('Escape', 'Delete')
  await waitFor('its room to come back', async () => (await height()) < before)
  await click('row-annotation-1', 10)
  await screen.press('a')
  await waitFor('the row again', async () => (await height()) === before)
  const { videoPath } = JSON.parse(readFileSync(project, 'utf8')) as { videoPath: string }
  // The second project uses the same video but saves no regions. It must open with a single region
  // and without the added row's height.
  writeFileSync(join(project, '..', 'Plain.tavrix'), JSON.stringify({ version: 1, videoPath, editor: {} }))
  await application.click(page, '[aria-label="Open projects"]')
  await page.getByText('Plain').first().waitFor()
  await application.click(page, 'text=/^Plain/')
  await waitFor('the other project', async () => (await height()) < before && (await count('[data-region]')) === 1)
})
