// The editor with a real recording, a real pointer and a real keyboard.

import { execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { writeShortVideo } from '../testing/short-video'
import { makeUserDataDir, TestApplication } from './support/application'
import { ClockWindow } from './support/clock-window'
import { pause, TestScreen, waitFor } from './support/screen'

/**
 * Runs one application against a screen of its own and checks what it shows together with the
 * project files it writes. beforeAll records a short video through the Home page, and the tests
 * open that recording, or files beside it, with helpers that act by pointer and key. The tests
 * share the screen, the user data folder, the video and the files, and need their order: cuts made
 * in one are counted in the next. A test that ends the application puts the restarted one into
 * `application`, so the helpers and afterAll reach the one that runs.
 */
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let video: string

// The order matters: the application needs the screen and the folder to start, and the recording
// needs its Home page.
beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  application = await TestApplication.start({ screen, userDataDir })
  video = await recordClicks(await application.page('home'))
})
// Taken down in reverse, so the process has ended before its folder goes. The optional calls cover
// a beforeAll that failed halfway and left some of these unset.
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/** Some seconds of the screen, with a click in a window of its own. */
async function recordClicks(page: Page): Promise<string> {
  // The window spans 700 to 1100 across and 300 to 600 down, so the click at 900, 450 lands in its
  // middle.
  const clock = await ClockWindow.open(screen, { x: 700, y: 300, width: 400, height: 300, title: 'Clock' })
  try {
    // This callback runs inside the page, where `window.appApi` lives, and cannot see variables of
    // the test. The source is selected before the recording starts on it, and the recording state
    // follows the start.
    await page.evaluate(async () => {
      const host = window.appApi!
      const source = (await host.getSources()).find(({ sourceType }) => sourceType === 'screen')!
      await host.selectSource(source)
      await host.startNativeScreenRecording(source)
      await host.setRecordingState(true)
    })
    // The two pauses put the click about two seconds in and leave at least 5.5 seconds of video,
    // enough to play for a while and to be cut at several places.
    await pause(2000)
    await screen.click(900, 450)
    await pause(3500)
    const stored = await page.evaluate(async () => {
      const answer = await window.appApi!.stopNativeScreenRecording()
      await window.appApi!.setRecordingState(false)
      return answer
    })
    // The path is read only after success has been checked.
    expect(stored).toMatchObject({ success: true })
    return (stored as unknown as { path: string }).path
  } finally {
    clock.close()
  }
}

/**
 * The default is read at each call, so it finds the `video` that beforeAll sets later, and the
 * `application` of the latest start.
 */
const openEditor = (recording = video) => application.openRecording(recording)

const countOf = (page: Page, selector: string) => page.locator(selector).count()
const shownTime = async (page: Page) => (await page.getByTestId('editor-playback-time').textContent())!
/**
 * Only the exact text "true" counts; a missing attribute gives null and so false.
 */
const isUnsaved = async (page: Page) => (await page.getByTestId('unsaved-dot').getAttribute('data-unsaved')) === 'true'

/** Puts the playhead at a share of the timeline, by a press on its ruler. */
async function clickRuler(page: Page, share: number): Promise<void> {
  // The lane gives the x and the track header the y, because the ruler lies at the height of the
  // header. x has to be the middle of the lane: with a width of 800, a share of 0.75 gives x + 200
  // and a share of 0.5 gives x itself.
  const { x } = await application.placeOnScreen(page, '[data-lane]')
  const { y } = await application.placeOnScreen(page, '[data-track-header]')
  const width = await page.locator('[data-lane]').evaluate(({ clientWidth }) => clientWidth)
  await screen.click(x + (share - 0.5) * width, y)
}

/**
 * A file that does not exist yet counts as no clips, so waitFor can ask again until the
 * application has written it.
 */
const clipsIn = (path: string): unknown[] =>
  existsSync(path) ? (JSON.parse(readFileSync(path, 'utf8')) as { editor: { clipRegions: unknown[] } }).editor.clipRegions : []

test('a new recording gets its zooms and plays; edits undo and redo from the keyboard', async () => {
  const page = await openEditor()
  await waitFor('a zoom at the click', async () => (await countOf(page, '[data-item-kind=zoom]')) === 1)
  // It belongs to what was opened: there is nothing to take back yet.
  expect(await page.getByRole('button', { name: 'Undo' }).isDisabled()).toBe(true)
  // The time is shown in whole seconds, so the wait below ends once the playhead has passed the
  // first one.
  await screen.press('space')
  // Stopped early, long before its end could do the same.
  await waitFor('the recording to play', async () => !(await shownTime(page)).startsWith('0:00'))
  await screen.press('space')
  const playButton = page.getByTestId('editor-play')
  // The label names what a press would do, so "Play" means that playback stands still.
  await waitFor('the pause', async () => (await playButton.getAttribute('aria-label')) === 'Play')
  const stopped = await shownTime(page)
  // Longer than one second, so a playhead that still moved would change the shown time.
  await pause(1200)
  expect(await shownTime(page)).toBe(stopped)
  // Faster than the player can answer: every press counts.
  const heard = await page.evaluateHandle(() => ({
    all: new Promise<void>((done) => {
      // Counted in the capture phase on the window, before handlers deeper in the page could stop
      // the event.
      let left = 5
      window.addEventListener('keyup', () => --left === 0 && done(), { capture: true })
    }),
  }))
  // Five presses, 6 ms apart, are an odd number: from paused they end in playing. If one were
  // lost, four would end in paused again.
  await screen.tell('xdotool', 'key', '--delay', '6', ...Array<string>(5).fill('space'))
  // evaluateHandle would wait for a promise returned directly. Wrapped in an object it comes back
  // pending, so the listener is in place before the first press, and the waiting happens here.
  await heard.evaluate(({ all }) => all)
  await waitFor('the recording to play on', async () => (await shownTime(page)) !== stopped)
  await screen.press('space')
  await waitFor('the pause', async () => (await playButton.getAttribute('aria-label')) === 'Play')

  // The cut falls at the playhead, so the ruler comes before the key. The redo at the end leaves
  // two clips for the next test.
  await clickRuler(page, 0.5)
  await screen.press('c')
  await waitFor('two clips', async () => (await countOf(page, '[data-item-kind=clip]')) === 2)
  await screen.press('ctrl+z')
  await waitFor('one clip again', async () => (await countOf(page, '[data-item-kind=clip]')) === 1)
  await screen.press('ctrl+y')
  await waitFor('two clips again', async () => (await countOf(page, '[data-item-kind=clip]')) === 2)
})

test('what was done a moment before the application was killed is there again', async () => {
  const page = await application.page('editor')
  // Three quarters lies within the second of the two clips, so this cut makes three.
  await clickRuler(page, 0.75)
  await screen.press('c')
  // Nobody saves. Two seconds on a quiet machine, longer on a busy one.
  await waitFor('the edit in the file', () => clipsIn(`${video}.project.json`).length === 3)
  // SIGKILL cannot be caught, so nothing can be saved on the way out. The exit is awaited before
  // the file is read and the same folder is used again.
  application.process.kill('SIGKILL')
  await application.waitForExit()
  // Addresses of the media server are good for one run only.
  expect(readFileSync(`${video}.project.json`, 'utf8')).not.toContain('127.0.0.1')

  application = await TestApplication.start({ screen, userDataDir })
  const reopened = await openEditor()
  await waitFor('three clips', async () => (await countOf(reopened, '[data-item-kind=clip]')) === 3)
  // The stored zoom comes back once; opening the recording again must not add a second one for the
  // same click.
  expect(await countOf(reopened, '[data-item-kind=zoom]')).toBe(1)
  expect(await isUnsaved(reopened)).toBe(false)
})

test('a named project is saved by the close guard, and by leaving for another one in the same second', async () => {
  const page = await application.page('editor')
  const fileOf = (name: string) => join(userDataDir, 'recordings', 'Projects', `${name}.tavrix`)
  // Select-all makes the typed name replace the old one, and the newline confirms it. The rename
  // counts as done when the file of that name exists.
  const rename = async (name: string) => {
    await application.click(page, '[aria-label="Rename project"]')
    await waitFor('the field', () => countOf(page, 'input[aria-label="Project name"]'))
    await screen.press('ctrl+a')
    await screen.type(`${name}\n`)
    await waitFor(`the project ${name}`, () => existsSync(fileOf(name)))
  }
  await rename('First')
  await waitFor('its picture', () => existsSync(`${fileOf('First')}.preview.png`))

  // The same recording once more, as a second project.
  await page.evaluate(async ([from, to]) => {
    // The copy is stored without the projectId of the first project. Opening the first one again
    // at the end makes it current for the host once more, as it is the one the page still shows.
    const project = (await window.appApi!.openProjectFileAtPath(from)).project as Record<string, unknown>
    await window.appApi!.setCurrentVideoPath(project.videoPath as string)
    await window.appApi!.saveProjectFileNamed({ ...project, projectId: undefined }, to)
    await window.appApi!.openProjectFileAtPath(from)
  }, [fileOf('First'), 'Second'] as const)

  // Earlier cuts lie at 0.5 and 0.75, so this one makes four clips. The second project was copied
  // before it and keeps three.
  await clickRuler(page, 0.25)
  await screen.press('c')
  await waitFor('four clips', async () => (await countOf(page, '[data-item-kind=clip]')) === 4)
  // Nothing waits for a save between the cut and this click, so the four clips found in the first
  // file below must have been stored on leaving.
  await application.click(page, '[aria-label="Open projects"]')
  await application.click(page, '[role=dialog] button[title=Second]')
  await waitFor('the second project', async () => (await countOf(page, '[data-item-kind=clip]')) === 3)
  expect([clipsIn(fileOf('First')).length, clipsIn(fileOf('Second')).length]).toEqual([4, 3])

  await waitFor('the preview', () => page.locator('[data-ready=true]').count())
  // The project has only just been opened, so this undo must leave its three clips alone;
  // otherwise the cut that follows would not arrive at four.
  await screen.press('ctrl+z')
  await clickRuler(page, 0.25)
  await screen.press('c')
  await waitFor('the cut', async () => (await countOf(page, '[data-item-kind=clip]')) === 4)
  // What can be stored needs no question.
  await page.evaluate(() => void window.appApi!.openHome())
  await waitFor('the editor to go', async () => !(await application.findPage('editor')))
  expect([clipsIn(fileOf('First')).length, clipsIn(fileOf('Second')).length]).toEqual([4, 4])

  // The recording's own picture leads to where its edits have gone on.
  await (await openEditor()).getByRole('button', { name: 'Rename project' }).getByText('Second').waitFor()
})

/** One that nobody has named, in the editor and stored once. */
async function openUnnamed(): Promise<{ page: Page; recordingProject: string }> {
  // The copy has a path, and so a project file, of its own. A later call finds both with the edits
  // made so far, which is why callers count clips relative to what they find.
  const unnamed = join(userDataDir, 'recordings', 'unnamed.mp4')
  if (!existsSync(unnamed)) copyFileSync(video, unnamed)
  if (await application.findPage('editor')) {
    // `void` keeps evaluate from waiting for the promise of openHome in a page that is about to
    // go.
    await (await application.page('editor')).evaluate(() => void window.appApi!.openHome())
    await waitFor('the editor to go', async () => !(await application.findPage('editor')))
  }
  const page = await openEditor(unnamed)
  const recordingProject = `${unnamed}.project.json`
  // Callers read or move the project file right away, so clips on the page alone are not enough.
  await waitFor('its clips, and a file for them', async () => (await countOf(page, '[data-item-kind=clip]')) > 0 && existsSync(recordingProject))
  return { page, recordingProject }
}

test('what is chosen in Home shows in the open editor, and a new recording begins at once; neither loses or asks anything', async () => {
  const { page, recordingProject } = await openUnnamed()
  const clips = await countOf(page, '[data-item-kind=clip]')
  // Compares with the count just before, as the helper is used on three projects with different
  // numbers of clips.
  const split = async () => {
    const before = await countOf(page, '[data-item-kind=clip]')
    await clickRuler(page, 0.6)
    await screen.press('c')
    await waitFor('one more clip', async () => (await countOf(page, '[data-item-kind=clip]')) === before + 1)
  }
  const chooseInHome = async (name: string) => {
    const home = await application.page('home')
    await home.evaluate(async (path) => {
      await window.appApi!.openProjectFileAtPath(path)
      // The open project is saved by itself just now.
      await new Promise((done) => setTimeout(done, 1200))
      // The evaluation does not wait for the switch. The project's name in the editor and then its
      // ready preview show that it is over.
      void window.appApi!.switchToEditor()
    }, join(userDataDir, 'recordings', 'Projects', `${name}.tavrix`))
    await page.getByRole('button', { name: 'Rename project' }).getByText(name).waitFor()
    await waitFor('the preview', () => page.locator('[data-ready=true]').count())
  }
  await split()
  await chooseInHome('First')
  // The split made just before leaving has to be in the unnamed project's own file, though another
  // project was opened meanwhile.
  expect(clipsIn(recordingProject)).toHaveLength(clips + 1)
  await split()
  await chooseInHome('Second')
  await split()

  await application.click(page, '[aria-label="New recording"]')
  await application.page('hud-overlay')
  // Home goes last, and the next test would take it for one that stays.
  await waitFor('the editor and Home to go', async () => !(await application.findPage('editor')) && !(await application.findPage('home')))
  // Both named projects came here with four clips and got one split each. The last split was made
  // directly before the new recording was asked for.
  const saved = ['First', 'Second'].map((name) => clipsIn(join(userDataDir, 'recordings', 'Projects', `${name}.tavrix`)).length)
  expect(saved).toEqual([5, 5])
  expect(await screen.findWindows('Save Tavrix Project')).toHaveLength(0)
})

test('changes that cannot be stored are told; "Discard & Close" discards them, also after seconds of thinking about it', async () => {
  const { page, recordingProject } = await openUnnamed()
  const clips = clipsIn(recordingProject).length
  const aside = `${recordingProject}.aside`
  // The stored state is kept aside so that it can be put back unchanged.
  renameSync(recordingProject, aside)
  // Nobody can write a file where a folder lies.
  mkdirSync(recordingProject)
  await clickRuler(page, 0.35)
  await screen.press('c')
  await page.getByText('Your last changes are not saved yet').waitFor()
  await page.evaluate(() => void window.appApi!.openHome())
  await waitFor('the question', async () => (await application.openQuestions()).length === 1)
  // From here on a save could succeed again. The pause gives a late one time to happen, and the
  // last check would then find one clip too many.
  rmSync(recordingProject, { recursive: true })
  renameSync(aside, recordingProject)
  await pause(5000)
  await application.answerQuestion('Discard & Close')
  await waitFor('the editor to go', async () => !(await application.findPage('editor')))
  expect(clipsIn(recordingProject)).toHaveLength(clips)
})

test('a recording that names no length has its whole one in the editor, and its only clip can be muted', async () => {
  const endless = join(userDataDir, 'recordings', 'endless.webm')
  // With `-live 1` ffmpeg writes the WebM as a stream, without a duration in its header. The 4.5
  // seconds show as 0:04, because the display drops the fraction.
  await writeShortVideo(endless, 4.5, ['-c:v', 'libvpx', '-live', '1'])
  const page = await openEditor(endless)
  await waitFor('the whole length', async () => (await shownTime(page)) === '0:00 / 0:04')
  await application.click(page, '[data-item-kind=clip]')
  // The key acts on the selected clip, so the selection has to be there first.
  await waitFor('the selected clip', async () => (await countOf(page, '[data-item-kind=clip][data-selected=true]')) === 1)
  await screen.press('m')
  await waitFor('the muted clip', async () => (await countOf(page, '[data-item-kind=clip] [aria-label=Muted]')) === 1)
  await waitFor('the saved clip', () => clipsIn(`${endless}.project.json`).length === 1)
  const [{ endMs, muted }] = clipsIn(`${endless}.project.json`) as { endMs: number; muted: boolean }[]
  // Rounded down, because the exact end depends on the frames: 4500 ms gives 4.
  expect([Math.floor(endMs / 1000), muted]).toEqual([4, true])
})

test('backgrounds that the user has brought along outlive a killed application and the step from an earlier version, and the next recording has the last one', async () => {
  // Without an encoding, execFileSync returns the raw bytes of the picture. Two colours give two
  // different data URLs, so the last check can tell which one was taken.
  const pictures = ['red', 'blue'].map((colour) => execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', `color=${colour}:s=64x36`, '-frames:v', '1', '-f', 'mjpeg', '-']))
  const [earlier, uploaded] = pictures.map((picture) => `data:image/jpeg;base64,${picture.toString('base64')}`)
  const settingsPath = join(userDataDir, 'app-settings.json')
  // Counts the user's own backgrounds by their remove buttons.
  const own = (page: Page) => page.getByRole('button', { name: 'Remove Wallpaper preview' }).count()
  const showBackgrounds = (page: Page) => application.click(page, '[data-testid=rail-section-scene]')

  // Stopped before the settings are written, so the running application cannot write over them and
  // the next start reads them.
  await application.stop()
  writeFileSync(settingsPath, JSON.stringify({ 'tavrix.editor.preferences': { cursorSize: 4 }, 'tavrix.editor.wallpapers': [earlier] }))
  application = await TestApplication.start({ screen, userDataDir })
  const page = await openEditor()
  await showBackgrounds(page)
  await waitFor('the earlier one', async () => (await own(page)) === 1)
  // Hands the bytes straight to the input, without a file dialog. They are the same bytes that
  // `uploaded` was built from.
  await page.locator('input[type=file]').setInputFiles({ name: 'picture.jpg', mimeType: 'image/jpeg', buffer: pictures[1]! })
  await waitFor('both', async () => (await own(page)) === 2)
  // Reads the folder anew at each call, so waitFor sees records that were added since.
  const records = () => readdirSync(join(userDataDir, 'presets')).filter((name) => name.endsWith('.json')).map((name) => readFileSync(join(userDataDir, 'presets', name), 'utf8'))
  await waitFor('its record for the next recording', () => records().some((text) => text.includes('nextBackground')))
  // The host writes them a moment later.
  await waitFor('the settings without any background', () => {
    // Both have to be true before the kill: no picture data anywhere in the settings, and no
    // wallpaper among the preferences. What the new start shows must then come from elsewhere.
    const settings = readFileSync(settingsPath, 'utf8')
    return !settings.includes('data:') && !('wallpaper' in (JSON.parse(settings) as Record<string, object>)['tavrix.editor.preferences']!)
  })
  application.process.kill('SIGKILL')
  await application.waitForExit()

  application = await TestApplication.start({ screen, userDataDir })
  // Puts "-next" before the extension, so "a.mp4" becomes "a-next.mp4". Under that path there is
  // no project file yet, so it opens as a new recording.
  const next = video.replace(/(\.\w+)$/, '-next$1')
  copyFileSync(video, next)
  const reopened = await openEditor(next)
  await showBackgrounds(reopened)
  await waitFor('both again', async () => (await own(reopened)) === 2)
  await waitFor('the new project', () => existsSync(`${next}.project.json`))
  // The whole data URL is compared: the new project must hold the blue picture, uploaded last, and
  // not the red one from the settings.
  expect((JSON.parse(readFileSync(`${next}.project.json`, 'utf8')) as { editor: { wallpaper: string } }).editor.wallpaper).toBe(uploaded)
})
