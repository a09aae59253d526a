// The settings beside the preview, moved with a real mouse and reached with real keys.

import { execFile } from 'node:child_process'
import { copyFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual, promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorState } from '../pages/model/editor-state'
import { normalizeEditorState } from '../pages/model/normalize-editor-state'
import { makeUserDataDir, TestApplication } from './support/application'
import { TestScreen, waitFor } from './support/screen'

const size = { width: 1280, height: 800 }
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page

const recording = (name: string) => join(userDataDir, 'recordings', `recording-${name}.mp4`)

const makeFilm = (file: string, colour: string, sound: string[] = []) =>
  promisify(execFile)('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', `color=${colour}:s=640x360:r=10:d=2`, ...sound, '-pix_fmt', 'yuv420p', file])

/** In the middle of the picture, where a change is looked for. */
const spoken = {
  autoCaptions: [{ id: 'caption-1', startMs: 0, endMs: 2000, text: 'Some words' }],
  autoCaptionSettings: { enabled: true, animationStyle: 'none', bottomOffset: 30 },
}

beforeAll(async () => {
  userDataDir = makeUserDataDir()
  mkdirSync(join(userDataDir, 'recordings'))
  const [first, next, webcam] = ['1700000000001', '1700000000002', '1700000000001-webcam'].map(recording) as [string, string, string]
  screen = await TestScreen.open(size)
  await Promise.all([makeFilm(first, '0x808080'), makeFilm(next, '0x808080'), makeFilm(webcam, '0x20a040')])
  const samples = Array.from({ length: 60 }, (_, index) => ({ timeMs: index * 33, cx: 0.5, cy: 0.5, interactionType: 'move', cursorType: 'arrow' }))
  writeFileSync(`${first}.cursor.json`, JSON.stringify({ version: 2, samples }))
  writeFileSync(`${first}.project.json`, JSON.stringify({ version: 1, videoPath: first, editor: { webcam: { enabled: true, sourcePath: webcam }, ...spoken } }))
  application = await TestApplication.start({ screen, userDataDir })
  page = await open(first, await application.page('home'))
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) rmSync(userDataDir, { recursive: true, force: true })
})

async function open(path: string, from: Page): Promise<Page> {
  await from.evaluate(async (video) => {
    await window.appApi!.setCurrentVideoPath(video)
    void window.appApi!.switchToEditor()
  }, path)
  const editor = await application.page('editor')
  await waitFor('the preview', () => editor.locator('[data-ready=true]').count(), { timeoutMs: 30_000 })
  return editor
}

/** What the project beside a recording holds. */
const stored = (name: string) =>
  (JSON.parse(readFileSync(`${recording(name)}.project.json`, 'utf8')) as { editor: EditorState }).editor

/** Equal as long as nothing that is drawn has changed. */
async function previewPicture(): Promise<string> {
  const { x, y } = await application.placeOnScreen(page, '[data-ready=true]')
  const { width, height } = (await page.locator('[data-ready=true]').boundingBox())!
  const at = `${screen.display}+${Math.ceil(x - width / 2)},${Math.ceil(y - height / 2)}`
  return screen.tell('ffmpeg', '-loglevel', 'error', '-f', 'x11grab', '-draw_mouse', '0', '-video_size', `${Math.floor(width)}x${Math.floor(height)}`, '-i', at, '-frames:v', '1', '-f', 'md5', '-')
}

async function changesPicture(what: string, action: () => Promise<void>): Promise<void> {
  const before = await waitFor('a picture that rests', async () => {
    const picture = await previewPicture()
    return picture === (await previewPicture()) && picture
  })
  await action()
  await waitFor(`the picture to follow ${what}`, async () => (await previewPicture()) !== before)
}

/** Drags a slider from its middle to a share of its length. */
async function dragSlider(name: string, share: number): Promise<void> {
  const slider = page.getByRole('slider', { name, exact: true })
  await slider.scrollIntoViewIfNeeded()
  const middle = await application.placeOnScreen(page, `[role=slider][aria-label="${name}"]`)
  const { width } = (await slider.boundingBox())!
  await screen.tell(
    'xdotool', 'mousemove', String(Math.round(middle.x)), String(Math.round(middle.y)), 'mousedown', '1',
    'mousemove_relative', '--', String(Math.round((share - 0.5) * width)), '0', 'sleep', '0.03', 'mouseup', '1',
  )
}

const share = 0.75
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

test('each slider changes its own setting: in the picture at once, in the project, and for the next recording', async () => {
  for (const [section, [first, ...others]] of Object.entries(sliders)) {
    await application.click(page, `[data-testid=rail-section-${section}]`)
    await page.getByRole('slider', { name: first![0], exact: true }).waitFor()
    await changesPicture(first![0], () => dragSlider(first![0], share))
    for (const [label] of others) await dragSlider(label, share)
  }

  const all = Object.values(sliders).flat()
  /** The sliders whose value is not within two steps of a pixel of the one that was chosen. */
  const astray = (state: EditorState, chosen: typeof all) =>
    chosen.flatMap(([label, read, value]) => (Math.abs((read(state) ?? 0) - value) <= Math.max(0.06, value * 0.03) ? [] : [`${label}: ${read(state)}`]))
  await waitFor('the last change in the project', () => astray(stored('1700000000001'), all.slice(-1)).length === 0)
  expect(astray(stored('1700000000001'), all)).toEqual([])

  await open(recording('1700000000002'), page)
  await waitFor('the next project', () => stored('1700000000002'))
  expect(astray(stored('1700000000002'), all.filter(([label]) => ![...sliders.effects!, ...sliders.captions!].some(([name]) => name === label)))).toEqual([])
})

type Read = (state: EditorState) => unknown
interface Choice {
  /** What is pressed, one after the other. */
  press: readonly string[]
  read: Read
  value: unknown
  /** Seen in the picture at the beginning of the recording. */
  shows?: boolean
  /** No Reset covers it. */
  stays?: boolean
}

const radio = (name: string) => `role=radio[name="${name}"]`
const toggle = (name: string) => `role=switch[name="${name}"]`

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
    { press: [radio('Ripple')], read: ({ cursorClickEffect }) => cursorClickEffect, value: 'ripple' },
    { press: ['role=button[name="Advanced"]', radio('Effect color #EF4444')], read: ({ cursorClickEffectColor }) => cursorClickEffectColor, value: '#EF4444' },
    { press: [toggle('Loop cursor')], read: ({ loopCursor }) => loopCursor, value: true },
    { press: [toggle('Show Cursor')], read: ({ showCursor }) => showCursor, value: false, shows: true },
  ],
  '[data-testid=rail-section-effects]': [
    { press: [radio('Sepia')], read: ({ clipRegions }) => clipRegions[0]?.effect?.preset, value: 'sepia', shows: true },
    { press: [radio('Fade black')], read: ({ clipTransitions }) => clipTransitions[0]?.kind, value: 'fade-black', shows: true, stays: true },
  ],
  '[data-testid=rail-section-settings]': [
    { press: [toggle('Connect Zooms')], read: ({ connectZooms }) => connectZooms, value: false, stays: true },
    { press: ['role=button[name=/^Smooth/]'], read: ({ zoomInDurationMs }) => zoomInDurationMs, value: 1522.575 },
  ],
  '[data-kind=zoom]': [
    { press: [radio('Manual')], read: ({ zoomRegions }) => zoomRegions[0]!.mode, value: 'manual', stays: true },
    { press: [radio('3.5×')], read: ({ zoomRegions }) => zoomRegions[0]!.depth, value: 5, stays: true },
    { press: [toggle('Classic Animation')], read: ({ zoomClassicMode }) => zoomClassicMode, value: true },
  ],
  '[data-kind=audio]': [
    { press: [toggle('Normalize')], read: ({ audioRegions }) => audioRegions[0]!.normalize, value: true },
    { press: ['role=slider[name="Volume"]'], read: ({ audioRegions }) => audioRegions[0]!.volume, value: 0.5 },
  ],
  '[data-kind=clip]': [
    { press: [toggle('Mute')], read: ({ clipRegions }) => clipRegions[0]!.muted, value: true, stays: true },
    { press: [toggle('Normalize')], read: ({ sourceAudioTrackSettingsByClip: settings }) => Object.values(settings)[0]?.mixed?.normalize ?? false, value: true },
    { press: [radio('2×')], read: ({ clipRegions }) => clipRegions[0]!.speed, value: 2, stays: true },
  ],
}

test('every choice is kept in the project as it is made, and Reset brings back what was opened', async () => {
  const name = '1700000000003'
  await makeFilm(recording(name), '0x808080', ['-f', 'lavfi', '-i', 'sine=d=2'])
  const opened = normalizeEditorState({
    zoomRegions: [{ id: 'zoom-1', startMs: 500, endMs: 1500, depth: 2, focus: { cx: 0.5, cy: 0.5 } }],
    audioRegions: [{ id: 'audio-1', startMs: 0, endMs: 1500, audioPath: recording(name) }],
  })
  writeFileSync(`${recording(name)}.project.json`, JSON.stringify({ version: 1, videoPath: recording(name), editor: opened }))
  copyFileSync(`${recording('1700000000001')}.cursor.json`, `${recording(name)}.cursor.json`)
  await open(recording(name), page)
  const press = async (control: string) => {
    await page.locator(control).first().scrollIntoViewIfNeeded()
    await application.click(page, control)
  }
  const inProject = (what: string, expected: readonly (readonly [Read, unknown])[]) =>
    waitFor(what, () => expected.every(([read, value]) => isDeepStrictEqual(read(stored(name)), value)))

  const made = Object.values(choices).flat()
  /** The section before it leaves first. */
  const openSection = async (section: string) => {
    await application.click(page, section)
    await page.locator(choices[section]![0]!.press[0]!).waitFor()
  }
  for (const [section, ofSection] of Object.entries(choices)) {
    await openSection(section)
    for (const { press: controls, shows } of ofSection) {
      const choose = async () => {
        for (const control of controls) await press(control)
      }
      await (shows ? changesPicture(controls.at(-1)!, choose) : choose())
    }
  }
  // Later choices of one setting take the place of earlier ones.
  const last = made.filter(({ read }, place) => !made.slice(place + 1).some((later) => String(later.read) === String(read)))
  await inProject('all choices', last.map(({ read, value }) => [read, value]))

  for (const section of Object.keys(choices)) {
    await openSection(section)
    const reset = 'role=button[name="Reset"]'
    for (let left = await page.locator(reset).count(); left > 0; left -= 1) await press(`${reset} >> nth=${left - 1}`)
  }
  await inProject('what Reset leaves', last.map(({ read, value, stays }) => [read, stays ? value : read(opened)]))
})

test('by keyboard every control of the header and the settings can be reached; a press in the timeline leaves Tab to the picture', async () => {
  const pressUntil = (key: string, name: string) => application.focusByKey(page, key, name)
  await application.click(page, '[data-testid=rail-section-scene]')
  await application.click(page, '[data-item-kind=clip]')
  await screen.press('Tab')
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true)
  await screen.press('F6')
  await pressUntil('Tab', 'Export')
  await pressUntil('Tab', 'Back to Home')
  await pressUntil('shift+Tab', 'Open presets')
  await screen.press('F6')
  await pressUntil('Tab', 'Delete Clip')
  await pressUntil('Tab', 'Scene')
})
