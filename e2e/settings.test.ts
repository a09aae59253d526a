// The settings beside the preview, moved with a real mouse and reached with real keys.

import { execFile } from 'node:child_process'
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual, promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { EditorState } from '../pages/model/editor-state'
import { normalizeEditorState } from '../pages/model/normalize-editor-state'
import { makeUserDataDir, TestApplication } from './support/application'
import { writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'
import { placeOnTimeline } from './support/timeline-place'

const size = { width: 1280, height: 800 }
/**
 * One application and one editor page serve all the tests below, in the order they stand. Later
 * calls of open() drop their result, because the editor stays the same page and only its recording
 * changes.
 */
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page

const recording = (name: string) => join(userDataDir, 'recordings', `recording-${name}.mp4`)

/**
 * Four seconds at ten frames a second. Size, rate and length are appended with a colon, so the
 * picture must already carry an option of its own, as color=0x907060 does. Arguments for sound
 * come after the video input and form a second one.
 */
const makeFilm = (file: string, picture = 'color=0x907060', sound: string[] = []) =>
  promisify(execFile)('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', `${picture}:s=640x360:r=10:d=4`, ...sound, '-pix_fmt', 'yuv420p', file])

/** In the middle of the picture, where a change is looked for. */
const spoken = {
  autoCaptions: [{ id: 'caption-1', startMs: 0, endMs: 2000, text: 'Some words of a sentence that is longer than one row, '.repeat(6) }],
  autoCaptionSettings: { enabled: true, animationStyle: 'none', bottomOffset: 30 },
}

beforeAll(async () => {
  // Recordings, cursor track and project all have to lie on disk before the application opens the
  // first recording.
  userDataDir = makeUserDataDir()
  mkdirSync(join(userDataDir, 'recordings'))
  const [first, next, webcam] = ['1700000000001', '1700000000002', '1700000000001-webcam'].map(recording) as [string, string, string]
  screen = await TestScreen.open(size)
  await Promise.all([makeFilm(first), makeFilm(next), makeFilm(webcam, 'smptebars=sar=1')])
  // It clicks once on its way.
  const samples = Array.from({ length: 60 }, (_, index) => ({
    timeMs: index * 33, cx: 0.3 + index * 0.008, cy: 0.5, interactionType: index === 4 ? 'click' : 'move', cursorType: 'arrow',
  }))
  // The sample with index 4 is the click, at 4 × 33 = 132 ms and 0.332 of the width. The last one
  // is at 1947 ms, so the pointer moves through about the first half of the film.
  writeFileSync(`${first}.cursor.json`, JSON.stringify({ version: 2, samples }))
  // The captions cover the first two seconds and the webcam is on, so a change to either can be
  // seen in the picture while the playhead stands near the click.
  writeProject(`${first}.project.json`, first, { webcam: { enabled: true, sourcePath: webcam }, ...spoken })
  application = await TestApplication.start({ screen, userDataDir })
  page = await open(first, await application.page('home'))
})
// The guards let this run when the setup broke off halfway, so that its own error is the one
// reported.
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

async function open(path: string, from: Page): Promise<Page> {
  await from.evaluate(async (video) => {
    // The preview on the page may still be that of the previous recording and already be ready.
    // The mark sets it apart, so that the wait below is met only by a preview drawn afterwards.
    document.querySelector('[data-ready]')?.setAttribute('data-before', '')
    // The path is awaited before the switch, since the editor has to find the new recording when
    // it opens. The switch itself is left unawaited, so evaluate does not depend on its answer.
    await window.appApi!.setCurrentVideoPath(video)
    void window.appApi!.switchToEditor()
  }, path)
  const editor = await application.page('editor')
  await waitFor('the preview', () => editor.locator('[data-ready=true]:not([data-before])').count())
  await application.seen(editor)
  return editor
}

/** What the project beside a recording holds. */
const stored = (name: string) =>
  (JSON.parse(readFileSync(`${recording(name)}.project.json`, 'utf8')) as { editor: EditorState }).editor

/** Puts the playhead shortly after the click, where all there is to set can be seen. */
async function showClick(): Promise<void> {
  // The place across comes from the clip row and the height from the track header, so the press
  // lands beside the clip's own row and moves the playhead.
  const { x } = await placeOnTimeline(application, page, 'row-clip', 0.4)
  const { y } = await application.placeOnScreen(page, '[data-track-header]')
  await screen.click(x, y)
}

/** Equal as long as nothing that is drawn has changed. */
async function previewPicture(): Promise<string> {
  // The place is the middle of the preview, so half its size is taken off to find the corner: a
  // middle at 500 and a width of 301 give 349.5, rounded up to 350.
  const { x, y } = await application.placeOnScreen(page, '[data-ready=true]')
  const { width, height } = (await page.locator('[data-ready=true]').boundingBox())!
  const at = `${screen.display}+${Math.ceil(x - width / 2)},${Math.ceil(y - height / 2)}`
  // One frame is grabbed from the screen and only its MD5 is returned, so pictures are compared as
  // short strings. The pointer is left out, as it would otherwise count as a change.
  return screen.tell('ffmpeg', '-loglevel', 'error', '-f', 'x11grab', '-draw_mouse', '0', '-video_size', `${Math.floor(width)}x${Math.floor(height)}`, '-i', at, '-frames:v', '1', '-f', 'md5', '-')
}

/**
 * Shows that something in the preview has changed, not what. The picture must therefore rest
 * first, or any movement already going on would pass for the effect of the action.
 */
async function changesPicture(what: string, action: () => Promise<void>): Promise<void> {
  const before = await waitFor('a picture that rests', async () => {
    const picture = await previewPicture()
    // Gives the hash once two grabs in a row agree and false until then, which makes waitFor try
    // again. That hash is what the picture is compared with after the action.
    return picture === (await previewPicture()) && picture
  })
  await action()
  await waitFor(`the picture to follow ${what}`, async () => (await previewPicture()) !== before)
}

/** Drags a slider from its middle to a share of its length. */
async function dragSlider(name: string, share: number): Promise<void> {
  const slider = page.getByRole('slider', { name, exact: true })
  // The mouse is real, so the slider has to be in sight before its place on the screen is taken.
  await slider.scrollIntoViewIfNeeded()
  const middle = await application.placeOnScreen(page, `[role=slider][aria-label="${name}"]`)
  const { width } = (await slider.boundingBox())!
  // All steps go into one xdotool call, with a short rest before the button is released. For a
  // width of 200 and a share of 0.75 the pointer moves by 0.25 × 200 = 50 pixels; the double dash
  // keeps a negative distance from being read as an option.
  await screen.tell(
    'xdotool', 'mousemove', String(Math.round(middle.x)), String(Math.round(middle.y)), 'mousedown', '1',
    'mousemove_relative', '--', String(Math.round((share - 0.5) * width)), '0', 'sleep', '0.03', 'mouseup', '1',
  )
}

/**
 * The expected values in the table below hold for this share alone, so the two can only be changed
 * together.
 */
const share = 0.75
/** A picture that stands still has none of these. */
const shownInMotion = ['Cursor Motion Blur', 'Cursor Sway']
/** By section: each slider, where its value is kept, and what it is at three quarters. */
const sliders: Readonly<Record<string, readonly (readonly [label: string, read: (state: EditorState) => number | undefined, value: number])[]>> = {
  scene: [
    ['Padding', ({ padding }) => padding.left, 75],
    ['Background Blur', ({ backgroundBlur }) => backgroundBlur, 6],
    ['Shadow', ({ shadowIntensity }) => shadowIntensity, 0.75],
    ['Radius', ({ borderRadius }) => borderRadius, 150],
  ],
  cursor: [
    ['Cursor Size', ({ cursorSize }) => cursorSize, 7.6],
    ['Cursor Motion Blur', ({ cursorMotionBlur }) => cursorMotionBlur, 1.5],
    ['Cursor Sway', ({ cursorSway }) => cursorSway, 1.5],
    ['Cursor Click Bounce', ({ cursorClickBounce }) => cursorClickBounce, 3.75],
    ['Bounce Speed', ({ cursorClickBounceDuration }) => cursorClickBounceDuration, 390],
  ],
  webcam: [
    ['Webcam Size', ({ webcam }) => webcam.size, 77.5],
    ['Webcam Roundness', ({ webcam }) => webcam.cornerRadius, 120],
    ['Webcam Shadow', ({ webcam }) => webcam.shadow, 0.75],
    ['Margin', ({ webcam }) => webcam.margin, 72],
  ],
  captions: [
    ['Font Size', ({ autoCaptionSettings }) => autoCaptionSettings.fontSize, 58],
    ['Rows', ({ autoCaptionSettings }) => autoCaptionSettings.maxRows, 3],
    ['Bottom Offset', ({ autoCaptionSettings }) => autoCaptionSettings.bottomOffset, 22.5],
    ['Max Width', ({ autoCaptionSettings }) => autoCaptionSettings.maxWidth, 81],
    ['Box Radius', ({ autoCaptionSettings }) => autoCaptionSettings.boxRadius, 30],
    ['Background Opacity', ({ autoCaptionSettings }) => autoCaptionSettings.backgroundOpacity, 0.75],
  ],
  effects: [
    ['Brightness', ({ clipRegions }) => clipRegions[0]?.effect?.brightness, 0.5],
    ['Contrast', ({ clipRegions }) => clipRegions[0]?.effect?.contrast, 0.5],
    ['Saturation', ({ clipRegions }) => clipRegions[0]?.effect?.saturation, 0.5],
    ['Blur', ({ clipRegions }) => clipRegions[0]?.effect?.blur, 0.75],
  ],
}

/** The sliders whose value is not within two steps of a pixel of the one that was chosen. */
const astray = (state: EditorState, chosen: (typeof sliders)[string]) =>
  chosen.flatMap(([label, read, value]) => (Math.abs((read(state) ?? 0) - value) <= Math.max(0.06, value * 0.03) ? [] : [`${label}: ${read(state)}`]))

describe('each slider changes its own setting', () => {
  beforeAll(showClick)

  test.each(Object.entries(sliders))('in the picture at once and in the project: %s', async (section, ofSection) => {
    await application.click(page, `[data-testid=rail-section-${section}]`)
    await page.getByRole('slider', { name: ofSection[0]![0], exact: true }).waitFor()
    for (const [label] of ofSection) {
      const drag = () => dragSlider(label, share)
      // For the sliders that only show in motion, waiting for a changed picture would never end,
      // so they are judged by the project alone.
      await (shownInMotion.includes(label) ? drag() : changesPicture(label, drag))
    }
    // The project is written some time after a drag. Waiting for the last slider is enough, and
    // the full check after it names each one that is wrong, including an earlier value lost to a
    // later drag.
    await waitFor('the last change in the project', () => astray(stored('1700000000001'), ofSection.slice(-1)).length === 0)
    expect(astray(stored('1700000000001'), ofSection)).toEqual([])
  })

  test('and all of them for the next recording', async () => {
    // Effects belong to a clip and captions to what is said in one recording, so these two
    // sections are left out of what the next recording must take over.
    const { effects: _effects, captions: _captions, ...kept } = sliders
    const all = Object.values(sliders).flat()
    // The earlier sections must still hold after all the others have been moved, which the check
    // inside each section cannot tell.
    expect(astray(stored('1700000000001'), all)).toEqual([])
    await open(recording('1700000000002'), page)
    await waitFor('the next project', () => stored('1700000000002'))
    expect(astray(stored('1700000000002'), Object.values(kept).flat())).toEqual([])
  })
})

/**
 * What it returns is compared by deep equality, so one choice can check two settings at once by
 * giving them as an array.
 */
type Read = (state: EditorState) => unknown
/**
 * One row of the table: what to press, where the project keeps the outcome, and which further
 * checks apply. A row that presses nothing can have neither shows nor isStep, because both need
 * the last control pressed.
 */
interface Choice {
  /** What is pressed, one after the other; nothing where an earlier section has made the choice. */
  press: readonly string[]
  read: Read
  value: unknown
  /** Seen in the picture shortly after the click. */
  shows?: boolean
  /** No Reset covers it. */
  stays?: boolean
  /** Undo takes it back; looks are not among its steps. */
  isStep?: boolean
}

const radio = (name: string) => `role=radio[name="${name}"]`
const toggle = (name: string) => `role=switch[name="${name}"]`
/** Pressed in its middle. */
const slider = (name: string) => `role=slider[name="${name}"]`
/**
 * The stored value is the button's name with its space made a hyphen, as in "top left" and
 * "top-left"; "center" stays as it is.
 */
const webcamPlace = (name: string): Choice => ({
  press: [`role=button[name="${name}"]`], read: ({ webcam }) => webcam.positionPreset, value: name.replace(' ', '-'), shows: true,
})

/** By what opens the section: everything in it that is no slider. */
const choices: Readonly<Record<string, readonly Choice[]>> = {
  '[data-testid=rail-section-scene]': [
    { press: ['role=tab[name="Color"]', radio('Color #00FF00')], read: ({ wallpaper }) => wallpaper, value: '#00FF00', shows: true },
    { press: ['role=tab[name="Gradient"]', radio('Gradient 2')], read: ({ wallpaper }) => wallpaper, value: 'linear-gradient(120deg, #d4fc79 0%, #96e6a1 100%)', shows: true },
    { press: ['role=tab[name="Image"]', radio('Tahoe Dark')], read: ({ wallpaper }) => wallpaper, value: '/wallpapers/tahoe-dark.jpg', shows: true },
    { press: ['role=button[name="Advanced"]'], read: ({ padding }) => padding.linked, value: false },
    { press: [toggle('Remove background')], read: ({ aspectRatio, padding }) => [aspectRatio, padding.top], value: ['native', 0], shows: true },
  ],
  '[data-testid=rail-section-cursor]': [
    { press: [radio('Dot')], read: ({ cursorStyle }) => cursorStyle, value: 'dot', shows: true },
    { press: [radio('Spotlight')], read: ({ cursorClickEffect }) => cursorClickEffect, value: 'spotlight', shows: true },
    { press: [radio('Echo')], read: ({ cursorClickEffect }) => cursorClickEffect, value: 'echo', shows: true },
    { press: [radio('Ripple')], read: ({ cursorClickEffect }) => cursorClickEffect, value: 'ripple', shows: true },
    { press: ['role=button[name="Advanced"]', radio('Effect color #EF4444')], read: ({ cursorClickEffectColor }) => cursorClickEffectColor, value: '#EF4444', shows: true },
    { press: [slider('Effect Size')], read: ({ cursorClickEffectScale }) => cursorClickEffectScale, value: 1.25, shows: true },
    { press: [slider('Effect Opacity')], read: ({ cursorClickEffectOpacity }) => cursorClickEffectOpacity, value: 0.5, shows: true },
    { press: [slider('Effect Duration')], read: ({ cursorClickEffectDurationMs }) => cursorClickEffectDurationMs, value: 660, shows: true },
    { press: [toggle('Loop cursor')], read: ({ loopCursor }) => loopCursor, value: true },
    { press: [toggle('Show Cursor')], read: ({ showCursor }) => showCursor, value: false, shows: true },
  ],
  '[data-testid=rail-section-webcam]': [
    { press: [toggle('Mirror webcam')], read: ({ webcam }) => webcam.mirror, value: false, shows: true },
    { press: [toggle('Webcam Reacts To Zoom')], read: ({ webcam }) => webcam.reactToZoom, value: false },
    ...['top left', 'top center', 'top right', 'center left', 'center', 'center right', 'bottom left', 'bottom center', 'bottom right'].map(webcamPlace),
    { press: [toggle('Custom position')], read: ({ webcam }) => webcam.positionPreset, value: 'custom' },
    { press: [slider('Horizontal')], read: ({ webcam }) => webcam.positionX, value: 0.5, shows: true },
    { press: [slider('Vertical')], read: ({ webcam }) => webcam.positionY, value: 0.5, shows: true },
    { press: [toggle('Show')], read: ({ webcam }) => webcam.enabled, value: false, shows: true, stays: true },
  ],
  '[data-testid=rail-section-effects]': [
    { press: [radio('Sepia')], read: ({ clipRegions }) => clipRegions[0]?.effect?.preset, value: 'sepia', shows: true, isStep: true },
    { press: [radio('Fade black'), slider('Duration')], read: ({ clipTransitions: [first] }) => [first?.kind, first?.durationMs], value: ['fade-black', 1100], shows: true, stays: true, isStep: true },
  ],
  '[data-testid=rail-section-settings]': [
    { press: [toggle('Connect Zooms')], read: ({ connectZooms }) => connectZooms, value: false, stays: true },
    { press: ['role=button[name=/^Smooth/]'], read: ({ zoomInDurationMs }) => zoomInDurationMs, value: 1522.575, stays: true },
  ],
  '[data-kind=zoom]': [
    // The first press brings the zoom into the picture.
    { press: [radio('2.2×'), radio('1.25×')], read: ({ zoomRegions }) => zoomRegions[0]!.depth, value: 1, shows: true, isStep: true },
    { press: [radio('5×')], read: ({ zoomRegions }) => zoomRegions[0]!.depth, value: 6, shows: true, isStep: true },
    { press: [radio('Manual')], read: ({ zoomRegions }) => zoomRegions[0]!.mode, value: 'manual', stays: true, isStep: true },
    { press: [radio('3.5×')], read: ({ zoomRegions }) => zoomRegions[0]!.depth, value: 5, stays: true, isStep: true },
    { press: [toggle('Classic Animation')], read: ({ zoomClassicMode }) => zoomClassicMode, value: true },
    // Chosen among the settings, and reset here.
    { press: [], read: ({ zoomInDurationMs }) => zoomInDurationMs, value: 1522.575 },
  ],
  '[data-kind=audio]': [
    { press: [toggle('Normalize')], read: ({ audioRegions }) => audioRegions[0]!.normalize, value: true, isStep: true },
    { press: [slider('Volume')], read: ({ audioRegions }) => audioRegions[0]!.volume, value: 0.5, isStep: true },
  ],
  '[data-kind=clip]': [
    { press: [toggle('Mute')], read: ({ clipRegions }) => clipRegions[0]!.muted, value: true, stays: true, isStep: true },
    { press: [toggle('Separate clip from audio')], read: ({ clipRegions }) => clipRegions[0]!.showSourceAudio, value: true, stays: true, isStep: true },
    { press: [slider('Volume')], read: ({ sourceAudioTrackSettingsByClip: settings }) => Object.values(settings)[0]?.mixed?.volume ?? 1, value: 0.5 },
    { press: [toggle('Normalize')], read: ({ sourceAudioTrackSettingsByClip: settings }) => Object.values(settings)[0]?.mixed?.normalize ?? false, value: true },
    { press: [radio('2×')], read: ({ clipRegions }) => clipRegions[0]!.speed, value: 2, stays: true, isStep: true },
  ],
}

/** One key takes back what was just chosen, and one more brings it again. */
async function undoesAndRedoes(control: string): Promise<void> {
  // Radios and switches answer with their checked state, sliders have none and answer with their
  // number. One reading thus serves every kind of control in the table.
  const shown = () => page.locator(control).first().evaluate((element) => element.ariaChecked ?? element.ariaValueNow)
  // Taken before the undo, as it is both what must go away and what must come back. It relies on
  // press() having waited until the page received the click.
  const chosen = await shown()
  await screen.press('ctrl+z')
  await waitFor(`${control} to be taken back`, async () => (await shown()) !== chosen)
  await screen.press('ctrl+shift+z')
  await waitFor(`${control} to come again`, async () => (await shown()) === chosen)
}

describe('every choice is kept in the project as it is made, and Reset brings back what was opened', () => {
  const name = '1700000000003'
  let opened: EditorState
  beforeAll(async () => {
    // Normalized so that every setting has a value, even those not given here. What Reset should
    // bring back is later read from this same object.
    opened = normalizeEditorState({
      zoomRegions: [{ id: 'zoom-1', startMs: 2500, endMs: 3500, depth: 2, focus: { cx: 0.5, cy: 0.5 } }],
      audioRegions: [{ id: 'audio-1', startMs: 0, endMs: 1500, audioPath: recording(name) }],
      webcam: { enabled: true, sourcePath: recording(`${name}-webcam`) },
    })
    // Unlike the other films this one has a tone for its four seconds, which gives the clip sound
    // of its own to mute, separate and normalize.
    await makeFilm(recording(name), undefined, ['-f', 'lavfi', '-i', 'sine=d=4'])
    writeProject(`${recording(name)}.project.json`, recording(name), opened)
    // The cursor track is that of the first recording, so the click is at the same moment and
    // showClick() fits here too.
    copyFileSync(`${recording('1700000000001')}.cursor.json`, `${recording(name)}.cursor.json`)
    copyFileSync(recording('1700000000001-webcam'), recording(`${name}-webcam`))
    await open(recording(name), page)
    await showClick()
  })

  /** Done once the page has heard of it: what is read from a control then is what was chosen. */
  const press = async (control: string) => {
    await page.locator(control).first().scrollIntoViewIfNeeded()
    // The promise is wrapped in an object because evaluateHandle would wait for a bare one, and
    // the click that settles it comes only afterwards. Listening on the window in the capture
    // phase hears the release even if a control stops the event.
    const heard = await page.evaluateHandle(() => ({ press: new Promise((done) => window.addEventListener('pointerup', done, { capture: true, once: true })) }))
    await application.click(page, control)
    await heard.evaluate(async ({ press }) => void (await press))
  }
  // Every pair must hold in the same round. The project is read anew for each of them, so a late
  // write is picked up at the next try.
  const inProject = (what: string, expected: readonly (readonly [Read, unknown])[]) =>
    waitFor(what, () => expected.every(([read, value]) => isDeepStrictEqual(read(stored(name)), value)))

  // The sections run in the order of the table and build on each other: the zoom section expects
  // the duration chosen under settings. The first row of a section must press something, since its
  // first control shows that the section is open.
  test.each(Object.entries(choices))('%s', async (section, ofSection) => {
    await application.click(page, section)
    // The section before it leaves first.
    await page.locator(ofSection[0]!.press[0]!).waitFor()
    for (const { press: controls, shows, isStep } of ofSection) {
      const choose = async () => {
        for (const control of controls) await press(control)
      }
      // All presses of a row count as one action, so opening a tab and choosing a colour in it are
      // followed by one look at the picture.
      await (shows ? changesPicture(controls.at(-1)!, choose) : choose())
      if (isStep) await undoesAndRedoes(controls.at(-1)!)
    }
    // Later choices of one setting take the place of earlier ones.
    const last = ofSection.filter(({ read }, place) => !ofSection.slice(place + 1).some((later) => String(later.read) === String(read)))
    // Two rows are taken for the same setting when the source text of their read functions is
    // equal, so they must be spelled alike. Of the three wallpapers only the last,
    // /wallpapers/tahoe-dark.jpg, is expected here.
    await inProject('all choices', last.map(({ read, value }) => [read, value]))

    const reset = 'role=button[name="Reset"]'
    // Goes from the last button to the first, for three of them nth=2, 1 and 0, so the numbers
    // still to come hold even if a pressed button disappears. Without any Reset nothing is
    // pressed.
    for (let left = await page.locator(reset).count(); left > 0; left -= 1) await press(`${reset} >> nth=${left - 1}`)
    // Rows marked as staying keep the chosen value, which also shows that Reset does not reach
    // beyond its own settings. The others must be back at what was opened.
    await inProject('what Reset leaves', last.map(({ read, value, stays }) => [read, stays ? value : read(opened)]))
  })
})

test('by keyboard every control of the header and the settings can be reached; a press in the timeline leaves Tab to the picture', async () => {
  const pressUntil = (key: string, name: string) => application.focusByKey(page, key, name)
  await application.click(page, '[data-testid=rail-section-scene]')
  await application.click(page, '[data-item-kind=clip]')
  // After a press in the timeline Tab must not move the focus to a control, so the body is still
  // the active element. F6 is then what leads into the header.
  await application.pressHeard(page, 'Tab')
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true)
  await screen.press('F6')
  // Each call goes on from where the one before left the focus, so the order of these lines is
  // part of what is tested.
  await pressUntil('Tab', 'Export')
  await pressUntil('Tab', 'Back to Home')
  await pressUntil('shift+Tab', 'Open presets')
  await screen.press('F6')
  await pressUntil('Tab', 'Delete Clip')
  await pressUntil('Tab', 'Scene')
})

test('by keyboard alone a background is chosen, the picture cropped and a zoom made deeper', async () => {
  const focus = (key: string, name: string) => application.focusByKey(page, key, name)
  const name = '1700000000004'
  // There is no project beside this film, so whatever is read below was written by the editor
  // itself.
  await makeFilm(recording(name))
  const inProject = (what: string, holds: (state: EditorState) => boolean) => waitFor(what, () => holds(stored(name)))
  await open(recording(name), page)

  await focus('F6', 'Scene')
  await screen.press('Return')
  await focus('Tab', 'Image')
  await focus('Right', 'Color')
  await focus('Tab', 'Color #FF0000')
  await focus('Right', 'Color #FFD700')
  await screen.press('Return')
  await inProject('the background', ({ wallpaper }) => wallpaper === '#FFD700')

  await focus('F6', 'Aspect ratio: 16:9')
  await focus('Right', 'Crop Video')
  await screen.press('Return')
  await focus('Tab', 'Bottom')
  // Up on the bottom edge makes the picture lower. The crop's height is a share of the whole, so
  // any value below 1 shows that it was cropped.
  await screen.press('Up', 'Up')
  await focus('Tab', 'Done')
  await screen.press('Return')
  await inProject('the crop', ({ cropRegion }) => cropRegion.height < 1)

  await focus('F6', 'Add background music')
  // The focus is taken to the timeline first, and the key then adds the zoom that the following
  // steps make deeper.
  await screen.press('z')
  await focus('F6', 'Scene')
  await focus('Tab', 'Auto')
  await screen.press('Tab')
  await focus('Right', '5×')
  await screen.press('Return')
  // The depth is kept as a step and not as the factor shown: 5× is stored as 6, as in the table of
  // choices.
  await inProject('the depth', ({ zoomRegions }) => zoomRegions.some(({ depth }) => depth === 6))

  // The playhead, a cut, and the zoom that lies on the timeline.
  await focus('F6', 'Add background music')
  await focus('Tab', 'Playhead')
  await screen.press('shift+Right', 'c')
  await inProject('the cut', ({ clipRegions }) => clipRegions.length === 2)
  // Only the beginning of the label is known here, so the whole of it is read from the page to
  // find the zoom by Tab and to see it selected.
  const zoom = await page.getByRole('button', { name: /^Zoom 5×/ }).getAttribute('aria-label')
  await focus('Tab', zoom!)
  await screen.press('Return')
  await waitFor('the selected zoom', () => page.getByRole('button', { name: zoom!, pressed: true }).count())
  await screen.press('Delete')
  await inProject('no zoom', ({ zoomRegions }) => zoomRegions.length === 0)

  // However long a key is held, one step takes back what it did.
  await focus('F6', 'Scene')
  await focus('Down', 'Effects')
  await screen.press('Return')
  await focus('Tab', 'Brightness')
  // Read from whatever has the focus, so the focus has to stay on the slider until the end of the
  // test.
  const brightness = () => page.evaluate(() => document.activeElement!.ariaValueText)
  const before = await brightness()
  // Repeated downs without an up are what a held key sends: one press and three repeats. A single
  // undo must then go back over all four to the value from before.
  for (let held = 0; held < 4; held += 1) await page.keyboard.down('ArrowRight')
  await page.keyboard.up('ArrowRight')
  expect(await brightness()).not.toBe(before)
  await screen.press('ctrl+z')
  await waitFor('the brightness before', async () => (await brightness()) === before)
})

test('every section stays in sight when the timeline takes a third of the window', async () => {
  const from = await application.placeOnScreen(page, '[aria-label="Resize timeline"]')
  // The edge is dragged to 1600 / 3, about 533 of 800 pixels, which leaves the lowest third to the
  // timeline.
  await screen.drag(from, { x: from.x, y: (size.height * 2) / 3 })
  const rail = page.getByRole('toolbar', { name: 'Settings' })
  await waitFor('the taller timeline', () => rail.evaluate(({ clientHeight }) => clientHeight < 9 * 56))
  // A difference of 0 means nothing in the rail has to be scrolled to. The wait before it makes
  // sure that the rail has already shrunk below 504 pixels.
  expect(await rail.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(0)
})

// Has to stay the last test, because the ones above find their controls by English names.
test('theme and language change at once, and hold in the next window', async () => {
  const look = (from: Page) => from.evaluate(() => [document.documentElement.dataset.theme, document.documentElement.lang])
  await application.click(page, '[data-testid=rail-section-settings]')
  await page.locator(radio('Dark')).waitFor()
  // The present theme is read first and the other one chosen, so there is a real change whichever
  // the application started with.
  const [theme] = await look(page)
  await application.click(page, radio(theme === 'dark' ? 'Light' : 'Dark'))
  await application.click(page, 'role=combobox[name="Language"]')
  await application.click(page, 'role=option[name="Français"]')
  const chosen = [theme === 'dark' ? 'light' : 'dark', 'fr']
  await waitFor('the choice', async () => isDeepStrictEqual(await look(page), chosen))
  // The button is looked for by its French name, so it is found only if the language has changed
  // in the open window.
  await application.click(page, 'role=button[name="Retour à l’accueil"]')
  const home = await application.page('home')
  await waitFor('the same at Home', async () => isDeepStrictEqual(await look(home), chosen))
})
