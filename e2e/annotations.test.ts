// Annotations under a real pointer and a real keyboard, in a project that has some.

import { mkdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { PNG } from 'pngjs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AnnotationRegion } from '../pages/model/annotation'
import { makeUserDataDir, TestApplication } from './support/application'
import { lookOutFor } from './support/passing-words'
import { plainLook, writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'
import { makeNumberedVideo } from './support/test-video'
import { placeOnTimeline } from './support/timeline-place'

/**
 * The tests run in order against one application and one project file, so each later one begins
 * with what the earlier ones left. The second test, for instance, counts its steps from x 20 and
 * height 20, which hold because the first test has taken back its own changes.
 */
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page
let project: string

/**
 * Both boxes of this span are in sight at the start of the video. The blur at 2500 ms is not,
 * which the test of the resting preview needs.
 */
const span = { startMs: 0, endMs: 2000 }
// The second lies over an edge of the first: a blur of one plain colour would change nothing.
const annotations = [
  { id: 'annotation-0', startMs: 2500, endMs: 3000, type: 'blur', blurColor: '#00FFFF', zIndex: 0, position: { x: 60, y: 60 }, size: { width: 20, height: 20 } },
  { id: 'annotation-1', ...span, type: 'blur', blurColor: '#FF00FF', zIndex: 1, position: { x: 20, y: 20 }, size: { width: 30, height: 20 }, style: { borderRadius: 0 } },
  { id: 'annotation-2', ...span, type: 'text', content: 'Note', textContent: 'Note', zIndex: 2, position: { x: 15, y: 25 }, size: { width: 20, height: 10 } },
]

/**
 * It covers the whole time of annotation-0 (2500 to 3000 ms), so the last test can drag that blur
 * inside a zoom. The project holds this one zoom, which another test counts to see that no further
 * one was added.
 */
const zoom = { id: 'zoom-1', startMs: 1000, endMs: 3000, depth: 4, focus: { cx: 0.7, cy: 0.7 }, mode: 'manual' }

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  const folder = join(userDataDir, 'recordings')
  mkdirSync(folder)
  const video = join(folder, 'take.mp4')
  await makeNumberedVideo(video, { seconds: 3 })
  // The project lies beside the video, under the video's full name with an ending added. It has to
  // be written before the recording is opened.
  project = `${video}.project.json`
  // On a picture that fills the frame a blurred area has the same place on the one as on the other.
  writeProject(project, video, { ...plainLook, annotationRegions: annotations, zoomRegions: [zoom] })
  application = await TestApplication.start({ screen, userDataDir })
  page = await application.openRecording(video)
  // The narration studio would make room for the preview at the first selection.
  await application.click(page, '[data-testid=rail-section-scene]')
  // The press has to have taken effect before a test measures the preview, as the places are
  // computed from the frame's size at that moment.
  await page.locator('[data-testid=rail-section-scene][aria-pressed=true]').waitFor()
})
afterAll(async () => {
  // If the setup fails halfway, some of these are still undefined, hence the checks. The
  // application stops before its folder is deleted, and the retries cover files that are released
  // late.
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

const boxOf = (id: number) => `[data-annotation=annotation-${id}]`
/**
 * Reading the attribute waits for the box to exist, so for an annotation that is not in the
 * preview this does not quickly answer false.
 */
const isSelected = async (id: number) => (await page.locator(boxOf(id)).getAttribute('aria-pressed')) === 'true'
/**
 * A box that is already selected is not clicked, because another press on stacked boxes moves the
 * selection on to the one beneath.
 */
async function select(id: number): Promise<void> {
  if (!(await isSelected(id))) await application.click(page, boxOf(id))
  await waitFor(`annotation ${id} to be selected`, () => isSelected(id))
}
/**
 * The file is read anew at every call, so inside waitFor this sees what the application has saved
 * meanwhile. Despite the assertion at its end the result is undefined for an id the file lacks,
 * which the test of added texts relies on before and after its annotation exists.
 */
const stored = (id: number) =>
  (JSON.parse(readFileSync(project, 'utf8')) as { editor: { annotationRegions: AnnotationRegion[] } }).editor.annotationRegions.find((each) => each.id === `annotation-${id}`)!

/** The sides of the pink box as the screen shows them, in fractions of the frame. */
async function paintedSides(): Promise<{ left: number; right: number }> {
  // The place on the screen is the middle of an element, while boundingBox gives sizes. Half the
  // frame's width to the left of the middle is therefore where the row of pixels starts.
  const frame = (await page.getByTestId('preview-box').boundingBox())!
  const { x } = await application.placeOnScreen(page, '[data-testid=preview-box]')
  const { y } = await application.placeOnScreen(page, boxOf(1))
  // Above the text, and clear of the handles.
  const colours = await screen.coloursAlong({ x: x - frame.width / 2, y: y + (await page.locator(boxOf(1)).boundingBox())!.height / 2 - 12, width: Math.floor(frame.width) })
  // Colours come as "#RRGGBB", so the pairs begin at 1, 3 and 5. "#FF00FF" gives 255, 0, 255 and
  // passes, and the limits leave room for slightly changed shades.
  const isPink = (colour: string) => {
    const [red, green, blue] = [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16))
    return red! > 200 && green! < 60 && blue! > 200
  }
  // The right side counts the last pink pixel in, hence the one added. In a frame 800 pixels wide,
  // pink from pixel 160 to 399 gives 0.2 and 0.5. With no pink at all the right side is 0, so a
  // caller waiting for the border goes on waiting.
  return { left: colours.findIndex(isPink) / frame.width, right: (colours.findLastIndex(isPink) + 1) / frame.width }
}

test('a drag moves the selected box and a handle resizes it, up to the border of the frame; each is one step to take back', async () => {
  const frame = (await page.getByTestId('preview-box').boundingBox())!
  const middle = await application.placeOnScreen(page, boxOf(1))
  // Beside the text that lies over it.
  const grip = { x: Math.round(middle.x - 0.12 * frame.width), y: Math.round(middle.y - 0.08 * frame.height) }
  // The box spans 20 to 50 % across and 20 to 40 % down, so its middle is at 35 and 30 and this
  // point at about 23 and 22. The text begins at 25 % down, so the press reaches the blur and not
  // the text.
  await screen.click(grip.x, grip.y)
  await waitFor('the selection', () => isSelected(1))
  await page.getByText('Annotation Settings').waitFor()

  const by = { x: Math.round(0.1 * frame.width), y: Math.round(0.2 * frame.height) }
  await screen.drag(grip, { x: grip.x + by.x, y: grip.y + by.y })
  // The expected place is computed from the rounded pixels, not from the intended 10 and 20 %. In
  // a frame 805 pixels wide the drag is 81 pixels long and ends at 30.06, which a plain 30 would
  // miss by more than the tolerance of 0.01.
  const moved = { x: 20 + (100 * by.x) / frame.width, y: 20 + (100 * by.y) / frame.height }
  await waitFor('the new place in the file', () => Math.abs(stored(1).position.x - moved.x) < 0.01 && Math.abs(stored(1).position.y - moved.y) < 0.01)
  // The click that ends a drag does not lead on to the box above.
  expect(await isSelected(1)).toBe(true)

  const handle = await application.placeOnScreen(page, `${boxOf(1)} [data-handle=right]`)
  // The target is the last column of the screen, which is 1280 pixels wide. The box has to stop at
  // the frame's border all the same, so that its place and width add up to 100.
  await screen.drag({ x: Math.round(handle.x), y: Math.round(handle.y) }, { x: 1279, y: Math.round(handle.y) })
  await waitFor('a box that ends with the frame', () => Math.abs(stored(1).position.x + stored(1).size.width - 100) < 1e-6)
  await waitFor('the same on the screen', async () => {
    const { left, right } = await paintedSides()
    // The left side must not have moved with the handle: it may differ by one and a half pixels
    // from the stored place, which is in percent and so divided by 100.
    return Math.abs(left - stored(1).position.x / 100) * frame.width <= 1.5 && right > 0.995
  })

  await screen.press('ctrl+z')
  // The first step back touches the size alone. The width is 30 again while the box stays where
  // the drag had put it, and the second step then restores the place exactly.
  await waitFor('the size before', () => Math.abs(stored(1).size.width - 30) < 0.01)
  expect(stored(1).position.x).toBeCloseTo(moved.x, 1)
  await screen.press('ctrl+z')
  await waitFor('the place before', () => stored(1).position.x === 20 && stored(1).position.y === 20)
})
test('pressing stacked boxes leads from one to the next, and the arrow keys move the chosen one', async () => {
  await application.click(page, boxOf(2))
  await waitFor('the one on top', () => isSelected(2))
  // Two presses, and no double click.
  await setTimeout(700)
  // The middle of the text lies at 25 and 30 %, which is inside the blur as well. The same point
  // thus hits both boxes, and the second press can lead to the lower one.
  await application.click(page, boxOf(2))
  await waitFor('the one beneath', () => isSelected(1))
  // A plain arrow moves the box by one percent and one with shift changes its size by as much: x
  // goes from 20 to 22, the height from 20 to 21.
  await screen.press('Right', 'Right', 'shift+Down')
  await waitFor('two steps and a larger box', () => Math.abs(stored(1).position.x - 22) < 0.2 && Math.abs(stored(1).size.height - 21) < 0.2)
})

test('a typed text is one step to take back', async () => {
  await select(2)
  await application.click(page, 'textarea')
  // The click puts the caret somewhere in the text, so it is sent to the end before typing.
  await screen.press('ctrl+End')
  await screen.type(' to self')
  await waitFor('the typed text', () => stored(2).content === 'Note to self')
  // One press has to take back all eight typed characters together, not the last one alone.
  await application.click(page, '[aria-label=Undo]')
  await waitFor('the text before', () => stored(2).content === 'Note')
})

test('who adds a text types it at once, and whoever clicks one goes on writing it', async () => {
  await application.click(page, '[aria-label="Add Layer"]')
  await application.click(page, '[role=menuitem]:has-text("Annotation")')
  // Each of these letters is a command elsewhere.
  await screen.type('Click here to zoom')
  // The new annotation is expected under the next id, annotation-3. It may not be in the file yet,
  // hence the optional access.
  await waitFor('the typed text', () => stored(3)?.content === 'Click here to zoom')
  // Still the one zoom of the project: none of the typed letters has added another as a command.
  expect((JSON.parse(readFileSync(project, 'utf8')) as { editor: { zoomRegions: unknown[] } }).editor.zoomRegions).toHaveLength(1)

  // Selecting another box first ends the selection of the new one, so that the double click meets
  // it unselected.
  await application.click(page, boxOf(2))
  const { x, y } = await application.placeOnScreen(page, boxOf(3))
  // Both clicks go out in a single call, 80 ms apart, so that they count as a double click however
  // long starting the tool takes.
  await screen.tell('xdotool', 'mousemove', String(Math.round(x)), String(Math.round(y)), 'click', '--repeat', '2', '--delay', '80', '1')
  await screen.type('Zoom')
  // The typed word replaces the old text instead of being added to it, so going on to write begins
  // with everything selected.
  await waitFor('the new words', () => stored(3).content === 'Zoom')
  await screen.press('Escape')
  // Without the pause the next click could count as the second half of a double click, and the
  // test would not show what one click does.
  await setTimeout(700)
  await application.click(page, boxOf(3))
  await screen.type('Cut')
  await waitFor('the words after one click', () => stored(3).content === 'Cut')
  await screen.press('Escape')
  await setTimeout(700)
  // A drag selects it, too, but means no writing: the letter stays a command.
  await application.click(page, boxOf(2))
  await screen.drag({ x, y }, { x: x + 20, y })
  // If the drag had started writing, both keys would go into the text and the annotation would
  // remain. As commands, Delete removes it from the file.
  await screen.press('m', 'Delete')
  await waitFor('its end', () => stored(3) === undefined)
})

test('every control changes the picture at once', async () => {
  const box = page.locator(boxOf(2))
  await select(2)
  const press = (name: string | RegExp) => page.getByRole('button', { name }).click()
  const choose = (name: string) => page.getByRole('radio', { name }).click()
  // Escape closes the colour picker, which could otherwise cover the control that comes next.
  const pick = async (button: RegExp, color: string) => {
    await press(button)
    await page.getByRole('radio', { name: color }).click()
    await page.keyboard.press('Escape')
  }
  // Twenty steps make a difference that a screenshot is sure to show better than a single one
  // would.
  const setSlider = async (name: RegExp) => {
    for (let step = 0; step < 20; step++) await page.getByRole('slider', { name }).press('ArrowRight')
  }
  const image = new PNG({ width: 30, height: 10 })
  image.data.fill(200)

  // The order matters, and an object keeps it for such keys: a tab comes before the controls that
  // exist under it, for example the arrow before its direction and the image before the upload.
  const controls: Readonly<Record<string, () => Promise<unknown>>> = {
    text: () => page.getByLabel('Text Content').fill('Another note'),
    size: async () => {
      await page.getByRole('combobox', { name: 'Size' }).click()
      await page.getByRole('option', { name: '56px' }).click()
    },
    bold: () => press('Toggle bold'),
    italic: () => press('Toggle italic'),
    underline: () => press('Toggle underline'),
    alignment: () => choose('Align left'),
    colour: () => pick(/^Text Color/, '#FF0000'),
    'typed colour': async () => {
      await press(/^Text Color/)
      await page.getByLabel('Hex code').fill('00aa88')
      await page.keyboard.press('Escape')
    },
    background: () => pick(/^Background/, '#FFD700'),
    arrow: () => page.getByRole('tab', { name: 'Arrow' }).click(),
    direction: () => choose('Arrow direction: up left'),
    stroke: () => setSlider(/^Stroke Width/),
    'arrow colour': () => pick(/^Arrow Color/, '#00FF00'),
    blur: () => page.getByRole('tab', { name: 'Blur' }).click(),
    strength: () => setSlider(/^Blur Strength/),
    cover: () => press('Black'),
    'custom cover': () => pick(/^Custom Color/, '#795548'),
    image: () => page.getByRole('tab', { name: 'Image' }).click(),
    upload: () => page.locator('input[type=file]').setInputFiles({ name: 'picture.png', mimeType: 'image/png', buffer: PNG.sync.write(image) }),
  }
  for (const [name, use] of Object.entries(controls)) {
    let before = await box.screenshot()
    // The old picture is taken as the receiver before the assignment replaces it, so two
    // successive screenshots are compared. Without this rest, a transition still running from the
    // control before would pass for an effect of the next one.
    await waitFor('a picture at rest', async () => before.equals((before = await box.screenshot())))
    await use()
    await waitFor(`another picture after: ${name}`, async () => !before.equals(await box.screenshot()))
  }

  // What it was before comes back with its type.
  await page.getByRole('tab', { name: 'Text' }).click()
  // This is the text filled in by the first control. It has outlasted the changes to arrow, blur
  // and image, and so has the uploaded picture checked below.
  expect(await page.getByLabel('Text Content').inputValue()).toBe('Another note')
  await page.getByRole('tab', { name: 'Image' }).click()
  await page.getByAltText('Uploaded annotation').waitFor()
  // The type is refused here before the content matters. The next file has an accepted type but no
  // picture inside, so it fails later and with another message.
  await page.locator('input[type=file]').setInputFiles({ name: 'drawing.svg', mimeType: 'image/svg+xml', buffer: Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>') })
  await page.getByText('Please upload a JPG, PNG, GIF, or WebP image file.').waitFor()
  await page.locator('input[type=file]').setInputFiles({ name: 'broken.png', mimeType: 'image/png', buffer: Buffer.from('no picture') })
  await page.getByText('Could not read that image').waitFor()
  await page.getByRole('tab', { name: 'Text' }).click()
})

test('a font of the web is declared by its address alone, and used from then on', async () => {
  const font = readFileSync(join(import.meta.dirname, '../node_modules/@fontsource-variable/inter/files/inter-latin-wght-normal.woff2'))
  const asked: string[] = []
  // Requests for stylesheets are answered here, so the test needs no network, and their addresses
  // are kept to be counted at the end.
  await page.route('https://fonts.googleapis.com/**', (route) => {
    asked.push(route.request().url())
    // Reading the parameter turns each plus sign into a space, so "Source+Sans+3" is compared as
    // "Source Sans 3".
    const family = new URL(route.request().url()).searchParams.get('family')
    // A stylesheet that declares nothing of the kind is no font.
    const css = family === 'Source Sans 3' ? `@font-face { font-family: '${family}'; src: url(data:font/woff2;base64,${font.toString('base64')}) }` : ''
    return route.fulfill({ contentType: 'text/css', body: css })
  })
  await select(2)
  await page.getByRole('button', { name: 'Add Google Font' }).click()
  const add = async (url: string) => {
    await page.getByLabel('Google Fonts Import URL').fill('')
    await page.getByLabel('Google Fonts Import URL').pressSequentially(url)
    await page.getByRole('button', { name: 'Add Font', exact: true }).click()
  }
  // The host merely begins like the one of the font service and belongs to another domain, so the
  // address is refused. The next one is valid but gets an empty stylesheet, which leads to the
  // other message.
  await add('https://fonts.googleapis.com.example.org/css2?family=Roboto')
  await page.getByText('Please enter a valid Google Fonts URL').waitFor()
  await add('https://fonts.googleapis.com/css2?family=No+Such+Font')
  await page.getByText('Failed to add font').waitFor()
  // With the name field emptied, the message still has to name the font after the family in the
  // address.
  await page.getByLabel('Display Name').fill('')
  // The watch starts before the font is added, since the message may be gone again by the time a
  // later look would begin.
  const added = await lookOutFor(page, 'Font "Source Sans 3" added successfully')
  // The extra parameter would close a CSS import and hide the page if it were taken over into a
  // stylesheet as it stands. The display of the body is checked for that below.
  await add('https://fonts.googleapis.com/css2?family=Source+Sans+3&x=");} body { display: none } /*')
  await added()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await waitFor('the font in the project', () => stored(2).style.fontFamily === 'Source Sans 3')
  expect(await page.evaluate(() => getComputedStyle(document.body).display)).not.toBe('none')
  // One request for each of the two families: after adding, using the font does not fetch the
  // stylesheet again.
  expect(asked.map((url) => new URL(url).searchParams.get('family'))).toEqual(['No Such Font', 'Source Sans 3'])
})

test('the selected one shows what it holds while the preview rests at another time', async () => {
  // The preview does not rest between 2500 and 3000 ms, so this box is absent until its region on
  // the timeline is clicked.
  expect(await page.locator(boxOf(0)).count()).toBe(0)
  await application.click(page, '[data-region=annotation-0]')
  await waitFor('its colour', async () => {
    const { x, y } = await application.placeOnScreen(page, boxOf(0))
    const [colour] = await screen.coloursAlong({ x: Math.round(x), y: Math.round(y) + 5, width: 1 })
    // The first digit of each channel decides: little red, much green and blue. "#2AE1F0" passes
    // as a shade of the cyan cover.
    return /^#[0-3].[d-f].[d-f].$/i.test(colour!)
  })
})

test('a blurred area goes where the hand moves it, also in a zoom, and then lies on the recording', async () => {
  // The blur begins at 2.5 s, so its row is empty at 2.25 s and the click moves the time instead
  // of selecting. That moment lies within the zoom.
  const free = await placeOnTimeline(application, page, 'row-annotation-0', 2.25)
  await screen.click(free.x, free.y)
  await waitFor('the zoom', async () => (await page.getByTestId('editor-playback-time').textContent())!.startsWith('0:02'))
  await application.click(page, '[data-region=annotation-0]')
  await page.locator(boxOf(0)).waitFor()
  const frame = (await page.getByTestId('preview-box').boundingBox())!
  const drag = async (x: number, y: number) => {
    const from = await application.placeOnScreen(page, boxOf(0))
    await screen.drag({ x: Math.round(from.x), y: Math.round(from.y) }, { x: Math.round(from.x) + x, y: Math.round(from.y) + y })
    await waitFor('the box where the hand has left it', async () => {
      const { x: nowX, y: nowY } = await application.placeOnScreen(page, boxOf(0))
      return Math.hypot(nowX - from.x - x, nowY - from.y - y) < 2
    })
  }
  // From here on it is the recording's picture that it lies on, which the zoom shows larger.
  await drag(-30, -20)
  // The mark appears after the box has been moved, so the stored place is read as one on the
  // recording from here on.
  await waitFor('the place on the recording', () => stored(0).onRecording)
  const before = stored(0)
  // The shown share of the frame divided by the stored share gives the enlargement. A box stored
  // with 20 % that fills 30 % of the frame yields 1.5.
  const scale = (await page.locator(boxOf(0)).boundingBox())!.width / frame.width / (before.size.width / 100)
  expect(scale).toBeGreaterThan(1.2)
  await drag(40, 10)
  // 4000 is the drag of 40 pixels times 100 for percent. With a frame of 800 pixels and a scale of
  // 1.5, the place on the recording changes by 3.33 and not by 5.
  await waitFor('the way on the recording', () => Math.abs(stored(0).position.x - before.position.x - 4000 / frame.width / scale) < 0.3)
  expect(stored(0).size.width).toBeCloseTo(before.size.width)

  const seen = (await page.locator(boxOf(0)).boundingBox())!
  await page.getByRole('tab', { name: 'Arrow' }).click()
  // An arrow is placed on the frame, so the stored numbers have to be converted when the type
  // changes. On the screen the box must stay where it was, within a pixel and a half.
  await waitFor('an arrow on the frame', () => stored(0).type === 'figure' && !stored(0).onRecording)
  const after = (await page.locator(boxOf(0)).boundingBox())!
  for (const key of ['x', 'y', 'width', 'height'] as const) expect(Math.abs(after[key] - seen[key])).toBeLessThan(1.5)
})
