/*
 * Checks the texts, rows and profile figures that are derived from captured events. One small
 * helper builds the events, so a case names just the facts that matter to it. The expected texts
 * are written out in full, so a change of wording has to be made here as well.
 */
import { expect, test } from 'vitest'
import type { CapturedEvent } from '../../../bridge/records'
import { formatEventLogHeader, formatEventLogLines } from './event-log'
import { summarizeEventProfiles } from './event-profiles'
import { groupNavigationBursts } from './event-rows'
import { escapeMarkdownLabel, eventLabel, eventTooltip, stepSentence } from './event-texts'

const event = (type: string, facts: Partial<CapturedEvent> = {}): CapturedEvent => ({ t: 0, type, ...facts })

// Each row holds an event, its short label and its sentence as a step. The label keeps text as
// typed and cuts a selection of 50 characters to 40. The sentence keeps all 50, but escapes
// Markdown signs, as the asterisks around P show.
test.each<[CapturedEvent, label: string, sentence: string]>([
  [event('navigate', { url: 'https://a.example/' }), 'https://a.example/', 'Opened a page'],
  [event('click', { label: 'Save', meta: { role: 'button', tag: 'div' } }), 'Save', 'Clicked "Save" button'],
  [event('click', { meta: { tag: 'a' } }), 'Click: element', 'Clicked (unlabelled element) a'],
  [event('input', { label: 'Name', preview: 'Ada *P*' }), 'Typed in Name: "Ada *P*"', 'Typed "Ada \\*P\\*" into "Name"'],
  [event('input', { tag: 'textarea' }), 'Typed in textarea', 'Changed a field'],
  [event('select', { label: 'x'.repeat(50) }), `Selected: "${'x'.repeat(40)}"`, `Selected "${'x'.repeat(50)}"`],
  [event('idle', { durationMs: 3600 }), 'Idle 4s', 'idle'],
  [event('paste', { label: 'Search' }), 'Paste', 'Pasted into "Search"'],
  [event('copy'), 'Copy', 'Copied'],
  [event('note', { label: 'Total', note: 'explain `this` [now] and not one word less' }), '📌 Explain: Total', 'Marked "Total" (explain \\`this\\` \\[now\\] and not …)'],
  // What extensions may tell in future, and names that every object has.
  [event('constructor', { label: 'B' }), 'Click: B', 'constructor "B"'],
])('%o in words', (captured, label, sentence) => {
  expect([eventLabel(captured), stepSentence(captured)]).toEqual([label, sentence])
})

test('a label that is too long for a line ends in a sign for that', () => {
  // The line break and the space after it become one space. "a b" and 116 of the 200 letters make
  // 119 characters, and the ellipsis brings the line to 120.
  expect(escapeMarkdownLabel(`a\n b${'c'.repeat(200)}`)).toBe(`a b${'c'.repeat(116)}…`)
})

test('the tooltip tells everything that is known of a marked place', () => {
  // The facts come out in a fixed order, not in that of the object. The context loses its outer
  // spaces, the empty controls value gets no line, and 1840 ms reads as 1.8s.
  expect(eventTooltip(event('note', {
    label: 'Total', durationMs: 1840, url: 'https://a.example/cart',
    meta: { tag: 'input', inputType: 'number', fullText: 'Total 12', heading: 'Cart', section: 'section', context: ' 3 items ', controls: '', href: 'https://b.example' },
  })).split('\n')).toEqual([
    'Explain: Total', 'Pointed at: Text field (number)', 'Its text: Total 12', 'Inside: Cart', 'Around it: 3 items', 'Goes to: https://b.example',
    'Held Shift 1.8s', 'Page: https://a.example/cart',
  ])
  expect(eventTooltip(event('hover'))).toBe('Hovered: (nothing under the pointer)')
})

test('pages that open together make one row, from three on', () => {
  // The last page comes just 200 ms after the one before, yet stays outside, while a gap of 600 ms
  // is bridged earlier. Closeness to the previous page is thus not what decides.
  const rows = groupNavigationBursts([0, 300, 900, 1100].map((t) => event('navigate', { t })))
  expect(rows.map((row) => row.burst?.length ?? 1)).toEqual([3, 1])
})

test('the log tells of profiles only where there are several, by the sites they were at', () => {
  // The latest event stands first on purpose: the summary must still put ada first, who starts at
  // 0, while the log lines keep the order they are given.
  const events = [
    event('click', { t: 5000, client: 'bob-is-long', preview: 'x', durationMs: 0 }),
    event('navigate', { t: 0, client: 'ada', label: 'Shop', url: 'https://shop.example/a', meta: { role: 'tab', empty: '' } }),
    event('navigate', { t: 3000, client: 'ada', url: 'https://other.example' }),
  ]
  // ada's 5000 ms reach up to the click at 5000, beyond her own last event at 3000. The click ends
  // the recording, so its profile gets 0, and without a url its label is the start of the client's
  // id.
  expect(summarizeEventProfiles(events)).toEqual([
    { client: 'ada', label: 'shop.example', firstT: 0, activeMs: 5000, count: 2 },
    { client: 'bob-is-long', label: 'bob-is', firstT: 5000, activeMs: 0, count: 1 },
  ])
  expect(formatEventLogHeader(events)).toBe(
    `Wrenlow event log\npage: https://shop.example/a\nevents: 3\nprofiles: P1 shop.example 5s · P2 bob-is 0s\n${'='.repeat(50)}\n`)
  // Without the click just one profile is left, so the header has no line for profiles.
  expect(formatEventLogHeader(events.slice(1))).not.toContain('profiles')
  // A duration of 0 is still printed, whereas an empty meta value is left out.
  expect(formatEventLogLines(events).slice(0, 2)).toEqual([
    '01. [5s] CLICK: "x"\n      duration: 0s',
    '02. [0s] NAVIGATE: Shop\n      url: https://shop.example/a\n      role: tab',
  ])
})
