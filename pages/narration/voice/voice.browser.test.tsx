import type { Root } from 'react-dom/client'
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { NarrationResult } from '../../../bridge/narration-records'
import type { StudioRequest } from '../../../bridge/studio-records'
import { standInEditor } from '../../../testing/narration-editor'
import { pageRoot } from '../../../testing/page-root'
import { I18nProvider } from '../../shell/i18n'
import { readRecordingNote, writeRecordingNote } from '../../shell/recording-notes'
import '../../shell/theme.css'
import { TipProvider } from '../../shell/ui/tip'
import { Narration } from '../narration'
import { readDraft } from '../narration-draft'
import { NarrationPanel } from '../narration-panel'

const [shop, garden] = ['/films/shop.mp4', '/films/garden.mp4']
/**
 * The line belongs to second 2 of the film. With 0 there would be no moment to pace to, and the
 * voice would just be placed.
 */
const spoken: NarrationResult = { ok: true, path: '/take.wav', durationSec: 8, segments: [{ atSec: 2, spokenSec: 0 }] }

let root: Root
let narration: Narration
/**
 * Set when the panel starts to listen and made a no-op when it stops, so a request sent without a
 * panel goes nowhere.
 */
let request: (asked: Partial<StudioRequest>) => void
/** Ends the voice's work. */
let speak: (result: NarrationResult) => void
/**
 * Made once for all tests, so the setup has to clear their calls.
 */
const generateNarration = vi.fn()
const automationResult = vi.fn()
let film: ReturnType<typeof standInEditor>

beforeEach(async () => {
  // Comes before the narration is made, so that nothing an earlier test stored is there when the
  // recording opens.
  localStorage.clear()
  vi.clearAllMocks()
  await page.viewport(1280, 800)
  // Each call puts its own resolver into `speak`, so `speak` ends the latest request and must not
  // be called before one was made.
  generateNarration.mockImplementation(() => new Promise((done) => { speak = done }))
  // Both objects are built anew for each test, so a method replaced in one does not reach the
  // next.
  Object.assign(window, {
    appApi: { generateNarration, onNarrationProgress: () => () => {}, getLocalMediaUrl: async () => ({ success: false }) },
    wrenlow: { automationResult, onAutomation: (listen: typeof request) => { request = listen; return () => { request = () => {} } } },
  })
  film = standInEditor({ timelineDurationSec: 20, videoDurationSec: 20 })
  narration = new Narration(film.editor)
  narration.open(shop)
  // The generate button is disabled while the script is blank.
  narration.state.work.edit({ script: 'Hello.' })
  root = pageRoot()
})

/**
 * Hiding takes only the panel away. The narration lives outside React, so its work and a pending
 * take go on.
 */
const show = (isShown = true) => root.render(
  <I18nProvider><TipProvider>{isShown && <NarrationPanel narration={narration} view="log" />}</TipProvider></I18nProvider>,
)
const openVoiceStep = () => page.getByRole('tab', { name: 'Voice' }).click()
const button = (name: string | RegExp) => page.getByRole('button', { name })

// Both ways of leaving end with no editor for the work: one opens another recording, the other
// removes the panel.
test.each([
  ['another recording', () => narration.open(garden), () => narration.open(shop)],
  ['another section', () => show(false), () => show()],
])('a take that comes while %s is shown leaves the video alone, which can follow it afterwards', async (_, leave, comeBack) => {
  show()
  await openVoiceStep()
  await button('Generate narration').click()
  // Kept here because `narration.state.work` is the garden's work once that recording is open.
  const { work } = narration.state
  leave()
  await expect.element(button(/^Starting…/)).not.toBeInTheDocument()
  // The panel lets go of the editor a moment after it has left the page.
  await expect.poll(() => narration.editorOf(work)).toBeNull()
  speak(spoken)
  // This turns false last, in the `finally` of `voiceScript`, so the draft and the editor have had
  // their calls by then.
  await expect.poll(() => work.state.voice.isGenerating).toBe(false)
  expect(work.state.draft.audioPath).toBe('/take.wav')
  // Joins the calls of both mocks: neither were clips paced nor was a voice placed.
  expect([film.editor.applyAutoPace, film.editor.addNarration].flatMap(({ mock }) => mock.calls)).toEqual([])
  await expect.element(button('Pace video to voice')).not.toBeInTheDocument()

  // Also in a window that was opened since.
  expect(readDraft(shop).timing).toEqual({ durationSec: 8, segments: spoken.ok && spoken.segments })
  comeBack()
  await button('Pace video to voice').click()
  expect(film.editor.addNarration.mock.calls).toEqual([['/take.wav', 0, 8]])
  film.change({ isPaced: true, narrationOnTimeline: { audioPath: '/take.wav', startMs: 0 } })
  await expect.element(button('Pace video to voice')).not.toBeInTheDocument()
  await openVoiceStep()
  await expect.element(page.getByText(/^Video paced to the voice/)).toBeVisible()

  // Pacing is undone, which the voice on the timeline may outlive.
  film.change({ isPaced: false })
  // The work still holds the outcome 'paced'. `PaceNotice` hides it because the film is no longer
  // paced.
  await expect.element(page.getByText(/^Video paced to the voice/)).not.toBeInTheDocument()
  await button('Pace video to voice').click()
  expect(film.editor.applyAutoPace).toHaveBeenCalledTimes(2)
  // Both pacings used the one take. Following it later asks for no new voice.
  expect(generateNarration).toHaveBeenCalledOnce()
})

test('a take that was finished while no window was open is offered with its recording', async () => {
  writeRecordingNote(garden, 'script', { script: 'Hello.', audioPath: '/old.wav' })
  // The new take lies in a note of its own beside the script's note, which still names the old
  // one. On opening, the new one wins.
  writeRecordingNote(garden, 'newTake', { audioPath: '/new.wav', takeVoice: 'ritu', timing: { durationSec: 8, segments: [{ atSec: 2, spokenSec: 0 }] } })
  narration.open(garden)
  show()
  await button('Pace video to voice').click()
  expect(film.editor.addNarration.mock.calls).toEqual([['/new.wav', 0, 8]])
  narration.state.work.edit({ script: 'Hello again.' })
  // The first edit writes the take into the draft, so the separate note is no longer needed and is
  // gone.
  expect(readRecordingNote(garden, 'newTake')).toBeNull()
  expect(readDraft(garden)).toMatchObject({ script: 'Hello again.', audioPath: '/new.wav', takeVoice: 'ritu' })
})

test('clips that the user has cut stay, and the panel says so', async () => {
  film.editor.applyAutoPace.mockReturnValueOnce({ ok: false, reason: 'clips-edited' })
  Object.assign(window.appApi!, { getLocalMediaUrl: async () => ({ success: true, url: 'data:,' }) })
  show()
  await openVoiceStep()
  await button('Generate narration').click()
  await expect.element(button(/^Starting…/)).toBeDisabled()
  speak(spoken)
  // The studio has gone on to its third step by itself, since the user was still on the step where
  // the take was asked for.
  await expect.element(button(/Add narration to video/)).toBeVisible()
  await expect.element(page.getByText(/^Video left as is/)).toBeVisible()
  await openVoiceStep()
  // A refused pacing returns before the voice is placed.
  expect(film.editor.addNarration).not.toHaveBeenCalled()
  // The answer is known to be no until the clips are whole again.
  film.change({ canBePaced: false })
  await expect.element(button('Pace video to voice')).not.toBeInTheDocument()
  film.change({ canBePaced: true })
  await expect.element(button('Pace video to voice')).toBeVisible()

  // Each gender comes back with the voice that it had.
  await button('Edit').click()
  await page.getByRole('radio', { name: 'Neha' }).click()
  // Names match by substring and without regard to case, so 'Male' would also find 'Female' if it
  // were not exact.
  await page.getByRole('radio', { name: 'Male', exact: true }).click()
  await page.getByRole('radio', { name: 'Female' }).click()
  // Choosing Neha stored her as the last female voice, and the way back through 'Male' reads that
  // setting.
  await expect.element(page.getByRole('radio', { name: 'Neha' })).toBeChecked()
  await button("Regenerate in Neha's voice").click()
  speak({ ok: false, error: 'No voice today.' })
  await expect.element(page.getByText('No voice today.')).toBeVisible()
  // A failure sets only the error. The draft's take is replaced after a successful answer alone.
  expect(narration.state.work.state.draft.audioPath).toBe('/take.wav')
  await expect.element(page.getByRole('tab', { name: 'Voice' })).toHaveTextContent('Voiceready')
})

test('a take that comes while the next script is written leaves the writer alone', async () => {
  show()
  await openVoiceStep()
  await button('Generate narration').click()
  // This changes the studio's step, so `voiceScript` finds another step than it started from and
  // does not move on to the third.
  await page.getByRole('tab', { name: 'Script' }).click()
  const script = page.getByRole('textbox', { name: 'Script', exact: true })
  await script.fill('Hello again')
  speak(spoken)
  await expect.poll(() => narration.state.work.state.voice.isGenerating).toBe(false)
  await expect.element(script).toHaveFocus()
})

test('a request that the host repeats is carried out once, also by a panel that has gone and come back', async () => {
  show()
  await expect.element(page.getByRole('tab', { name: 'Voice' })).toBeVisible()
  // The id marks the repeats: the same object is sent three times, the last time to a new panel
  // while the voice is still pending.
  const asked = { id: crypto.randomUUID(), action: 'generate-audio', args: { lang: 'en' } } as const
  request(asked)
  request(asked)
  show(false)
  await expect.element(page.getByRole('tab', { name: 'Voice' })).not.toBeInTheDocument()
  show()
  await expect.element(page.getByRole('tab', { name: 'Voice' })).toBeVisible()
  request(asked)
  speak(spoken)
  await expect.poll(() => automationResult.mock.calls).toEqual([[asked.id, { ok: true, audioPath: '/take.wav', audioDurationSec: null }]])
  // The script comes from the open draft and the language from the request's arguments.
  expect(generateNarration.mock.calls).toEqual([['Hello.', expect.objectContaining({ lang: 'en' })]])

  request({ id: 'add', action: 'add-audio-to-video', args: {} })
  // `as never` lets an action through that the type does not know.
  request({ id: 'odd', action: 'sing' as never })
  // Leaves out the answer checked above, and sorts because the two others may come in either
  // order.
  await expect.poll(() => automationResult.mock.calls.slice(1).sort()).toEqual([
    ['add', { ok: false, error: 'Could not read the audio length.' }], ['odd', { ok: false, error: 'Unknown action sing' }],
  ])
})
