// The settings beside the preview, moved with a real mouse and reached with real keys.

import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorState } from '../pages/model/editor-state'
import { makeUserDataDir, TestApplication } from './support/application'
import { TestScreen, waitFor } from './support/screen'

const size = { width: 1280, height: 800 }
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page

const recording = (name: string) => join(userDataDir, 'recordings', `recording-${name}.mp4`)

const makeFilm = (file: string, colour: string) =>
  promisify(execFile)('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', `color=${colour}:s=640x360:r=10:d=2`, '-pix_fmt', 'yuv420p', file])

beforeAll(async () => {
  userDataDir = makeUserDataDir()
  mkdirSync(join(userDataDir, 'recordings'))
  const [first, next, webcam] = ['1700000000001', '1700000000002', '1700000000001-webcam'].map(recording) as [string, string, string]
  screen = await TestScreen.open(size)
  await Promise.all([makeFilm(first, '0x808080'), makeFilm(next, '0x808080'), makeFilm(webcam, '0x20a040')])
  const samples = Array.from({ length: 60 }, (_, index) => ({ timeMs: index * 33, cx: 0.5, cy: 0.5, interactionType: 'move', cursorType: 'arrow' }))
  writeFileSync(`${first}.cursor.json`, JSON.stringify({ version: 2, samples }))
  writeFileSync(`${first}.project.json`, JSON.stringify({ version: 1, videoPath: first, editor: { webcam: { enabled: true, sourcePath: webcam } } }))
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
  const at = `${screen.display}+${Math.round(x) - 200},${Math.round(y) - 120}`
  return screen.tell('ffmpeg', '-loglevel', 'error', '-f', 'x11grab', '-draw_mouse', '0', '-video_size', '400x240', '-i', at, '-frames:v', '1', '-f', 'md5', '-')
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
    const before = await waitFor('a picture that rests', async () => {
      const picture = await previewPicture()
      return picture === (await previewPicture()) && picture
    })
    await dragSlider(first![0], share)
    await waitFor(`the picture to follow ${first![0]}`, async () => (await previewPicture()) !== before)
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
  expect(astray(stored('1700000000002'), all.filter(([label]) => !sliders.effects!.some(([name]) => name === label)))).toEqual([])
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
