// What an agent can do with the application, through nothing but its tools. The first test reads as a guide for whoever
// writes one.

import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { freePort } from '../testing/free-port'
import { Agent } from './support/agent'
import { makePlainBuild, TestApplication } from './support/application'
import { ClockWindow } from './support/clock-window'
import { pause, TestScreen, waitFor } from './support/screen'

/**
 * Rejects when the program ends with an error code, which fails the test that called it.
 */
const run = promisify(execFile)

/**
 * Shared by the tests, which build on one another: the first leaves the editor open, the second
 * names its project "A tour", and the third looks for the file of that name. They cannot be
 * reordered, and the later ones cannot run alone.
 */
let folder: string
let downloads: string
let screen: TestScreen
let clock: ClockWindow
let application: TestApplication
let agent: Agent

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrix-agent-'))
  downloads = join(folder, 'downloads')
  mkdirSync(downloads)
  // This is where Linux desktops note the user's folders. Since XDG_CONFIG_HOME points to the same
  // place below, exports land in the temporary folder and not in the real downloads.
  writeFileSync(join(folder, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${downloads}"\n`)
  screen = await TestScreen.open({ width: 1440, height: 900 })
  clock = await ClockWindow.open(screen, { title: 'Clock', x: 60, y: 60, width: 640, height: 360 })
  const port = await freePort()
  application = await TestApplication.start({ screen, environment: { TAVRIX_MCP_PORT: String(port), XDG_CONFIG_HOME: folder } })
  agent = await Agent.connect(port)
  // The application answers before its page is drawn; the tests can click from here on.
  await agent.do('wait_for_text', { value: 'New Recording' })
})
afterAll(async () => {
  // The question marks are for a beforeAll that failed halfway: what was opened is still closed,
  // in the reverse order of opening.
  await agent?.close()
  await application?.stop()
  clock?.close()
  await screen?.close()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * Digits alone may stand between the dash and the ending: recording-12.mp4 counts as a take,
 * recording-12-extra.mp4 does not.
 */
const takes = () => readdirSync(join(application.userDataDir, 'recordings')).filter((name) => /^recording-\d+\.mp4$/.test(name))

/** How much of the picture is green, at each tenth of a second. The recording throws a shadow. */
async function greenShares(film: string): Promise<number[]> {
  // Small on purpose: 64 by 36 makes 2304 pixels, or 6912 bytes a frame, and shares of the picture
  // need no more.
  const [width, height] = [64, 36]
  // Taking the nearest pixel avoids mixed colours at edges. The output is raw bytes, so it must
  // not be decoded as text. The limit of 67,108,864 bytes holds about 9,700 frames, some 16
  // minutes of film.
  const { stdout } = await run('ffmpeg', [
    '-v', 'error', '-i', film, '-vf', `fps=10,scale=${width}:${height}:flags=neighbor`, '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-',
  ], { encoding: 'buffer', maxBuffer: 1 << 26 })
  const pixels = width * height
  return Array.from({ length: stdout.length / 3 / pixels }, (_, frame) => {
    // Green has to exceed both other colours by more than 50. A shadowed 0,120,0 still counts; a
    // greyish 100,140,90 does not, as 140 is below 150.
    const isGreen = (pixel: number) => stdout[pixel * 3 + 1] > 50 + Math.max(stdout[pixel * 3], stdout[pixel * 3 + 2])
    return Array.from({ length: pixels }, (_, place) => isGreen(frame * pixels + place)).filter(Boolean).length / pixels
  })
}

test('an agent records a window, gives it a background and a zoom, and exports the film', async () => {
  // Its user works on in another program.
  await screen.tell('xdotool', 'windowactivate', '--sync', String(clock.id))

  // Home is open. Its button brings the recording bar with its countdown of "3s", where a source is chosen.
  await agent.do('click', { text: 'New Recording' })
  // The words of the bar show that it has opened; a click sent earlier could find no "Screen" to
  // press.
  await agent.do('wait_for_text', { value: '3s' })
  await agent.do('click', { text: 'Screen' })
  await agent.do('wait_for_text', { value: 'Clock' })
  await agent.do('click', { text: 'Clock' })

  // The answer comes after the countdown, when the first picture has been taken.
  expect(JSON.parse(await agent.do('start_recording'))).toMatchObject({ ok: true, recording: true })
  // Decides the length of the film, and with it the number of samples expected below.
  await pause(6000)
  expect(JSON.parse(await agent.do('stop_recording'))).toEqual({ ok: true, recording: false })

  // The editor opens by itself. What can be pressed there is found by its words.
  await agent.do('wait_for_text', { value: 'Captured steps' })
  expect(await agent.do('list_windows')).toContain('"title": "Tavrix Editor"')
  await agent.do('click', { text: 'Scene' })
  await agent.do('click', { text: 'Color' })
  // Pure green, the colour that greenShares looks for in the finished film.
  await agent.do('click', { text: 'Color #00FF00' })
  await agent.do('click', { text: 'Add Zoom' })
  await agent.do('click', { text: '5×' })

  // No dialog asks an agent where the film goes: it lies in the folder for downloads.
  await agent.do('click', { text: 'Export' })
  await agent.do('click', { text: 'Low' })
  await agent.do('click', { text: 'Export Video' })
  await agent.do('wait_for_text', { value: 'Exported successfully', timeoutMs: 90_000 })

  const [film, ...others] = readdirSync(downloads)
  // Named after the moment of the recording.
  expect(film).toMatch(/^\w+ \d+, \d+\.\d\d.*\.mp4$/)
  // One film and nothing beside it, so no partial or temporary file is left in the folder.
  expect(others).toEqual([])
  const shares = await greenShares(join(downloads, film))
  // Six seconds at ten samples a second make about 60; at least 59 are asked for.
  expect(shares.length).toBeGreaterThan(58)
  // More than a twentieth of the last picture, which is at least 116 of its 2304 pixels, shows the
  // background.
  expect(shares.at(-1)).toBeGreaterThan(0.05)
  // The zoom leaves less of it, though not much less at the window's edge, where the hand was last.
  expect(Math.min(...shares.slice(0, 15))).toBeLessThan(shares.at(-1)! * 0.7)

  // The clock was given the keyboard at the start and still has it: the agent's work has not taken
  // it from the user.
  expect(Number(await screen.tell('xdotool', 'getwindowfocus'))).toBe(clock.id)
})

test('menus, lists, sliders, fields and dialogs are worked by their words and by reference', async () => {
  await agent.do('click', { text: 'Aspect ratio' })
  await agent.do('click', { text: '1:1' })
  // The reference is not used. Looking for the button under its new name checks that the choice
  // was taken.
  await agent.refOf('button "Aspect ratio: 1:1"')

  await agent.do('click', { text: 'Captions' })
  // By reference, since the element is named by its role and label together; the option in the
  // open list is found in the same way.
  await agent.do('click', { ref: await agent.refOf('combobox "Language"') })
  await agent.do('click', { ref: await agent.refOf('option "German"') })
  await agent.refOf('combobox "Language" value="German"')

  await agent.do('click', { text: 'Scene' })
  // A click goes to the middle of what it names, and keys from there on.
  await agent.do('click', { text: 'Shadow' })
  // The click on the middle has set the slider to 50%, and one step to the right makes the 51%
  // expected below.
  await agent.do('press_key', { key: 'Right' })
  await agent.refOf('slider "Shadow" value="51%"')

  await agent.do('click', { text: 'Rename project' })
  // Selects the old name, so that the typed one replaces it instead of being added to it.
  await agent.do('press_key', { key: 'a', modifiers: ['control'] })
  await agent.do('type_text', { value: 'A tour' })
  await agent.do('press_key', { key: 'Enter' })
  await agent.do('wait_for_text', { value: 'A tour' })
  // Enter has ended the renaming, so no field is left to type into, and the tool says so instead
  // of losing the text.
  expect(await agent.ask('type_text', { value: 'into nothing' })).toMatch(/^error: No text field has the keyboard/)

  await agent.do('click', { text: 'Settings' })
  await agent.do('click', { text: 'Shortcuts' })
  await agent.do('wait_for_text', { value: 'Keyboard Shortcuts' })
  expect(await agent.ask('click', { text: 'Export' })).toBe('error: <button> "Export" is covered by dialog "Keyboard Shortcuts". Close or move that first.')
  await agent.do('press_key', { key: 'Escape' })
  // Put unescaped into a quoted attribute selector, this would close it and go on to match
  // buttons. It has to be looked for as plain words, which are nowhere to be found.
  const trick = '"] , button'
  for (const query of [{ text: trick }, { ref: trick }]) expect(await agent.ask('click', query)).toMatch(/^error: Nothing matches /)
})

test('a start saves what is open and begins one recording, however often it is asked for; a stop also calls off a countdown', async () => {
  // Counted before the start, because the first test has already left a take.
  const earlier = takes()
  await agent.do('click', { text: 'Scene' })
  await agent.do('click', { text: 'Color #0000FF' })
  // The bar does not exist yet.
  const starts = (await Promise.all([agent.do('start_recording'), agent.do('start_recording')])).map((answer) => JSON.parse(answer) as { ok: boolean })
  // Either may arrive first.
  expect(starts.sort((one, other) => Number(other.ok) - Number(one.ok)))
    .toMatchObject([{ ok: true, recording: true }, { ok: false, error: 'Already starting or stopping' }])
  const project = readFileSync(join(application.userDataDir, 'recordings', 'Projects', 'A tour.tavrix'), 'utf8')
  // Nobody pressed save after the colour was chosen, so finding it in the file shows that the
  // start stored the project.
  expect(JSON.parse(project).editor.wallpaper).toBe('#0000FF')
  await agent.do('stop_recording')
  await agent.do('wait_for_text', { value: 'Background' })
  // Two requests, one new take.
  expect(takes()).toHaveLength(earlier.length + 1)

  // The bar of this take stays until all of it is stored.
  await waitFor('the bar to go', async () => !(await application.findPage('hud-overlay')))
  await application.countLong()
  await agent.do('click', { text: 'New recording' })
  const bar = await application.page('hud-overlay')
  // Swallows the bar's first three answers: the counter goes 3, 2, 1, and the fourth call finds 0
  // and gets through. This stands for answers that are lost on the way.
  await bar.evaluate(() => {
    const { remoteRecordAck } = window.wrenlow!
    let lost = 3
    window.wrenlow!.remoteRecordAck = (...answer) => void (lost-- > 0 || remoteRecordAck(...answer))
  })
  // Not awaited, because the answer comes after the countdown has been called off below.
  const begun = agent.ask('start_recording')
  // The countdown must be there before it can be cancelled.
  await application.page('countdown')
  await bar.evaluate(() => window.appApi!.cancelCountdown())
  // It is asked for again until it is answered, and does not begin again.
  expect(JSON.parse(await begun)).toMatchObject({ ok: false, recording: false, error: expect.stringContaining('did not begin') })
  // Its window closes a moment later than the recorder rests.
  await waitFor('no countdown', async () => await application.findPage('countdown') === null)

  // The same again, but this time the stop comes from the agent's own tool and not from the bar,
  // and the waiting start is told a different reason.
  const next = agent.ask('start_recording')
  await application.page('countdown')
  expect(JSON.parse(await agent.ask('stop_recording'))).toEqual({ ok: true, recording: false })
  expect(JSON.parse(await next)).toMatchObject({ ok: false, recording: false, error: 'The recording was called off.' })
  // Still one more than at the beginning: neither of the cancelled countdowns has left a film.
  expect(takes()).toHaveLength(earlier.length + 1)
})

test('a message box is answered like any window, and the one that waits for it takes no clicks', async () => {
  // A build with a single button, whose word tells which page is open: "Edit" on Home, "Leave" in
  // the editor. The editor reports unsaved changes at once, so leaving it brings up the question.
  const root = makePlainBuild(`<!doctype html><title>Tavrix</title><body><button></button>
    <script>
      const button = document.querySelector('button')
      const isEditor = location.search.includes('editor')
      button.textContent = isEditor ? 'Leave' : 'Edit'
      button.onclick = () => isEditor ? appApi.openHome() : appApi.switchToEditor()
      if (isEditor) {
        appApi.setHasUnsavedChanges(true)
        appApi.onRequestSaveBeforeClose(() => false)
      }
    </script>`)
  // The application of the earlier tests is still running on the other port.
  const port = await freePort()
  const plain = await TestApplication.start({ screen, root, environment: { TAVRIX_MCP_PORT: String(port) } })
  const other = await Agent.connect(port)
  try {
    await other.do('wait_for_text', { value: 'Edit' })
    await other.do('click', { text: 'Edit' })
    await other.do('wait_for_text', { value: 'Leave' })
    await other.do('click', { text: 'Leave' })
    await other.do('wait_for_text', { value: 'You have unsaved changes.' })
    const windows = JSON.parse(await other.do('list_windows')) as { id: number; title: string; url: string }[]
    const editor = windows.find(({ url }) => url.includes('editor'))!
    const question = windows.find(({ title }) => title === 'Unsaved Changes')!
    // Aimed at the editor by its number, because without one the click could go to another window.
    expect(await other.ask('click', { windowId: editor.id, text: 'Leave' }))
      .toBe(`error: Window ${editor.id} waits for an answer to "Unsaved Changes". Answer it in window ${question.id} first.`)
    // Cancel keeps the editor open, which is why "Leave" can be pressed a second time and the
    // question comes back.
    await other.do('click', { text: 'Cancel' })
    await waitFor('the question to go', async () => !(await other.do('list_windows')).includes('Unsaved Changes'))
    await other.do('click', { text: 'Leave' })
    await other.do('wait_for_text', { value: 'You have unsaved changes.' })
    // The other way out: the changes are given up and Home appears, recognised by its "Edit".
    await other.do('click', { text: 'Discard & Close' })
    await other.do('wait_for_text', { value: 'Edit' })
    const [home] = JSON.parse(await other.do('list_windows')) as { id: number }[]
    // Home can be read before it stands on the screen.
    await waitFor('Home in the taskbar', async () => {
      // Repeated until a harmless hover is refused, since a window that is not yet visible cannot
      // be found and minimised in the first round.
      for (const { id, visible } of await screen.findWindows('Tavrix')) if (visible) await screen.tell('xdotool', 'windowminimize', String(id))
      return (await other.ask('hover', { windowId: home!.id, x: 5, y: 5 })).startsWith('error')
    })
    // One refusal for tools that look, click or point, whether the window is given by number or
    // found through a word on its page.
    for (const [tool, query] of [['screenshot_window', { windowId: home!.id }], ['click', { text: 'Edit' }], ['hover', { windowId: home!.id, x: 5, y: 5 }]] as const) {
      expect(await other.ask(tool, query)).toBe(`error: Window ${home!.id} is minimised. Only the user can bring it back, from the taskbar.`)
    }
  } finally {
    await other.close()
    // The application is stopped before its files are removed, as it runs from that folder.
    await plain.stop()
    rmSync(root, { recursive: true, force: true })
  }
})
