/*
 * Runs the narration panel in a real browser page against a fake host on window.wrenlow and a test
 * editor, and checks what the user sees, what the host is asked and what lands in localStorage.
 * Each test starts with the newest recording open and changes the host or the drafts before it
 * calls show(). Several tests hold an answer back and switch recordings or unmount the panel
 * meanwhile, because work under way belongs to a recording and not to the mounted panel. Playhead,
 * trims and timeline changes are played in through the editor object.
 */
import type { Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { CapturedEvent } from '../../bridge/records'
import type { ScriptRequest } from '../../bridge/script-records'
import type { StudioRequest } from '../../bridge/studio-records'
import { standInEditor } from '../../testing/narration-editor'
import { pageRoot } from '../../testing/page-root'
import { I18nProvider } from '../shell/i18n'
import { reportSlots } from '../shell/report-slots'
import '../shell/theme.css'
import { TipProvider } from '../shell/ui/tip'
import { Narration } from './narration'
import { NarrationPanel } from './narration-panel'
import { reportNarration } from './report-narration'

/**
 * The start time stands in the file name and in videoStartedAt of the host's events. That is how
 * the steps belong to `newest`, while `older` began 60 seconds earlier and gets none.
 */
const startedAt = 1_700_000_000_000
const newest = `/films/recording-${startedAt}.mp4`
const older = `/films/recording-${startedAt - 60_000}.mp4`
const steps: CapturedEvent[] = [{ t: 2000, type: 'click', label: 'New order' }, { t: 9000, type: 'note', label: 'Total' }]

/** Answers when the test lets it. */
function held<Answer>() {
  // Answers go out in the order of the requests. Answering with no request waiting throws, so the
  // tests first poll until the mock has been called.
  const waiting: ((answer: Answer) => void)[] = []
  return { ask: vi.fn((..._request: unknown[]) => new Promise<Answer>((answer) => waiting.push(answer))), answer: (answer: Answer) => waiting.shift()!(answer) }
}

/**
 * A function, so that each test gets fresh mocks. The wide Promise<unknown> types let a test
 * answer with a refusal or an error where the usual answer is a success.
 */
const usualHost = () => ({
  aiAccess: vi.fn(async (): Promise<unknown> => ({ ok: true, as: 'owner', repoId: 'shop' })),
  onAuthChanged: () => () => {},
  status: async () => null,
  getEvents: async () => ({ events: steps, sessionId: 'one', videoStartedAt: startedAt }),
  noteQuestions: vi.fn(async (_frames?: unknown): Promise<unknown> => ({ ok: true, questions: [], degraded: null })),
  generateScript: vi.fn(async (_request: unknown): Promise<unknown> => ({ ok: true, script: 'Written by the AI.', model: null })),
  refineScript: vi.fn(async (_request: unknown): Promise<unknown> => ({ ok: true, reply: '', script: null })),
  // With no earlier part and nothing being continued, a script is asked for with partsMode 'none'.
  getParts: async (): Promise<{ parts: unknown[]; continuing: boolean }> => ({ parts: [], continuing: false }),
})

let host: ReturnType<typeof usualHost>
let narration: Narration
let root: Root
let film: ReturnType<typeof standInEditor>
let end: () => void

beforeEach(async () => {
  // Must come before the recording is opened, since its draft is read from storage at that moment.
  localStorage.clear()
  // Wider than the 1100 pixels below which the log turns invisible beside an open studio; the
  // checks for visible steps depend on it.
  await page.viewport(1280, 800)
  host = usualHost()
  // The host has to be there before the first render, as NarrationPanel draws nothing without it.
  // Media paths come back unchanged, so a blob URL can serve as the path of a take.
  Object.assign(window, { wrenlow: host, appApi: { getLocalMediaUrl: async (url: string) => ({ success: true, url }) } })
  film = standInEditor()
  narration = new Narration(film.editor)
  end = reportNarration(narration)
  narration.open(newest)
  root = pageRoot()
})
// Wrapped in a function because `end` has no value yet when this line runs; each test sets its
// own.
afterEach(() => end())

/**
 * show(false) unmounts only the panel. The root, the providers and `narration` live on, as when
 * the user turns to another section.
 */
const show = (isShown = true) => root.render(
  <I18nProvider><TipProvider>{isShown && <NarrationPanel narration={narration} view="log" />}</TipProvider></I18nProvider>,
)
/**
 * Locators search anew at each use, so they can be made before anything is rendered and still hold
 * after a remount.
 */
const script = page.getByRole('textbox', { name: 'Script', exact: true })
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Null when nothing is stored. It throws on broken JSON, so it is of use for a damaged draft only
 * once that has been overwritten.
 */
const draftOf = (recording: string) => JSON.parse(localStorage.getItem(`wl.script.${recording}`) ?? 'null') as { script: string; chat: unknown[] } | null

test('what was typed a moment before leaving is there on coming back, and each recording has its own', async () => {
  // JSON that breaks off midway. Opening this recording must give an empty field, not an error.
  localStorage.setItem(`wl.script.${older}`, '{"script": "Torn')
  show()
  await script.fill('Mine')
  show(false)
  await expect.poll(() => draftOf(newest)?.script).toBe('Mine')

  show()
  await script.fill('Mine, longer')
  narration.open(older)
  // Not polled on purpose: switching recordings has to store the last typing before open()
  // returns.
  expect(draftOf(newest)?.script).toBe('Mine, longer')
  await expect.element(script).toHaveValue('')
  await script.fill('Another')
  // A page that is going away leaves no time for a delayed write, so the draft must be stored
  // within the event itself.
  window.dispatchEvent(new Event('pagehide'))
  expect(draftOf(older)?.script).toBe('Another')
  expect(reportSlots.nextPartScript).toBe('Another')

  narration.open(newest)
  await expect.element(script).toHaveValue('Mine, longer')
})

test('a script lands in the recording that it was asked for, and leaves alone what was typed meanwhile', async () => {
  const writer = held<unknown>()
  // The panel's host is this same object, so a method swapped here is the one that gets called.
  host.generateScript = writer.ask
  show()
  await button('Generate script from events').click()
  // The request has to be on its way for the newest recording before the other one is opened, or
  // the test would prove nothing.
  await expect.poll(() => writer.ask.mock.calls.length).toBe(1)
  narration.open(older)
  // Writing is tracked for each recording, so the wait of one does not block the button of the
  // other.
  await expect.element(button('Generate script from events')).toBeEnabled()
  writer.answer({ ok: true, script: 'For the newest', model: null })
  await expect.poll(() => draftOf(newest)?.script).toBe('For the newest')
  await expect.element(script).toHaveValue('')

  narration.open(newest)
  // The button has another name now that the recording has a script.
  await button('Rewrite from steps').click()
  await expect.poll(() => writer.ask.mock.calls.length).toBe(2)
  // The button rests meanwhile, and does not take the keyboard with it.
  expect(document.activeElement?.role).toBe('tabpanel')
  // Typing during the wait keeps the answer from replacing the text; it is offered behind a button
  // instead.
  await script.fill('My own words')
  writer.answer({ ok: true, script: 'Written anew', model: null })
  await button('Use AI script').click()
  await expect.element(script).toHaveValue('Written anew')
  // With the "!" in place the text differs from the script that was put in, so takeBackScript
  // declines and undo removes just that character. The text then equals "Written anew" again, and
  // the next undo brings back "My own words".
  await userEvent.keyboard('!{Control>}z{/Control}')
  await expect.element(script).toHaveValue('Written anew')
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.element(script).toHaveValue('My own words')
})

test('steps and silent moments of a newer recording say nothing of an older one', async () => {
  show()
  await expect.element(page.getByText('New order')).toBeVisible()
  expect(reportSlots.capturedEventsSnapshot).toHaveLength(2)
  narration.open(older)
  await expect.element(page.getByText('Steps are kept for the last recording only.')).toBeVisible()
  expect(reportSlots.capturedEventsSnapshot).toHaveLength(0)
  // Writing still works without steps, but no picture is taken: silent moments worked out from the
  // newer recording's steps would show the wrong places in this film.
  await button('Generate script from events').click()
  await expect.element(script).toHaveValue('Written by the AI.')
  expect(film.editor.captureFrame).not.toHaveBeenCalled()
})

test('what happens beside a new recording is not added to the one that is open', async () => {
  // Filled in when the panel subscribes, so neither may be called before something has been
  // rendered.
  let tell!: (event: CapturedEvent) => void
  let reset!: () => void
  const listen = { onLiveEvent: (listener: typeof tell) => void (tell = listener), onSessionReset: (listener: typeof reset) => void (reset = listener) }
  Object.assign(host, listen)
  show()
  await expect.element(page.getByText('New order')).toBeVisible()
  reset()
  // The new session has no stored events, so "Later" can reach the list only as the live event
  // told below.
  host.getEvents = async () => ({ events: [], sessionId: 'two', videoStartedAt: startedAt + 90_000 })
  tell({ t: 100, type: 'click', label: 'Later' })
  await expect.element(page.getByText('Steps are kept for the last recording only.')).toBeVisible()
  // The file name is one second off the session's start of 90 seconds and must still match, while
  // the recording 90 seconds before it must not.
  narration.open(`/films/recording-${startedAt + 89_000}.mp4`)
  await expect.element(page.getByText('Later')).toBeVisible()
})

test('unclear spots are looked at, then asked about; what is answered goes to the writer', async () => {
  const question = { question: 'What is it for?', options: ['Paying', 'Sending'], tMs: 9000 }
  const questions = [{ ...question, id: 'a', label: 'Total' }, { ...question, id: 'b', label: 'Code', question: 'And this?' }]
  // The same questions answer both calls: the first without pictures and the second with them.
  host.noteQuestions.mockResolvedValue({ ok: true, questions, degraded: null })
  // The moment is written into the picture, so the assertions can tell which frame was asked for.
  film.editor.captureFrame.mockImplementation(async (ms) => `picture at ${ms}`)
  show()
  await button('Generate script from events').click()
  await expect.element(page.getByRole('heading', { name: 'What is it for?' })).toBeVisible()
  expect(host.noteQuestions).toHaveBeenLastCalledWith([{ id: 'a', dataUrl: 'picture at 9000' }, { id: 'b', dataUrl: 'picture at 9000' }])
  // A skipped question is left out of noteAnswers altogether, so only the answer for "Code" is
  // expected.
  await button('Skip this').click()
  await button('Sending').click()
  // The spaces around the typed words are trimmed, and the words join the chosen option as
  // "Sending; by mail".
  await page.getByRole('textbox', { name: '…or say it in your own words' }).fill(' by mail ')
  await button('Write script').click()
  await expect.element(script).toHaveValue('Written by the AI.')
  // The trailing picture lies halfway between the last step at 9000 and the end of the film at
  // 40000: (9000 + 40000) / 2 = 24500.
  expect(host.generateScript).toHaveBeenLastCalledWith(expect.objectContaining({
    lang: 'hi', gender: 'female', style: 'demo', durationSec: 40, partsMode: 'none',
    noteAnswers: [{ label: 'Code', answer: 'Sending; by mail' }],
    visualContext: [{ tMs: 24_500, kind: 'trailing', dataUrl: 'picture at 24500' }],
  }))
  await expect.element(page.getByRole('heading', { name: 'And this?' })).not.toBeInTheDocument()
})

test('without a look at the pictures the script is written from the events alone, and says so', async () => {
  // The first call finds an unclear spot, the second one, with the pictures, is refused. The
  // script must then be written without putting the question to the user.
  host.noteQuestions
    .mockResolvedValueOnce({ ok: true, questions: [{ id: 'a', label: 'Total', question: '?', options: [], tMs: 9000 }], degraded: null })
    .mockResolvedValueOnce({ ok: false, error: 'Too large' })
  film.editor.captureFrame.mockResolvedValue('picture')
  show()
  await button('Generate script from events').click()
  await expect.element(script).toHaveValue('Written by the AI.')
  await expect.element(page.getByText('Couldn’t send your screenshots to the AI (Too large) — writing from the events alone.')).toBeVisible()
})

test('whoever may not use the AI learns why and what to do; others see what failed', async () => {
  // An error without a reason is shown as an alert and leaves the button usable. With a reason
  // that concerns access, as in the next case, the message stands outside an alert and the button
  // is disabled.
  host.generateScript.mockResolvedValueOnce({ ok: false, error: 'The writer is tired.' })
  show()
  await button('Generate script from events').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The writer is tired.')

  host.generateScript.mockResolvedValueOnce({ ok: false, reason: 'tester-ended', error: 'Your tester session has ended.' })
  await button('Generate script from events').click()
  await expect.element(page.getByText('Your tester session has ended.')).toBeVisible()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  await expect.element(button('Generate script from events')).toBeDisabled()

  // What is missing is told before any work.
  host.aiAccess.mockResolvedValueOnce({ ok: true, as: 'owner', repoId: null })
  // Coming back to the window asks for access again. The answer set just before serves that one
  // call, and later calls get the usual owner with a repo.
  window.dispatchEvent(new Event('focus'))
  await expect.element(button('Generate script from events')).toBeEnabled()
  // Forgets the calls made so far but keeps the answers, so the check below sees only what this
  // click causes.
  host.noteQuestions.mockClear()
  await button('Generate script from events').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Select a repo first')
  expect(host.noteQuestions).not.toHaveBeenCalled()

  host.aiAccess.mockResolvedValueOnce({ ok: false, reason: 'signed-out', error: '' })
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByText('AI script, voice and issues need a login.')).toBeVisible()
  // The usual answer applies again, which shows that a login made elsewhere is noticed without a
  // reload.
  window.dispatchEvent(new Event('focus'))
  await expect.element(button('Generate script from events')).toBeEnabled()
})

test('a proposal of the chat is taken on request, with what is new in it selected', async () => {
  // The reply is blank, so the chat has to show a line of its own for the change.
  host.refineScript.mockResolvedValueOnce({ ok: true, reply: ' ', script: 'One and a half. Two.' })
  show()
  await script.fill('One. Two.')
  const wish = page.getByRole('textbox', { name: 'Ask for a change, e.g. a shorter intro…' })
  await wish.fill('Longer')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Updated the script.')).toBeVisible()
  expect(host.refineScript).toHaveBeenCalledWith(expect.objectContaining({ messages: [{ role: 'user', content: 'Longer' }], currentScript: 'One. Two.' }))
  // The proposal alone changes nothing; the text is replaced only by the button.
  await expect.element(script).toHaveValue('One. Two.')
  await button('Apply to script').click()
  await expect.element(script).toHaveFocus()
  const field = script.element() as HTMLTextAreaElement
  // "One" at the start and ". Two." at the end are common to both texts, so exactly the words
  // between them are selected.
  expect(field.value.slice(field.selectionStart, field.selectionEnd)).toBe(' and a half')
  await expect.element(button('Apply to script')).not.toBeInTheDocument()
})

test('an issue that is on its way is not filed again after a look at another section', async () => {
  const filing = held<unknown>()
  // These methods are not part of the usual host, so they are added before the panel is shown.
  Object.assign(host, { getIssueContext: async () => ({ details: [], editorLog: [], debugLog: [] }), createIssue: filing.ask })
  show()
  await script.fill('Mine')
  await button('Create GitHub issue').click()
  await expect.poll(() => filing.ask.mock.calls.length).toBe(1)
  show(false)
  // Waits until the panel has really let go of its editor; otherwise the second show() might
  // merely update the mounted one.
  await expect.poll(() => narration.editorOf(narration.state.work)).toBeNull()
  show()
  // The panel takes hold of the editor a moment after it has come.
  await expect.poll(() => narration.editorOf(narration.state.work)).not.toBeNull()
  // NarrationWork.show() clears a finished issue but keeps one that is being created, so the
  // remounted panel still knows of the request.
  await expect.element(button('Creating…')).toBeDisabled()
  // The answer belongs to a request begun by the earlier mount, and its link must appear in the
  // present one.
  filing.answer({ ok: true, issueUrl: 'https://issues.example.com/7', issueNumber: 7 })
  await expect.element(page.getByRole('link', { name: 'Issue created' })).toBeVisible()
})

test('only the recording that was begun as the next part goes on with the one before, unless the user or an agent says so', async () => {
  let ask!: (request: StudioRequest) => void
  Object.assign(host, { onAutomation: (listener: typeof ask) => void (ask = listener), automationResult: async () => {} })
  const lastMode = () => (host.generateScript.mock.lastCall?.[0] as ScriptRequest | undefined)?.partsMode
  const part = page.getByRole('combobox', { name: 'Part' })
  // One earlier part makes this one "Part 2". Only the newest recording is reported as continuing,
  // so the default has to change along with the open recording.
  host.getParts = async () => ({ parts: [{}], continuing: narration.state.work.recordingPath === newest })
  show()
  await expect.element(part).toHaveTextContent('Part 2 — continue')
  await button('Generate script from events').click()
  await expect.poll(lastMode).toBe('continue')
  // An agent that does not mention parts gets 'none', although the panel still shows "continue"
  // for the user.
  ask({ id: crypto.randomUUID(), action: 'generate-script', args: {} })
  await expect.poll(lastMode).toBe('none')

  narration.open(older)
  await expect.element(part).toHaveTextContent('On its own')
  narration.open(newest)
  await expect.element(part).toHaveTextContent('Part 2 — continue')
})

/** Silence as a sound file. */
function silence(seconds: number): string {
  // One channel with one byte per sample, so the rate is also the number of bytes per second.
  // Twenty seconds make 160000 bytes of sound behind a header of 44.
  const rate = 8000
  const bytes = new DataView(new ArrayBuffer(44 + rate * seconds))
  for (const [at, letters] of [[0, 'RIFF'], [8, 'WAVEfmt '], [36, 'data']] as const) {
    for (const [place, letter] of [...letters].entries()) bytes.setUint8(at + place, letter.charCodeAt(0))
  }
  // WAV numbers are little-endian, hence `true`. The size at 4 leaves out the first 8 bytes of the
  // file: 160036 of 160044 for twenty seconds.
  for (const [at, value] of [[4, 36 + rate * seconds], [16, 16], [24, rate], [28, rate], [40, rate * seconds]] as const) bytes.setUint32(at, value, true)
  for (const [at, value] of [[20, 1], [22, 1], [32, 1], [34, 8]] as const) bytes.setUint16(at, value, true)
  // Samples of 8 bits are unsigned in WAV, so silence is the middle value 128 and not 0.
  new Uint8Array(bytes.buffer).fill(128, 44)
  return URL.createObjectURL(new Blob([bytes], { type: 'audio/wav' }))
}

test('a take is tried beside the video and put where the playhead stands', async () => {
  const take = silence(20)
  // Stored before the recording is opened, because that is when the draft and its take are read.
  // The double space and the line break must not add to the four words.
  localStorage.setItem(`wl.script.${older}`, JSON.stringify({ script: 'One two  three\nfour', audioPath: take }))
  const { editor, change } = film
  // Beyond the end of the film, which is 40 seconds long.
  editor.playheadSec = 90
  editor.seek.mockImplementation((playheadSec: number) => change({ playheadSec, isPlaying: true }))
  narration.open(older)
  show()
  await expect.element(page.getByRole('tab', { name: 'Script' })).toHaveTextContent('4 words')
  await page.getByRole('tab', { name: 'Place' }).click()
  await button('Set start at playhead').click()
  // The start is held to the end of the film, 40 and not 90, so a take of 20 seconds runs until
  // 60, which is 1:00.
  await expect.element(page.getByText(/^Voice runs 1:00, the video ends at 0:40\..* for 20s\./)).toBeVisible()
  await button('0:00').click()

  await button('Sync with video').click()
  editor.playheadSec = 7
  // The take begins at 0 on the timeline, so with the playhead at 7 its sound has to be near 7
  // too.
  await expect.poll(() => document.querySelector('audio')!.currentTime).toBeGreaterThan(6.5)
  expect(editor.muteRecording).toHaveBeenLastCalledWith(true)
  // With the beginning trimmed off, both begin later on the timeline.
  editor.firstPictureSec = 5
  // The playhead still stands at 7, but the start has moved to 5 on the timeline, so the sound
  // goes back to about 2.
  await expect.poll(() => document.querySelector('audio')!.currentTime).toBeLessThan(3)

  await button('＋ Add narration to video (at 0:00)').click()
  expect(editor.addNarration).toHaveBeenCalledWith(take, 0, 20)
  // Once the take is on the timeline the trial must end: the recording is heard again and the
  // separate player pauses, or the voice would sound twice.
  change({ narrationOnTimeline: { audioPath: take, startMs: 3000 } })
  await expect.element(page.getByText('On the timeline at 0:03')).toBeVisible()
  expect(editor.muteRecording).toHaveBeenLastCalledWith(false)
  expect(document.querySelector('audio')!.paused).toBe(true)

  // Whoever spoke while recording has two voices, and the avatar may have an older one.
  change({ heardSpokenTrack: 'mic', isAvatarOutdated: true })
  await button('Mute the microphone').click()
  await button('Open Avatar').click()
  expect([editor.muteSpokenTrack, editor.openAvatarPanel].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
  // Both hints follow the editor's state, so they go when their cause is gone and not just because
  // a button was clicked.
  change({ heardSpokenTrack: null, isAvatarOutdated: false })
  for (const name of ['Mute the microphone', 'Open Avatar']) await expect.element(button(name)).not.toBeInTheDocument()
})

test('an agent that counts in milliseconds is told that the film ends with a still picture', async () => {
  let ask!: (request: StudioRequest) => void
  const automationResult = vi.fn(async () => {})
  Object.assign(host, { onAutomation: (listener: typeof ask) => void (ask = listener), automationResult })
  localStorage.setItem(`wl.script.${older}`, JSON.stringify({ script: 'One', audioPath: silence(20) }))
  narration.open(older)
  show()
  // Waiting for the tab makes sure that the panel is up and `ask` has been filled in.
  await expect.element(page.getByRole('tab', { name: 'Place' })).toBeVisible()
  ask({ id: 'late', action: 'add-audio-to-video', args: { startSec: 5000 } })
  // Unlike the button for the playhead, the request is not held to the end of the film: 5000 is
  // taken as seconds and carried out, and the warning tells the agent of the mismatch.
  await expect.poll(() => automationResult.mock.calls).toEqual([['late', { ok: true, startSec: 5000, durationSec: 20, warning: expect.stringContaining('the video ends at 0:40') }]])
  // It takes nothing of what the user has done last along when it is undone.
  expect(film.editor.startAction.mock.invocationCallOrder[0]).toBeLessThan(film.editor.addNarration.mock.invocationCallOrder[0]!)
})
