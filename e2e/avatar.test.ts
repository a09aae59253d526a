// A talking head speaks the narration, by key and by the user's own account. Cut out, it leaves the video in sight around it.

import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { PNG } from 'pngjs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startAvatarService, type AvatarService } from '../testing/avatar-service/service'
import { speak } from '../testing/companion-service/voice'
import { freePort } from '../testing/free-port'
import { Agent } from './support/agent'
import { makeUserDataDir, TestApplication } from './support/application'
import { NotingBrowser } from './support/noting-browser'
import { plainLook, writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'

const run = promisify(execFile)
/**
 * This is the colour the recording is filled with below, 0x2060C0, so finding it beside the head
 * means that the video shows through there.
 */
const RECORDED = [0x20, 0x60, 0xc0]
const SKIN = [0xe0, 0xa0, 0x78]

/**
 * Both tests use the same editor and service. The second adds to the first one's result: its film
 * becomes "take (2).mp4", and the service still remembers the earlier request.
 */
let folder: string
let userDataDir: string
let screen: TestScreen
let service: AvatarService
let application: TestApplication
let agent: Agent
let page: Page
let browser: NotingBrowser

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrix-avatar-'))
  browser = new NotingBrowser(folder)
  const downloads = join(folder, 'downloads')
  mkdirSync(downloads)
  // The application gets this folder as its XDG_CONFIG_HOME and so takes the download directory
  // from here. The exported films end up where the tests look for them.
  writeFileSync(join(folder, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${downloads}"\n`)

  userDataDir = makeUserDataDir()
  for (const name of ['recordings', 'narrations']) mkdirSync(join(userDataDir, name))
  const recording = join(userDataDir, 'recordings', 'take.mp4')
  const take = join(userDataDir, 'narrations', 'narration-1.wav')
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'color=c=0x2060C0:s=640x360:r=25', '-t', '2', '-pix_fmt', 'yuv420p', recording])
  writeFileSync(take, speak('Hello there, and welcome.').wav)
  writeProject(`${recording}.project.json`, recording, plainLook)

  ;[screen, service] = await Promise.all([TestScreen.open({ width: 1440, height: 900 }), startAvatarService()])
  const [agentPort, signInPort] = await Promise.all([freePort(), freePort()])
  // The addresses and ports lead the application to the local service and let the agent connect.
  // The PATH comes from the noting browser, which later tells the address that was opened for
  // signing in.
  application = await TestApplication.start({ screen, userDataDir, environment: {
    TAVRIX_AVATAR_URL: service.url, HEYGEN_API_KEY: service.key, TAVRIX_AVATAR_AUTH_PORT: String(signInPort),
    TAVRIX_MCP_PORT: String(agentPort), XDG_CONFIG_HOME: folder, PATH: browser.path,
  } })
  agent = await Agent.connect(agentPort)
  // The function runs in the page and cannot see the variables of the test, so the paths are
  // handed over as an argument. The script is stored under the video's path before the editor
  // opens.
  await (await application.page('home')).evaluate(async ([video, audioPath]) => {
    localStorage.setItem(`wl.script.${video}`, JSON.stringify({ script: 'Hello there, and welcome.', audioPath }))
    await window.appApi!.setCurrentVideoPath(video!)
    void window.appApi!.switchToEditor()
  }, [recording, take])
  page = await application.shownEditor()
  await application.click(page, '[data-testid=rail-section-avatar]')
})
afterAll(async () => {
  await agent?.close()
  await application?.stop()
  await service?.close()
  await screen?.close()
  for (const each of [folder, userDataDir]) if (each) await rm(each, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/** Places in the avatar's bubble, as shares of it: beside the head, within the circle, and the forehead. */
const places = { beside: [0.12, 0.5], face: [0.5, 0.3] } as const

/** Where these places are on the frame, as shares of it. */
async function placesOnFrame(): Promise<Record<keyof typeof places, [x: number, y: number]>> {
  const frame = (await page.getByTestId('preview-box').boundingBox())!
  const bubble = (await page.getByTestId('avatar-bubble').boundingBox())!
  // A point goes from a share of the bubble to pixels and then to a share of the frame. With a
  // bubble at 500, 100 wide, and a frame at 20, 800 wide, 0.5 becomes (550 - 20) / 800 = 0.6625.
  const onFrame = ([x, y]: readonly [number, number]): [number, number] =>
    [(bubble.x + x * bubble.width - frame.x) / frame.width, (bubble.y + y * bubble.height - frame.y) / frame.height]
  return { beside: onFrame(places.beside), face: onFrame(places.face) }
}

const pixelAt = ({ width, height, data }: { width: number; height: number; data: Buffer }, [x, y]: [number, number]) => {
  // Four bytes make a pixel, row after row. In 640 by 360, the point 0.5, 0.3 is column 320 of row
  // 108 and starts at byte 277760. Shares must stay below 1, or the column would run into the next
  // row.
  const start = (Math.floor(y * height) * width + Math.floor(x * width)) * 4
  return [...data.subarray(start, start + 3)]
}
/**
 * Every channel may be off by less than 30, which allows for the losses of video encoding.
 */
const isNear = (color: number[], wanted: number[]) => color.every((value, channel) => Math.abs(value - wanted[channel]!) < 30)

async function expectPersonOnVideo(): Promise<void> {
  // The places are measured once in the preview. As shares of the frame they hold for the
  // screenshot and for the film alike, whatever the size of either.
  const at = await placesOnFrame()
  // The pointer leaves the preview, so that nothing shown on hovering gets into the screenshot.
  await page.mouse.move(5, 5)
  await waitFor('the person on the preview', async () => {
    const shown = PNG.sync.read(await page.getByTestId('preview-box').screenshot())
    return isNear(pixelAt(shown, at.beside), RECORDED) && isNear(pixelAt(shown, at.face), SKIN)
  })

  // The list from before the export tells which name the film will get, and afterwards which file
  // is the new one.
  const before = readdirSync(join(folder, 'downloads'))
  await agent.do('click', { text: 'Export' })
  await agent.do('click', { text: 'Export Video' })
  // The notice of the film before may still be fading.
  await agent.do('wait_for_text', { value: before.length > 0 ? 'take (2).mp4' : 'take.mp4', timeoutMs: 90_000 })
  // The next film begins once this one has been looked at.
  const done = page.getByRole('button', { name: 'Done' })
  await done.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Export' }).click()
  await done.click()
  const film = join(folder, 'downloads', readdirSync(join(folder, 'downloads')).find((name) => !before.includes(name))!)
  const size = { width: 640, height: 360 }
  // The frame half a second in comes as raw RGBA at the very size pixelAt is given. It has to be
  // read as a buffer, since decoding it as text would spoil the bytes.
  const { stdout: data } = await run('ffmpeg', ['-v', 'error', '-ss', '0.5', '-i', film, '-frames:v', '1', '-vf', 'scale=640:360', '-f', 'rawvideo', '-pix_fmt', 'rgba', '-'], { encoding: 'buffer' })
  expect(pixelAt({ ...size, data }, at.beside), 'beside the head').toSatisfy((color: number[]) => isNear(color, RECORDED))
  expect(pixelAt({ ...size, data }, at.face), 'the face').toSatisfy((color: number[]) => isNear(color, SKIN))
  // The volume filter writes its findings to stderr. If no level is found there, the number is NaN
  // and the comparison fails, so a film without sound does not pass.
  const { stderr } = await run('ffmpeg', ['-i', film, '-af', 'volumedetect', '-vn', '-f', 'null', '-'])
  expect(Number(/max_volume: (-?[\d.]+) dB/.exec(stderr)?.[1]), 'the voice').toBeGreaterThan(-30)
}

/**
 * Both signs are needed: the button is enabled again, and there is a file to reveal.
 */
const generated = () => waitFor('the clip', async () =>
  await page.getByRole('button', { name: 'Generate avatar' }).isEnabled() && page.getByRole('button', { name: 'Reveal file →' }).count())

test('by key, a look of the library is cut out and speaks', async () => {
  await application.click(page, '[role=radio]:text-is("HeyGen avatar")')
  await page.getByRole('radio', { name: 'Ada' }).click()
  await page.getByRole('radio', { name: 'Office' }).click()
  await page.getByRole('radio', { name: 'Circle (cutout)' }).click()
  await page.getByRole('button', { name: /^Avatar muted/ }).click()
  await page.getByRole('button', { name: 'Generate avatar' }).click()
  await generated()
  // The clip has been paid for: its own tile leaves it alone, and what another one has done can be taken back.
  for (const name of ['Office', 'Red']) await page.getByRole('radio', { name }).click()
  // The offer to put the clip on the video appears once another look has been chosen. It has to
  // vanish after the step back, as the clip must be on the video for the export.
  await page.getByRole('button', { name: 'Put on the video' }).waitFor()
  await page.keyboard.press('Control+z')
  await page.getByRole('button', { name: 'Put on the video' }).waitFor({ state: 'detached' })
  await expectPersonOnVideo()
  // A single request means that neither changing looks nor exporting has generated a second clip.
  expect(service.to('POST /v2/video/generate')).toHaveLength(1)
})

test("by the user's own account, too", async () => {
  await page.getByRole('button', { name: 'Connect HeyGen account' }).click()
  const consent = await (await fetch(await browser.openedAddress())).text()
  // The address stands in HTML, where "&" is written as an entity, so it is decoded before the
  // request. Following the link gives the consent that the application waits for.
  await fetch(/href="([^"]+)"/.exec(consent)![1]!.replaceAll('&amp;', '&'))
  await page.getByText('ada@example.com · creator · 120 credits').waitFor()

  await page.getByRole('radio', { name: 'Red' }).click()
  await page.getByRole('button', { name: 'Generate avatar' }).click()
  await generated()
  await expectPersonOnVideo()
  // Still the one request from the first test: the clip made through the account was not ordered
  // on this path.
  expect(service.to('POST /v2/video/generate')).toHaveLength(1)
})
