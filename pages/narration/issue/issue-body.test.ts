/*
 * Checks the body of an issue from its parts up to the whole: the numbered steps, the cutting of
 * steps and sections to a limit, and the sharing of the budget. The limits are set low enough that
 * cutting must happen, and the lengths are checked along with the words.
 */
import { expect, test } from 'vitest'
import type { CapturedEvent } from '../../../bridge/records'
import { buildStepLines, buildStepsSection, composeIssueBody, renderIssueSection } from './issue-body'

const noContext = { details: [], editorLog: [], debugLog: [] }
const click = (t: number, label: string, url?: string): CapturedEvent => ({ t, type: 'click', label, url })

test('the steps begin with the tabs that were open, and name a page where it changes', () => {
  const tabs = [0, 200, 900].map((t): CapturedEvent => ({ t, type: 'navigate', url: 'https://a.example' }))
  // The first event is a late one, so the steps must be sorted by time. "Save" names no page, as
  // its address without the query is the one shown for "New". 65,900 ms reads as 1:05: it is cut,
  // not rounded.
  expect(buildStepLines([
    click(65_900, 'Save', 'https://a.example/x?y'), ...tabs, { t: 2000, type: 'scroll' }, click(3000, 'New', 'https://a.example/x'), click(70_000, 'Done'),
  ])).toEqual([
    '1. `0:00` Recording started with 3 tabs open',
    '2. `0:03` Clicked "New" — on `a.example/x`',
    '3. `1:05` Clicked "Save"',
    '4. `1:10` Clicked "Done"',
  ])
})

test('what has no room is counted, and no section is longer than its share', () => {
  // Each line is 20 characters wide and ends in its number, so -0 or -39 in the result tells which
  // end was kept.
  const lines = Array.from({ length: 40 }, (_, place) => `${place}`.padStart(20, '-'))
  const steps = buildStepsSection(lines, 400)
  expect(steps).toMatch(/-0\n.*_… \d+ more steps in "Recorded events" below_$/s)
  expect(steps.length).toBeLessThanOrEqual(400)
  // There is no room here for the heading, a step and the note on the rest, so the section is
  // dropped rather than left as a bare heading.
  expect(buildStepsSection(lines, 60)).toBe('')

  const section = { summary: 'Log', head: '', lines, keep: 'last' as const, omitted: (count: number) => `${count} gone` }
  const rendered = renderIssueSection(section, 300)
  expect(rendered).toMatch(/```\n\d+ gone\n.*-39\n```\n<\/details>$/s)
  expect(rendered.length).toBeLessThanOrEqual(300)
  // The fence is longer than any within, or a step's text could leave it.
  expect(renderIssueSection({ ...section, lines: ['````html'] }, 300)).toContain('\n`````\n````html\n`````\n')
})

test('a short recording is told whole; of a long one the body keeps within its budget, and short sections stay whole', () => {
  const events = [click(0, 'Save')]
  const whole = composeIssueBody(' A script ', events, { ...noContext, details: ['app: 1'] })
  expect(whole).toMatch(/^A script\n\n### What the user did\n\n1\. `0:00` Clicked "Save"\n\n<details>\n<summary>Recording details<.*<summary>Recorded events \(1\)</s)

  const many = Array.from({ length: 2000 }, (_, place) => click(place * 1000, `Button number ${place}`))
  // Events and debug lines each exceed what they can get, while the details and the editor log
  // have one line each.
  const body = composeIssueBody('A script', many, { details: ['app: 1'], editorLog: ['[1] [editor] cut'], debugLog: many.map(({ label }) => label!) }, 20_000)
  expect(body.length).toBeLessThanOrEqual(20_000)
  // The lower bound proves that unused room is handed on: with four equal shares the two short
  // sections would leave theirs nearly empty.
  expect(body.length).toBeGreaterThan(19_000)
  expect(body).toContain('[editor] cut')
  expect(body).toMatch(/… \d+ more events not shown — Copy in the editor's event log has all 2000\n```/)
  expect(body).toMatch(/Debug log \(2000 lines\)<\/summary>\n\n```\n… \d+ earlier lines not shown\n.*Button number 1999\n```/s)
})
