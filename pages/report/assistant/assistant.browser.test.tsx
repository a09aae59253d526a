/*
 * Plays whole talks in a real browser against a scripted assistant and a mocked `report`. A test
 * queues `replies`, opens the sheet and acts by keyboard or click. Each turn sent is kept in
 * `turns`, so a test can check both what the user sees and what the service is told. A turn that
 * finds the queue empty stays pending until the test calls `answer`, which makes slow, failed and
 * late answers possible.
 */
import type { Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AssistReply, AssistTurn } from '../../../bridge/report-records'
import { pageRoot } from '../../../testing/page-root'
import '../../shell/theme.css'
import type { ReportOptions } from '../report-options'
import { ReportSheet, useReport, type ReportPrefill } from '../report-sheet'
import { AssistantReportSheet } from './assistant-report-sheet'

/**
 * These are shared by all tests and set anew for each: `sheet` by `open`, the others in
 * `beforeEach`.
 */
let root: Root
let sheet: ReportSheet
let turns: AssistTurn[]
/** The service's next answers. Without one, a turn waits for `answer`. */
let replies: Partial<AssistReply>[]
/**
 * Belongs to the latest turn left waiting. An Error makes that turn fail, anything else resolves
 * it.
 */
let answer: (reply: Partial<AssistReply> | Error) => void

/**
 * Fills in the fields that a test leaves out, so a reply names only what matters to it.
 */
const full = (reply: Partial<AssistReply>): AssistReply => ({ conversationId: 'talk', question: null, report: null, degraded: null, ...reply })
const report = vi.fn<ReportOptions['report']>(async () => ({ success: true, issueNumber: 13 }))

const options: ReportOptions = {
  report,
  reporter: { name: 'Ada King Lovelace' },
  assistContext: { product: 'Tavrix desktop app' },
  // A turn without messages only reports events. It is answered at once and takes nothing from the
  // queue, or it would use up the reply meant for the next real message.
  assist: (turn) => {
    turns.push(turn)
    const reply = turn.messages.length ? replies.shift() : {}
    if (reply) return Promise.resolve(full(reply))
    return new Promise((done, fail) => { answer = (late) => (late instanceof Error ? fail(late) : done(full(late))) })
  },
}

/**
 * Unmounts the chat as soon as the sheet says that it is closed, and mounts a new one when it is
 * opened again.
 */
const Sheet = () => useReport(sheet, (state) => state.isAssistantOpen) && <AssistantReportSheet sheet={sheet} />

/**
 * With a type and a description given, the talk skips the first choices and sends the description
 * as its first message. `sheet` must be set before the render, which reads it.
 */
async function open(prefill?: ReportPrefill): Promise<void> {
  sheet = new ReportSheet(options, prefill)
  root.render(<Sheet />)
  await expect.element(page.getByRole('dialog')).toBeVisible()
}

beforeEach(async () => {
  // Wider than 641 pixels, so the dialog stands at the side.
  await page.viewport(720, 560)
  // Forgets earlier calls, while `report` keeps succeeding.
  vi.clearAllMocks()
  turns = []
  replies = []
  root = pageRoot()
})
afterEach(() => {
  sheet.close()
  // One test fakes the timers; left in place, they would stall the countdown of the next.
  vi.useRealTimers()
})

/**
 * Locators look up their element at each use, so they can be made before anything is on the page.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name })
const composer = page.getByRole('textbox', { name: 'Message' })
const draft = page.getByRole('textbox', { name: /edit anything$/ })
/**
 * Keys go to whatever has the focus, so this waits until the composer has it.
 */
const say = async (text: string) => {
  await expect.element(composer).toHaveFocus()
  await userEvent.keyboard(`${text}{Enter}`)
}
/**
 * Flattens events for comparing: a type alone, or "type: detail".
 */
const eventsOf = (turn: AssistTurn) => turn.events?.map(({ type, detail }) => (detail === undefined ? type : `${type}: ${detail}`))
const lastTurn = () => turns[turns.length - 1]

test('by keyboard alone from the type to a draft that files itself', async () => {
  replies = [{ question: 'When?', options: ['Always'] }, { question: "So you're saying it *always* crashes" }, { report: 'It always crashes.' }]
  await open()
  await expect.element(page.getByText("Hi Ada — what do you want to do? Pick one and I'll take it from there.")).toBeVisible()
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(page.getByRole('radiogroup', { name: 'Severity' })).toHaveFocus()
  // The group itself has the focus, so the second Tab reaches the second chip, medium.
  await userEvent.keyboard('{Tab}{Tab}{Enter}')
  await say('It{Shift>}{Enter}{/Shift}crashes')
  await expect.element(button('Always')).toBeVisible()
  await say('Always')
  // The exact match needs an element holding just this word, so the starred word must be drawn by
  // itself and without its stars.
  await expect.element(page.getByText('always', { exact: true })).toBeVisible()
  // Taken before the yes is typed, so the time measured below covers the whole countdown.
  const confirmedAt = performance.now()
  const seeItFiled = async () => {
    await expect.element(draft).toHaveFocus()
    await expect.element(draft).toHaveValue('It always crashes.')
    await expect.element(page.getByText('Bug Report sent. Thank you!')).toBeVisible()
  }
  // All of it may have passed before the hand has told of its last key.
  await Promise.all([seeItFiled(), say('yep!')])
  expect(performance.now() - confirmedAt).toBeGreaterThan(3000)
  expect(report).toHaveBeenCalledWith('BUG', 'It always crashes.', { severity: 'medium', aiConversationId: 'talk' })

  // The first turn has no conversation id yet and brings the context along.
  expect(turns[0]).toEqual({
    messages: [{ role: 'user', content: 'It\ncrashes' }], conversationId: null, screenshots: [],
    context: { product: 'Tavrix desktop app', reportType: 'BUG', imageSources: [], canReportWrenlow: false },
  })
  // Each turn sends the whole talk so far, not only the newest message.
  expect(turns[2].messages.map(({ content }) => content)).toEqual(['It\ncrashes', 'When?', 'Always', "So you're saying it *always* crashes", 'yep!'])
  // After filing, a turn without messages tells the service what became of the draft.
  expect(turns[3]).toMatchObject({ messages: [], conversationId: 'talk', context: null })
  expect(eventsOf(turns[3])).toEqual(['draft_shown', 'draft_sent: auto-filed'])
})

// Each row pairs the reason expected in the event with the act that causes it.
test.each([
  ['typing a change', () => composer.fill('x')],
  ['edited the draft', () => userEvent.keyboard('!')],
  ['changed attachments', () => sheet.addFiles([new File(['log'], 'a.log')])],
  ['pressed stop', () => button("Stop — don't send").click()],
])('a draft waits for whoever stops it by %s', async (reason, stop) => {
  // A yes to a confirmation is what starts the countdown, so the first reply offers one.
  replies = [{ question: 'Sure?', options: ["Yes, that's it"] }, { report: 'May I?' }]
  await open({ type: 'QUESTION', description: 'May I' })
  // However slow the hand is, the three seconds are not over before it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await button("Yes, that's it").click()
  await expect.element(button(/^Filing in/)).toBeVisible()
  await stop()
  await expect.element(button('Send Report')).toBeVisible()
  expect(report).not.toHaveBeenCalled()
  await button('Send Report').click()
  await expect.poll(() => report.mock.calls.length).toBe(1)
  // Only changing the text counts as edited; a draft stopped in another way still goes out as
  // drafted.
  expect(eventsOf(lastTurn())).toEqual(['draft_shown', `auto_file_stopped: ${reason}`, `draft_sent: ${reason === 'edited the draft' ? 'edited' : 'as drafted'}`])
})

test('the assistant sees what became of its draft, and a known issue or a missing severity lets no draft go by itself', async () => {
  const issue = { number: 12, title: 'Export stops', status: 'Open' }
  // The same issue comes first as related and then also as a duplicate, which changes the words
  // shown with it.
  replies = [{ question: 'Is that right?' }, { report: 'One', related: issue }, { report: 'Two of them', duplicate: issue, related: issue }]
  await open({ type: 'FEATURE_REQUEST', description: 'A wish' })
  // This yes answers a confirmation and would start the countdown, had the draft come without an
  // issue.
  await say('yes')
  await expect.element(button('Add to #12')).toBeVisible()
  await expect.element(page.getByText('Your request goes onto this issue')).toBeVisible()
  await draft.fill('One more')
  await composer.fill('Shorter')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Our team is already on this')).toBeVisible()
  expect(eventsOf(lastTurn())).toEqual(['draft_shown', 'keep_chatting: after editing'])
  // The assistant is sent the draft as the user changed it, "One more", not its own "One".
  expect(lastTurn().messages.slice(-2)).toEqual([{ role: 'assistant', content: 'One more', kind: 'report' }, { role: 'user', content: 'Shorter' }])
  await button('Add to #12').click()
  // The number goes out as a string. toEqual passes over undefined fields, so it doesn't tell
  // whether a severity key is there.
  await expect.poll(() => report.mock.calls[0]?.[2]).toEqual({ duplicateIssueNumber: '12', aiConversationId: 'talk' })
})

test('what was typed goes into the form when the assistant fails, without a late answer to it', async () => {
  // Only one reply, so the turn with "no" waits for `answer`.
  replies = [{ question: 'When?' }]
  await open({ type: 'QUESTION', description: 'Is it now?' })
  await say('no')
  answer(new Error('The network is down'))
  // The user's messages are joined line by line; the assistant's question is left out.
  await expect.poll(() => sheet.state).toMatchObject({ isAssistantOpen: false, assistantUnavailable: true, description: 'Is it now?\nno' })
  expect(sheet.state.degradeNotice).toBe('The assistant is unavailable — write your report below and send it as normal.')

  // Of a draft's text only what came after it is missing.
  replies = [{ report: 'The draft' }]
  sheet.openAssistant()
  await expect.element(draft).toHaveFocus()
  await composer.fill('And this')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('status', { name: 'Thinking' })).toBeVisible()
  await button('Write it myself instead').click()
  // The draft already contains what was said before it, so only the later message is added.
  expect(sheet.state.description).toBe('The draft\nAnd this')
  // This arrives after the chat was left. The check of `knownIssue` and `aiConversationId` below
  // shows that it changed nothing.
  answer({ report: 'Too late', duplicate: { number: 1, title: 'x' }, conversationId: 'other' })

  // Unlike the thrown error, a retryable refusal leaves the assistant available and shows the
  // service's own words.
  replies = [{ degraded: 'Come back soon.', retryable: true }]
  sheet.openAssistant()
  await expect.poll(() => sheet.state).toMatchObject({ isAssistantOpen: false, assistantUnavailable: false, degradeNotice: 'Come back soon.' })
  expect(sheet.state).toMatchObject({ description: 'The draft\nAnd this', knownIssue: null, aiConversationId: 'talk' })

  replies = [{ question: 'Well?' }]
  sheet.openAssistant()
  await expect.element(page.getByText('Well?')).toBeVisible()
  await composer.fill('half a sent')
  await button('Write it myself instead').click()
  // Text still in the composer, never sent, is carried over as well.
  expect(sheet.state.description).toBe('The draft\nAnd this\nhalf a sent')
})

test('a talk can end without a report', async () => {
  // A solution wins over a report in the same reply, so no draft appears.
  replies = [{ solved: 'Press **F5**.\nThat is all.', report: 'unused' }]
  await open({ type: 'QUESTION', description: 'How?' })
  // Double stars stay as written here, since the solution is shown as plain text.
  await expect.element(page.getByText('Press **F5**.')).toBeVisible()
  await expect.element(page.getByText('Nothing was filed — you are all set.')).toBeVisible()
  await expect.element(button('Done')).toHaveFocus()
})
