// An intro and an outro, designed, played and saved under a real pointer and real keys.

import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EditorState } from '../pages/model/editor-state'
import { writeShortVideo } from '../testing/short-video'
import { makeUserDataDir, TestApplication } from './support/application'
import { TestScreen, waitFor } from './support/screen'

let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page
let project: string
let clip: string

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  const projects = join(userDataDir, 'recordings', 'Projects')
  mkdirSync(projects, { recursive: true })
  const video = join(userDataDir, 'recordings', 'film.mp4')
  clip = join(userDataDir, 'recordings', 'ours.mp4')
  await writeShortVideo(video, 3, ['-pix_fmt', 'yuv420p'])
  await writeShortVideo(clip, 1.2, ['-pix_fmt', 'yuv420p'])
  project = join(projects, 'Cards.tavrix')
  writeFileSync(project, JSON.stringify({ version: 1, videoPath: video, editor: {} }))
  application = await TestApplication.start({ screen, userDataDir })
  page = await application.openProject(project)
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) rmSync(userDataDir, { recursive: true, force: true })
})

const saved = () => (JSON.parse(readFileSync(project, 'utf8')) as { editor: EditorState }).editor
const click = (selector: string) => application.click(page, selector)
const chip = (name: string) => click(`[role=radio]:text-is("${name}")`)
const isGone = (selector: string) => page.locator(selector).waitFor({ state: 'detached' })

/** A red square with clear corners, and a short tone. */
const logo = 'iVBORw0KGgoAAAANSUhEUgAAAAQAAAAECAYAAACp8Z5+AAAAFUlEQVR4nGNgQAP/GRj+I/PRJQYBAKW0A/2xLO2GAAAAAElFTkSuQmCC'
function tone(): Buffer {
  const samples = Buffer.alloc(44 + 16_000)
  samples.write('RIFF', 0)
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
  await click('[aria-label="Add intro"]')
  await click('[placeholder="Brand name"]')
  await screen.type('Acme')
  await chip('Slide in')
  await page.locator('[aria-label="Stop preview"]').waitFor()

  const choose = async (button: string, file: { name: string; mimeType: string; buffer: Buffer }) => {
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.getByText(button, { exact: true }).click()])
    await chooser.setFiles(file)
  }
  await choose('Upload PNG', { name: 'logo.png', mimeType: 'image/png', buffer: Buffer.from(logo, 'base64') })
  await page.locator('img[alt=Logo]').waitFor()
  await choose('Upload', { name: 'tone.wav', mimeType: 'audio/wav', buffer: tone() })
  await page.getByText('Custom audio loaded.').waitFor()

  await page.getByPlaceholder("Paste the AI's JSON here").fill('Here it is:\n{"durationMs": 1000, "text": {"brandName": "Acme Cloud"}, "animation": {"label": "Turn", "tracks": [{"property": "rotate", "keyframes": [{"t": 0, "value": 90}, {"t": 1, "value": 0}]}]}}')
  await page.getByText('Apply pasted design').click()
  await page.getByText('Design applied.').waitFor()
  expect(await page.locator('[aria-label=Animation] [aria-checked=true]').count()).toBe(0)

  await screen.press('Escape')
  await isGone('[role=dialog]')
  await waitFor('the saved card', () => saved().introOutro?.intro.customAnimation)
  const { logoDataUrl, intro } = saved().introOutro
  expect([logoDataUrl.slice(0, 22), intro.enabled, intro.durationMs, intro.text.brandName, intro.preset, intro.audio.mode, intro.audio.dataUrl.slice(0, 15)])
    .toEqual(['data:image/png;base64,', true, 1000, 'Acme Cloud', 'slide', 'upload', 'data:audio/wav;'])
})
