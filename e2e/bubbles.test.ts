// The webcam's and the avatar's bubbles under a real pointer and real keys.

import { copyFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AvatarOverlay, WebcamSettings } from '../pages/model/bubble'
import { makeColourVideo, makeNumberedVideo } from '../testing/numbered-video'
import { makeUserDataDir, TestApplication } from './support/application'
import { writeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'

let screen: TestScreen
let userDataDir: string
let application: TestApplication
let page: Page
let video: string

// Both tests share this one application and project, and the second goes on in the editor as the
// first has left it.
beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 900 })
  userDataDir = makeUserDataDir()
  const [folder, avatars] = ['recordings', 'avatars'].map((name) => join(userDataDir, name)) as [string, string]
  for (const each of [folder, avatars]) mkdirSync(each)
  video = join(folder, 'take.mp4')
  const film = await makeNumberedVideo('numbered-3s.mp4', { seconds: 3 })
  copyFileSync(film, video)
  const faces = await makeColourVideo('colours-2s.mp4')
  for (const path of [join(folder, 'take-webcam.mp4'), join(avatars, 'avatar.mp4')]) copyFileSync(faces, path)
  const webcam = { enabled: true, sourcePath: join(folder, 'take-webcam.mp4'), mirror: false }
  // Written before the application starts, so that the editor finds the webcam in the project when
  // it opens the video.
  writeProject(`${video}.project.json`, video, { webcam })

  application = await TestApplication.start({ screen, userDataDir })
  await (await application.page('home')).evaluate(async ([path, clip]) => {
    // As the narration leaves a finished clip for the editor.
    localStorage.setItem(`wl.avatar.clip.${path}`, clip!)
    await window.appApi!.setCurrentVideoPath(path!)
    // void lets evaluate return without waiting for the switch; the editor's page is picked up
    // below.
    void window.appApi!.switchToEditor()
  }, [video, join(avatars, 'avatar.mp4')])
  page = await application.shownEditor()
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * Read from disk at each call, so the waits below prove what has been saved and not merely what is
 * shown.
 */
const storedWebcam = () => (JSON.parse(readFileSync(`${video}.project.json`, 'utf8')) as { editor: { webcam: WebcamSettings } }).editor.webcam
/**
 * Gives null as long as there are no notes or they name no avatar, so it can be polled before the
 * first save.
 */
function storedAvatar(): AvatarOverlay | null {
  const notes = `${video}.narration.json`
  return existsSync(notes) ? (JSON.parse(readFileSync(notes, 'utf8')) as { avatar?: { overlay: AvatarOverlay } }).avatar?.overlay ?? null : null
}

test('the square on the webcam\'s picture says what fills the bubble, by pointer and by key, also when it is mirrored', async () => {
  await application.click(page, '[data-testid=rail-section-webcam]')
  const editor = page.getByTestId('webcam-crop')
  await editor.scrollIntoViewIfNeeded()
  await editor.locator('canvas').waitFor()
  const { width } = (await editor.boundingBox())!

  // The whole picture is wider than high: its middle square shows.
  const corner = await application.placeOnScreen(page, '[aria-label="Resize webcam crop from bottom right"]')
  // The middle square of a 16:9 picture is 9/16 = 0.5625 of its width. Going left by 0.2 leaves
  // 0.3625. The way up, 0.9 widths, is more than the picture is high, and yet the sideways way
  // alone sets the size.
  await screen.drag(corner, { x: corner.x - 0.2 * width, y: corner.y - 0.9 * width })
  await waitFor('a smaller square', () => Math.abs((storedWebcam().cropRegion?.width ?? 0) - (0.5625 - 0.2)) < 0.01)
  const smaller = storedWebcam().cropRegion
  // The upper left corner stays at (1 - 0.5625) / 2 = 0.21875. Width and height are shares of
  // different sides, so a true square is 16/9 times as high in numbers: 0.3625 gives about 0.644.
  expect(smaller).toEqual({ x: expect.closeTo(0.21875, 2), y: 0, width: smaller.width, height: expect.closeTo((smaller.width * 16) / 9, 5) })

  // The key goes to whatever has the focus, so the handle must have it first.
  await page.getByRole('button', { name: 'Move webcam crop' }).focus()
  await screen.press('shift+Left')
  await waitFor('a step to the left', () => Math.abs(storedWebcam().cropRegion.x - smaller.x + 0.05) < 1e-6)
  await page.getByRole('switch', { name: 'Mirror webcam' }).click()
  // The click on the switch has taken the focus away. In the mirrored picture, left is right in
  // the film, so the same key now adds the 0.05 it took before and x is back at its old value.
  await page.getByRole('button', { name: 'Move webcam crop' }).focus()
  await screen.press('shift+Left')
  await waitFor('a step to the right in the film itself', () => Math.abs(storedWebcam().cropRegion.x - smaller.x) < 1e-6)
})

test('the avatar is dragged on the picture, heard and removed, and comes back where it was', async () => {
  const frame = (await page.getByTestId('preview-box').boundingBox())!
  const handle = await application.placeOnScreen(page, '[data-testid=avatar-handle]')
  const grip = { x: handle.x, y: handle.y }
  const side = (await page.getByTestId('avatar-handle').boundingBox())!.width
  // A whole frame's width to the left is more than there is room for, so the place must stop at 0.
  // Upwards it goes only a tenth of the height.
  await screen.drag(grip, { x: grip.x - frame.width, y: grip.y - 0.1 * frame.height })
  // The way open to the bubble is the height less its side and two margins of 24 in 1080. With a
  // height of 540 and a side of 120 that is 396; 54 up from the bottom, at 1, then gives about
  // 0.864.
  const travel = frame.height - side - (2 * 24 * frame.height) / 1080
  await waitFor('its new place', () => {
    const avatar = storedAvatar()
    return avatar?.positionPreset === 'custom' && avatar.positionX === 0 && Math.abs(avatar.positionY - (1 - (0.1 * frame.height) / travel)) < 0.01
  })
  const bubble = (await page.getByTestId('avatar-bubble').boundingBox())!
  const held = (await page.getByTestId('avatar-handle').boundingBox())!
  // The preview paints a frame that ends within a pair of pixels up to the pair's end.
  expect(Math.max(Math.abs(bubble.x - held.x), Math.abs(bubble.y - held.y), Math.abs(bubble.width - held.width))).toBeLessThan(2)

  await application.click(page, '[aria-label="Unmute avatar voice"]')
  // Compared with false itself, since notes without an avatar would give undefined.
  await waitFor('its voice', () => storedAvatar()?.muted === false)
  await application.click(page, '[aria-label="Remove avatar"]')
  await page.getByTestId('avatar-bubble').waitFor({ state: 'detached' })
  // Removal keeps the overlay in the notes and only turns it off, which is how undo can bring it
  // back with its custom place.
  await waitFor('its end on disk', () => storedAvatar()?.enabled === false)
  await page.keyboard.press('Control+z')
  await waitFor('its return', () => storedAvatar()?.enabled && storedAvatar()?.positionPreset === 'custom')
})
