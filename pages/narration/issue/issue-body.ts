// An issue about a recording: its script, what the user did, and everything a developer may look up.

import type { CapturedEvent } from '../../../bridge/records'
import type { IssueContext } from '../../../bridge/script-records'
import { minutesAndSeconds } from '../../model/wording'
import { formatEventLogHeader, formatEventLogLines } from '../events/event-log'
import { urlHostAndPath } from '../events/event-profiles'
import { stepSentence } from '../events/event-texts'
import { pluralize } from '../wording'

/** The service takes no longer ones. */
const BUDGET = 65_000
/**
 * The part of the budget left by the script that the steps may take: with 20,000 and a script of 8
 * characters it is 0.4 × 19,992, rounded down to 7996.
 */
const STEPS_SHARE = 0.4
/**
 * Pages opened before this moment count as tabs that were open at the start; one at exactly 1000
 * ms is a step of its own.
 */
const OPENED_TABS_MS = 1000

/**
 * They get no numbered step, but composeIssueBody still passes them to the event log.
 */
const skippedStepEventTypes = ['scroll', 'idle', 'mutate', 'hover', 'page']

/** The lines from one end that fit together. */
function fitting(lines: readonly string[], room: number, keep: 'first' | 'last'): string[] {
  const fromEnd = keep === 'last' ? lines.toReversed() : lines
  // Begins at -1 because joined lines have one line break fewer than there are lines. Three lines
  // of 20 characters count 20, 41 and 62, so a room of 61 keeps two.
  let length = -1
  const tooMany = fromEnd.findIndex((line) => (length += line.length + 1) > room)
  // A negative index means that no line went over, so all stay. A negative room keeps none.
  const kept = tooMany < 0 ? [...fromEnd] : fromEnd.slice(0, tooMany)
  return keep === 'last' ? kept.reverse() : kept
}

export function buildStepLines(events: readonly CapturedEvent[]): string[] {
  const byTime = events.toSorted((a, b) => a.t - b.t)
  const tabs = byTime.filter(({ type, t }) => type === 'navigate' && t < OPENED_TABS_MS)
  // A single early page is told as an ordinary step. From two on they become one opening line, and
  // the loop skips them.
  const isBegunWithTabs = tabs.length > 1
  const lines = isBegunWithTabs ? [`\`0:00\` Recording started with ${tabs.length} tabs open`] : []
  let shown = ''
  for (const event of byTime) {
    if (skippedStepEventTypes.includes(event.type) || (isBegunWithTabs && tabs.includes(event))) continue
    // The place is put in a code span, which a backtick of its own would end.
    const place = urlHostAndPath(event.url ?? '').replaceAll('`', '')
    // A step without a url leaves the shown page as it was, so the next step on that page does not
    // name it again.
    const isElsewhere = place !== '' && place !== shown
    if (isElsewhere) shown = place
    // A time before the start is shown as 0:00.
    lines.push(`\`${minutesAndSeconds(Math.max(0, event.t / 1000))}\` ${stepSentence(event)}${isElsewhere ? ` — on \`${place}\`` : ''}`)
  }
  return lines.map((line, place) => `${place + 1}. ${line}`)
}

/**
 * Gives all steps if they fit, otherwise the first ones and a count of the rest, or an empty text
 * when there are none or not even one fits.
 */
export function buildStepsSection(lines: readonly string[], share: number): string {
  const heading = '\n\n### What the user did\n\n'
  const whole = heading + lines.join('\n')
  if (lines.length > 0 && whole.length <= share) return whole
  const overflow = (count: number) => `\n\n_… ${pluralize(count, 'more step')} in "Recorded events" below_`
  // The note is measured with the count of all lines. The real count is smaller and has no more
  // digits, so the result stays within the share.
  const kept = fitting(lines, share - heading.length - overflow(lines.length).length, 'first')
  return kept.length === 0 ? '' : heading + kept.join('\n') + overflow(lines.length - kept.length)
}

export interface IssueSection {
  readonly summary: string
  readonly head: string
  readonly lines: readonly string[]
  /** From which end lines stay when there is no room for all. */
  readonly keep: 'first' | 'last'
  /**
   * Also called with the count of all lines to reserve room, so its text must not grow when the
   * count falls.
   */
  readonly omitted: (count: number) => string
}

/**
 * Renders a folded section with its lines in a code block. Beyond the limit it drops lines from
 * one end and puts the note where they are missing; if no line fits, the whole section goes.
 */
export function renderIssueSection({ summary, head, lines, keep, omitted }: IssueSection, limit: number): string {
  const ticks = [head, ...lines].join('\n').match(/`+/g) ?? []
  // A code block ends at a run of backticks at least as long as its opening, so the fence is one
  // longer than the longest run within, and at least three: four within make it five.
  const fence = '`'.repeat(Math.max(3, ...ticks.map((run) => run.length + 1)))
  const opening = `\n\n<details>\n<summary>${summary}</summary>\n\n${fence}\n${head}`
  const closing = `\n${fence}\n</details>`
  const whole = opening + lines.join('\n') + closing
  if (whole.length <= limit) return whole
  // The 1 is for the line break between the note and the kept lines.
  const kept = fitting(lines, limit - opening.length - closing.length - omitted(lines.length).length - 1, keep)
  if (kept.length === 0) return ''
  const rest = omitted(lines.length - kept.length)
  return opening + (keep === 'first' ? [...kept, rest] : [rest, ...kept]).join('\n') + closing
}

/**
 * The script goes in uncut. The steps get their share of what it leaves, and the sections divide
 * the rest, including what the steps did not use.
 */
export function composeIssueBody(script: string, events: readonly CapturedEvent[], context: IssueContext, budget = BUDGET): string {
  const text = script.trim()
  const sections = ([
    {
      summary: 'Recording details', head: '', lines: context.details, keep: 'first',
      omitted: (count) => `… ${pluralize(count, 'more line')} not shown`,
    },
    {
      summary: `Recorded events (${events.length})`, head: formatEventLogHeader(events), lines: formatEventLogLines(events), keep: 'first',
      omitted: (count) => `… ${pluralize(count, 'more event')} not shown — Copy in the editor's event log has all ${events.length}`,
    },
    {
      summary: `Editor actions (${context.editorLog.length})`, head: '', lines: context.editorLog, keep: 'last',
      omitted: (count) => `… ${pluralize(count, 'earlier action')} not shown`,
    },
    {
      summary: `Debug log (${pluralize(context.debugLog.length, 'line')})`, head: '', lines: context.debugLog, keep: 'last',
      omitted: (count) => `… ${pluralize(count, 'earlier line')} not shown`,
    },
  ] satisfies IssueSection[]).filter(({ lines }) => lines.length > 0)

  const steps = buildStepsSection(buildStepLines(events), Math.floor(STEPS_SHARE * (budget - text.length)))
  let left = budget - text.length - steps.length
  // What short ones leave over goes to the longer ones.
  const shares = new Map<IssueSection, number>()
  const lengthOf = (section: IssueSection) => renderIssueSection(section, Infinity).length
  // Goes from the shortest to the longest and offers each an equal part of what is left. With
  // 12,000 for four sections the first may take 3000; if it needs just 100, the next is offered
  // 11,900 / 3 = 3966.
  for (const [place, section] of sections.toSorted((a, b) => lengthOf(a) - lengthOf(b)).entries()) {
    const share = Math.min(lengthOf(section), Math.floor(left / (sections.length - place)))
    shares.set(section, share)
    left -= share
  }
  // Sorting made a new array of the same objects, so the shares are found by object while the
  // sections keep their order from above.
  return text + steps + sections.map((section) => renderIssueSection(section, shares.get(section)!)).join('')
}
