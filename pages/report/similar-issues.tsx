/*
 * Offers the issues that resemble the report, and sends the report either into one of them or as a
 * new one. The picked number lives here until a button is pressed; `sheet.send` then gets it as
 * the target. What is being sent comes back from the sheet as `addingTo` and `work`, which choose
 * the button with the spinner and lock the controls.
 */
import { RadioGroup } from 'radix-ui'
import { useState } from 'react'
import type { SimilarIssueMatch } from '../../bridge/report-records'
import { Button } from '../shell/ui/button'
import { useReport, type KnownIssue, type ReportSheet } from './report-sheet'
import { Spinner } from './spinner'

/** It comes where the pressed button was, and mostly below what a small window shows. */
function comeIntoView(section: HTMLElement | null): void {
  // The focus must not scroll by itself, so that the next line alone decides where the page ends
  // up. The section can take focus only because of its `tabIndex` of -1. As a ref this function
  // also runs with null on unmount. It stays outside the component so that its identity is stable:
  // a new function at each render would be called again and pull the focus back.
  section?.focus({ preventScroll: true })
  section?.scrollIntoView()
}

/** Asks before the same thing is reported once more. */
export function SimilarIssues({ sheet, matches }: { sheet: ReportSheet; matches: readonly SimilarIssueMatch[] }) {
  const addingTo = useReport(sheet, (state) => state.addingTo)
  const isSending = useReport(sheet, (state) => state.work !== null)
  // Null until an issue is picked; the main button is disabled and the "related" one absent until
  // then.
  const [number, setNumber] = useState<number | null>(null)
  const addAs = (kind: KnownIssue['kind']) => number !== null && void sheet.send({ target: { number, kind } })
  // `addingTo` is null, 'new' or an issue with its kind. Comparing the kind puts the spinner into
  // the button that was pressed, not into both.
  const isAdding = (kind: KnownIssue['kind']) => addingTo !== null && addingTo !== 'new' && addingTo.kind === kind
  // The number is the local pick. The radio group is disabled during sending, so it can't change
  // under this label.
  const adding = <><Spinner />Adding to #{number}…</>

  return (
    <section ref={comeIntoView} tabIndex={-1} aria-labelledby="similar-issues" className="grid gap-3 outline-none rounded-xl border border-border-strong p-3">
      <div className="grid gap-1">
        <h3 id="similar-issues" className="font-semibold">Our team may already have this, or something close</h3>
        <p className="text-xs text-muted-foreground">
          {matches.length > 1
            ? 'Pick the one that matches. Same problem, or a different request for the same feature — it\'s added to that issue, so the team has it in one place.'
            : 'Same problem, or a different request for the same feature? Pick it — it\'s added to that issue, so the team has it in one place.'}
        </p>
      </div>
      <RadioGroup.Root
        aria-label="Existing issues"
        value={String(number ?? '')}
        disabled={isSending}
        onValueChange={(value) => setNumber(Number(value))}
        className="grid gap-1.5"
      >
        {matches.map((match) => (
          <RadioGroup.Item
            key={match.number}
            value={String(match.number)}
            title={match.title}
            className="grid gap-0.5 rounded-lg border px-2.5 py-2 text-left transition-colors hover:bg-muted data-[state=checked]:border-accent data-[state=checked]:bg-accent-soft"
          >
            <span className="line-clamp-3 wrap-anywhere"><span className="tabular text-muted-foreground">#{match.number}</span> {match.title}</span>
            {match.status && <span className="text-xs text-muted-foreground">{match.status}</span>}
          </RadioGroup.Item>
        ))}
      </RadioGroup.Root>
      <div className="grid gap-1.5">
        <Button disabled={number === null || isSending} onClick={() => addAs('duplicate')}>
          {isAdding('duplicate') ? adding : number === null ? 'Pick the matching issue' : `Add to #${number}`}
        </Button>
        {number !== null && (
          <Button variant="outline" disabled={isSending} onClick={() => addAs('related')}>
            {isAdding('related') ? adding : `Related request — add to #${number}`}
          </Button>
        )}
        <Button variant="ghost" disabled={isSending} onClick={() => void sheet.send({ target: 'new' })}>
          {addingTo === 'new' ? <><Spinner />Sending as new…</> : 'No, mine is different — send as new'}
        </Button>
      </div>
    </section>
  )
}
