// An intro and an outro, designed, played and saved under a real pointer and real keys.

import { readFileSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorState } from '../pages/model/editor-state'
import { writeShortVideo } from '../testing/short-video'
import { makeUserDataDir, TestApplication } from './support/application'
import { pickPath } from './support/file-dialog'
import { makeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'
import { placeOnTimeline } from './support/timeline-place'

/**
 * All tests work on this one screen, page and project file, and they run in order, each building
 * on what the earlier ones saved. The first saves a one-second intro, the second adds an outro of
 * 1.2 seconds, and the last two need those cards in place.
 */
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page
let project: string
let clip: string

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  // The recording is a single clip of 3 seconds that fades in from white over its first 600 ms.
  // The test of the card in front of that fade relies on it.
  const fadesIn = {
    clipRegions: [{ id: 'clip-1', startMs: 0, endMs: 3000, speed: 1 }],
    clipTransitions: [{ id: 'transition-1', atClipId: 'clip-1', kind: 'fade-white', durationMs: 600 }],
  }
  project = (await makeProject(userDataDir, 3, fadesIn)).project
  clip = join(userDataDir, 'recordings', 'ours.mp4')
  await writeShortVideo(clip, 1.2, ['-pix_fmt', 'yuv420p'])
  application = await TestApplication.start({ screen, userDataDir })
  page = await application.openProject(project)
})
afterAll(async () => {
  // Setup may have stopped halfway, so each of these can still be unset. The application goes
  // before the screen it is shown on, and the folder goes last, with retries for files that are
  // still being let go.
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * Reads the file afresh on each call, so a check that polls it sees what has reached the disk and
 * not what the page shows.
 */
const saved = () => (JSON.parse(readFileSync(project, 'utf8')) as { editor: EditorState }).editor
const click = (selector: string) => application.click(page, selector)
const chip = (name: string) => click(`[role=radio]:text-is("${name}")`)
/** The studio stands still, and what is in it can be pointed at. */
async function openStudio(button: string): Promise<void> {
  await click(button)
  // The pointer clicks at a place on the screen, and a place measured while the dialog still moves
  // would be missed.
  await page.locator('[role=dialog]').evaluate((dialog) => Promise.all(dialog.getAnimations().map(({ finished }) => finished)))
}
const studioCloses = () => page.locator('[role=dialog]').waitFor({ state: 'detached' })
/**
 * The x comes from the clip row and the y from the ruler. Seconds count from the start of the
 * recording, so -0.5 lies within the intro.
 */
async function pressRuler(seconds: number): Promise<void> {
  const { y } = await application.placeOnScreen(page, '[data-canvas] > div')
  await screen.click((await placeOnTimeline(application, page, 'row-clip', seconds)).x, y)
}

/** A red square with clear corners, and a short tone. */
const logo = 'iVBORw0KGgoAAAANSUhEUgAAAAQAAAAECAYAAACp8Z5+AAAAIklEQVR4AV3BwQ0AIBADIHr771wTfWiE1FZHUuoxPoO4sgDggwQGlU7ZqQAAAABJRU5ErkJggg=='
/**
 * A WAV file of one second: 44 bytes of header, then 8000 mono samples of 16 bits at 8000 Hz,
 * which makes 16,000 bytes. The sine turns a third of a radian per sample, about 424 Hz.
 */
function tone(): Buffer {
  const samples = Buffer.alloc(44 + 16_000)
  samples.write('RIFF', 0)
  // The RIFF size leaves out its own first 8 bytes, so the header counts for 36 of its 44.
  samples.writeUInt32LE(36 + 16_000, 4)
  samples.write('WAVEfmt ', 8)
  samples.writeUInt32LE(16, 16)
  samples.writeUInt16LE(1, 20)
  samples.writeUInt16LE(1, 22)
  samples.writeUInt32LE(8000, 24)
  samples.writeUInt32LE(16_000, 28)
  samples.writeUInt16LE(2, 32)
  samples.writeUInt16LE(16, 34)
  samples.write('data', 36)
  samples.writeUInt32LE(16_000, 40)
  for (let at = 0; at < 8000; at += 1) samples.writeInt16LE(Math.round(8000 * Math.sin(at / 3)), 44 + 2 * at)
  return samples
}

test('a card is designed with a pointer and keys, and saved with the project', async () => {
  await openStudio('[aria-label="Add intro"]')
  await click('[placeholder="Brand name"]')
  await screen.type('Acme')
  // It plays for two seconds only.
  await Promise.all([page.waitForFunction(() => document.querySelector('[aria-label="Stop preview"]')), chip('Slide in')])

  // The wait for the chooser starts along with the click, or the event could pass unheard. The
  // exact text keeps "Upload" from also matching "Upload PNG".
  const choose = async (button: string, file: { name: string; mimeType: string; buffer: Buffer }) => {
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.getByText(button, { exact: true }).click()])
    await chooser.setFiles(file)
  }
  // Plain text under the name and type of a picture has to be refused for its content, and a real
  // picture must still be accepted afterwards.
  await choose('Upload PNG', { name: 'notes.png', mimeType: 'image/png', buffer: Buffer.from('notes') })
  await page.getByText("notes.png can't be read as a picture. Choose another file.").waitFor()
  await choose('Upload PNG', { name: 'logo.png', mimeType: 'image/png', buffer: Buffer.from(logo, 'base64') })
  await page.locator('img[alt=Logo]').waitFor()
  await choose('Upload', { name: 'notes.mp3', mimeType: 'audio/mpeg', buffer: Buffer.from('notes') })
  await page.getByText("notes.mp3 can't be read as a sound.").waitFor()
  await choose('Upload', { name: 'tone.wav', mimeType: 'audio/wav', buffer: tone() })
  await page.getByText('Custom audio loaded.').waitFor()

  // The JSON follows a line of prose and has to be found behind it. It replaces the typed "Acme"
  // and sets the length to 1000 ms, which the saved file must show below.
  await page.getByPlaceholder("Paste the AI's JSON here").fill('Here it is:\n{"durationMs": 1000, "text": {"brandName": "Acme Cloud"}, "animation": {"label": "Turn", "tracks": [{"property": "rotate", "keyframes": [{"t": 0, "value": 90}, {"t": 1, "value": 0}]}]}}')
  await page.getByText('Apply pasted design').click()
  await page.getByText('Design applied.').waitFor()
  // With an animation of its own, the card shows no preset as chosen, though the saved intro still
  // names "slide" from the earlier click.
  expect(await page.locator('[aria-label=Animation] [aria-checked=true]').count()).toBe(0)

  const file = join(userDataDir, 'card.mp4')
  await click('button:text("Download clip")')
  await pickPath(application, page, screen, 'Save Intro / Outro Clip', file)
  await page.getByText('Saved', { exact: true }).waitFor()
  expect(statSync(file).size).toBeGreaterThan(1000)

  await screen.press('Escape')
  await studioCloses()
  // The file is written some time after the studio closes. The pasted animation was the last
  // change to the design, so it is the one to wait for.
  await waitFor('the saved card', () => saved().introOutro?.intro.customAnimation)
  const { logoDataUrl, intro } = saved().introOutro
  expect([logoDataUrl.slice(0, 22), intro.enabled, intro.durationMs, intro.text.brandName, intro.preset, intro.audio.mode, intro.audio.dataUrl.slice(0, 15)])
    .toEqual(['data:image/png;base64,', true, 1000, 'Acme Cloud', 'slide', 'upload', 'data:audio/wav;'])
})

/**
 * One stretch of the film and the moment it began, in milliseconds of the page's own clock.
 */
interface WatchedPart {
  part: 'still' | 'card' | 'recording'
  atMs: number
}

/** Notes from now on when the film shows something else, until it stands still again. */
const watchFilm = () => page.evaluate(() => {
  const find = (id: string) => document.querySelector(`[data-testid=${id}]`)
  const seen: WatchedPart[] = []
  // The promise is parked on the window instead of returned, because evaluate would wait for it
  // and the film could not be started in the meantime.
  Object.assign(window, { watchedFilm: new Promise<WatchedPart[]>((done) => {
    const look = () => {
      const isPlaying = find('editor-play')!.getAttribute('aria-label') === 'Pause'
      const part = !isPlaying ? 'still' : find('card-overlay') ? 'card' : 'recording'
      if (part !== seen.at(-1)?.part) seen.push({ part, atMs: performance.now() })
      // The first look always finds the film standing still, so only a later stillness counts as
      // its end.
      if (part === 'still' && seen.length > 1) done(seen)
      else requestAnimationFrame(look)
    }
    look()
  }) })
})
const watchedFilm = () => page.evaluate(() => (window as unknown as { watchedFilm: Promise<WatchedPart[]> }).watchedFilm)

test('the film plays as long as its bands, the last of them a film of the user', async () => {
  await openStudio('[aria-label="Edit intro"]')
  await click('[role=tab]:has-text("Outro")')
  await chip('Video clip')
  await page.getByText('Upload a video clip').waitFor()
  // Who looks at choices doesn't want it in the film yet, who gives it a clip does.
  expect(await page.locator('[aria-label=Enabled][aria-checked=false]').count()).toBe(1)
  await click('button:text("Upload a video clip")')
  await pickPath(application, page, screen, 'Select Video File', clip)
  await page.locator('[role=dialog]').getByText('ours.mp4').waitFor()
  await click('button:text("Done")')
  await studioCloses()
  await page.getByText('Outro 1.2s').waitFor()
  // The total is 1 + 3 + 1.2 = 5.2 seconds, shown as 0:05.
  expect(await page.getByTestId('editor-playback-time').textContent()).toBe('0:01 / 0:05')

  // Watching has to begin before the key is pressed, so that the first entry is the stillness
  // before the film.
  await watchFilm()
  await screen.press('space')
  const film = await watchedFilm()
  expect(film.map(({ part }) => part)).toEqual(['still', 'card', 'recording', 'card', 'still'])
  // The slice drops the stillness at both ends, so index 0 is film[1] and its end is the start of
  // film[2]. At least 0.6, 1.8 and 0.72 seconds have to come out.
  const lengths = film.slice(1, -1).map(({ atMs }, index) => (film[index + 2]!.atMs - atMs) / 1000)
  // A busy machine takes longer to begin each, and is late to notice it, but none is cut short.
  ;[1, 3, 1.2].forEach((seconds, index) => expect(lengths[index], lengths.join()).toBeGreaterThan(seconds * 0.6))
})

test('a card is seen, also where the recording behind it fades in from white', async () => {
  const frame = (await page.getByTestId('editor-preview-frame').boundingBox())!
  const middle = await application.placeOnScreen(page, '[data-testid=editor-preview-frame]')
  // The point lies a tenth of the frame in from its left and top edges, away from the middle. Red
  // is the first pair of hex digits of the colour.
  const red = async () => Number.parseInt((await screen.colourAt(middle.x - 0.4 * frame.width, middle.y - 0.4 * frame.height)).slice(1, 3), 16)
  // 50 ms into a fade of 600 ms the picture is still nearly white.
  await pressRuler(0.05)
  await waitFor('the white', async () => (await red()) > 230)
  await pressRuler(-0.5)
  await waitFor('the dark card', async () => (await red()) < 100)
})

/** To a quarter of a second: a pixel is a few milliseconds. */
const spans = (regions: readonly { startMs: number; endMs: number }[]) =>
  regions.map(({ startMs, endMs }) => [startMs, endMs].map((ms) => Math.round(ms / 250) / 4).join('-')).join(' ')

test('what is done behind an intro lands at its time of the recording, and undo leaves the cards alone', async () => {
  const place = (row: string, seconds: number) => placeOnTimeline(application, page, row, seconds)
  const press = async (row: string, seconds: number) => {
    const { x, y } = await place(row, seconds)
    await screen.click(x, y)
  }
  // Waits until the outro's video is in the file, then keeps both cards for the comparison at the
  // end.
  const cards = await waitFor('both cards in the file', () => saved().introOutro.outro.videoPath && saved().introOutro)
  const clips = () => spans(saved().clipRegions)
  const zooms = () => spans(saved().zoomRegions)
  // Each gesture starts from what the one before left, so their order matters. Regions are listed
  // in the order they are saved, not by time, which is why a later zoom at 0-1 follows 1-2.
  const gestures: [name: string, act: () => Promise<unknown>, of: () => string, after: string][] = [
    ['a zoom is added', () => press('row-zoom', 0.5), zooms, '0.5-1.5'],
    ['the zoom is dragged', async () => screen.drag(await place('row-zoom', 1), await place('row-zoom', 1.5)), zooms, '1-2'],
    ['a clip is carved out', async () => {
      // Shift stays down across both clicks, which mark the two ends of the piece. The marker must
      // show before the second click.
      await screen.tell('xdotool', 'keydown', 'shift')
      await press('row-clip', 1)
      await page.locator('[data-marker]').waitFor()
      await press('row-clip', 2)
      await screen.tell('xdotool', 'keyup', 'shift')
    }, clips, '0-1 1-2 2-3'],
    ['a clip is split at the playhead', async () => {
      await pressRuler(2.5)
      await screen.press('c')
    }, clips, '0-1 1-2 2-2.5 2.5-3'],
    ['the rest is cut off at the playhead', () => screen.press('e'), clips, '0-1 1-2 2-2.5'],
    ['a zoom is added within the intro', async () => {
      await pressRuler(-0.5)
      // The keys must not come before the playhead has reached the intro. The new zoom then lands
      // at the start of the recording, at 0-1.
      await page.getByTestId('card-overlay').waitFor()
      await screen.press('e', 'c', 'z')
    }, zooms, '1-2 0-1'],
    ['all is undone', () => screen.press(...Array.from({ length: 12 }, () => 'ctrl+z')), () => `${clips()},${zooms()}`, '0-3,'],
  ]
  for (const [name, act, of, after] of gestures) {
    await act()
    // On a timeout the error tells what the file holds beside what was expected.
    await waitFor(name, () => of() === after).catch((error) => {
      throw new Error(`${name}: ${of()} instead of ${after}`, { cause: error })
    })
  }
  // Twelve undos are more than the gestures above, and even so the cards from the earlier tests
  // must stay as they were.
  expect(saved().introOutro).toEqual(cards)
})
