/*
 * Draws the report as a dialog at the right edge, over a backdrop that closes it on a click. All
 * that changes lives in the sheet: the components read it through `useReport` and answer clicks
 * and typing by calling its methods, and none of them keeps state of its own. The sheet's `step`
 * decides between choosing a kind and telling the rest, and a set `thanks` replaces both. Sending
 * is the last part of the second step and gives way to similar issues while there are any to show.
 */
import { ArrowLeftIcon, SparkleIcon, XIcon } from '@phosphor-icons/react'
import type { ReactNode } from 'react'
import { Button } from '../shell/ui/button'
import { classes } from '../shell/ui/classes'
import { Textarea } from '../shell/ui/fields'
import { Attachments } from './attachments'
import { beginAtEnd } from './begin-at-end'
import { descriptionPlaceholder, feedbackKindIcon, feedbackKindLabel, feedbackKinds } from './report-kinds'
import { ReportLayer, useWidgetTheme } from './report-layer'
import { useReport, type ReportSheet } from './report-sheet'
import { ReporterChip } from './reporter-chip'
import { SeverityRow } from './severity-row'
import { SimilarIssues } from './similar-issues'
import { Spinner } from './spinner'

/**
 * Read once, when the module loads. It decides only whether the header shows the shortcut, not
 * whether the shortcut works.
 */
const isMac = /mac|iphone|ipad|ipod/i.test(navigator.platform + navigator.userAgent)

/**
 * Shared with the first step, the one place where `headerSlot` is drawn; in the second step it is
 * not shown.
 */
interface ReportFormProps { sheet: ReportSheet; headerSlot: ReactNode }

/** The report by hand: what it is about, then the rest. */
export function ReportForm({ sheet, headerSlot }: ReportFormProps) {
  const step = useReport(sheet, (state) => state.step)
  // Once it is set, the header with its close button goes along with the step. The footer stays,
  // and the backdrop still closes the dialog.
  const thanks = useReport(sheet, (state) => state.thanks)
  const theme = useWidgetTheme()
  return (
    <ReportLayer>
      <div className="size-full animate-fade-in bg-overlay" onClick={() => sheet.close()} />
      <div
        role="dialog"
        aria-modal
        aria-label="Report an issue"
        className="absolute inset-y-0 right-0 flex w-110 max-w-full animate-[appear_0.2s_var(--ease-settle)] flex-col border-l bg-popover shadow-high [--from-x:24px]"
      >
        {thanks
          ? <p role="status" className="m-auto p-8 text-center text-base font-semibold">{thanks}</p>
          : (
              <>
                <Header sheet={sheet} step={step} />
                <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto px-5 py-4">
                  {step === 1 ? <KindStep sheet={sheet} headerSlot={headerSlot} /> : <TellStep sheet={sheet} />}
                </div>
              </>
            )}
        <footer className="flex items-center justify-between gap-3 border-t px-5 py-2.5 text-xs text-muted-foreground">
          <ReporterChip reporter={sheet.options.reporter ?? null} theme={theme} />
          <span className="shrink-0">Powered by Wrenlow</span>
        </footer>
      </div>
    </ReportLayer>
  )
}

/**
 * The two bars fill up to the current step: in step 1 one has the accent colour, in step 2 both.
 * They are hidden from screen readers, for whom the changing title tells the steps apart.
 */
function Header({ sheet, step }: { sheet: ReportSheet; step: 1 | 2 }) {
  return (
    <header className="grid gap-3 border-b px-5 pt-4 pb-3">
      <div className="flex h-8 items-center gap-2">
        {step === 2 && (
          <Button variant="ghost" size="icon" aria-label="Back" className="-ml-2" onClick={() => sheet.backToKinds()}>
            <ArrowLeftIcon size={17} />
          </Button>
        )}
        <h2 className="min-w-0 flex-1 truncate text-base font-semibold">{step === 1 ? "What's on your mind?" : 'Tell us more'}</h2>
        {/* Elsewhere nothing hears it. */}
        {step === 1 && isMac && <kbd title="Press this anywhere to open Wrenlow" className="rounded-md border px-1.5 py-0.5 font-sans text-xs text-muted-foreground">⌘⇧G</kbd>}
        <Button variant="ghost" size="icon" aria-label="Close" className="-mr-2" onClick={() => sheet.close()}>
          <XIcon size={17} />
        </Button>
      </div>
      <div aria-hidden className="grid grid-cols-2 gap-1.5">
        {[1, 2].map((each) => <span key={each} className={classes('h-0.5 rounded-full', each <= step ? 'bg-accent' : 'bg-border')} />)}
      </div>
    </header>
  )
}

function KindStep({ sheet, headerSlot }: ReportFormProps) {
  // Undefined when there are no screenshots, and then the row is left out. Only the first one is
  // pictured, but the button beside it removes them all.
  const [first] = useReport(sheet, (state) => state.screenshots)
  return (
    <>
      {headerSlot}
      {first && (
        <div className="flex items-center gap-3 rounded-lg bg-muted p-2">
          <img src={first.dataUrl} alt="" className="h-9 w-14 rounded-md border object-cover object-top" />
          <span className="flex-1">Screenshot attached</span>
          <Button variant="ghost" size="icon" aria-label="Remove screenshot" title="Remove screenshot" onClick={() => sheet.removeAllScreenshots()}>×</Button>
        </div>
      )}
      <div className="grid grid-cols-3 gap-2">
        {feedbackKinds.map((kind) => {
          // The capital letter is needed: JSX takes a lower-case name for an HTML tag and not for
          // a component held in a variable.
          const Icon = feedbackKindIcon(kind)
          return (
            <button
              key={kind}
              type="button"
              data-wl-type={kind}
              onClick={() => sheet.pickKind(kind)}
              className="grid min-h-22 place-content-center justify-items-center gap-2 rounded-xl border border-border-strong bg-surface p-2 text-center font-medium transition-colors hover:border-accent hover:bg-surface-hover"
            >
              <Icon size={24} className="text-accent-text" />
              {feedbackKindLabel(kind)}
            </button>
          )
        })}
      </div>
    </>
  )
}

/** The button that was pressed may be far below. */
const comeIntoView = (error: HTMLElement | null) => error?.scrollIntoView({ block: 'nearest' })

/**
 * Without `assist` in the options, or once the assistant is marked unavailable, the form works the
 * same but does not offer it. The row for severity belongs to bugs alone.
 */
function TellStep({ sheet }: { sheet: ReportSheet }) {
  const kind = useReport(sheet, (state) => state.kind)
  // The text is held by the sheet and not by the field. Each keystroke goes through
  // `setDescription` and comes back as `value`, so taking this step off the screen does not by
  // itself lose what was typed.
  const description = useReport(sheet, (state) => state.description)
  const notice = useReport(sheet, (state) => state.degradeNotice)
  // Its paragraph has a ref that scrolls it into view. That function is defined outside the
  // component so that it stays the same one between renders; React would call a new one each time,
  // and the form would jump at every keystroke while an error is shown.
  const error = useReport(sheet, (state) => state.validationError)
  // While this is set, even to an empty list, the similar issues stand in the place of the send
  // button, so the two are never on screen together.
  const matches = useReport(sheet, (state) => state.similarMatches)
  // The hook stands to the left of `&&` on purpose. On the right it would be skipped when there is
  // no `assist`, and React needs the same hooks in the same order at every render.
  const hasAssistant = useReport(sheet, (state) => !state.assistantUnavailable) && sheet.options.assist !== undefined
  const Icon = feedbackKindIcon(kind)
  return (
    <>
      <div className="flex flex-wrap items-center justify-between gap-2">
        <Button variant="secondary" size="sm" onClick={() => sheet.backToKinds()}>
          <Icon size={14} />
          {feedbackKindLabel(kind)}
          <span className="font-normal text-muted-foreground">· change</span>
        </Button>
        {hasAssistant && (
          <Button
            variant="ghost"
            size="sm"
            title="Answer a question or two and the assistant writes the report for you"
            className="text-accent-text"
            onClick={() => sheet.openAssistant()}
          >
            <SparkleIcon size={14} weight="fill" />
            Describe it with AI
          </Button>
        )}
      </div>
      <div className="grid gap-2">
        <Textarea
          ref={beginAtEnd}
          aria-label="Description"
          rows={6}
          value={description}
          placeholder={descriptionPlaceholder(kind)}
          onChange={(event) => sheet.setDescription(event.target.value)}
          className="min-h-28 resize-y"
        />
        {notice && <p role="status" className="text-xs text-muted-foreground">{notice}</p>}
      </div>
      <Attachments sheet={sheet} />
      {kind === 'BUG' && <SeverityRow sheet={sheet} />}
      {sheet.options.enclosures && <p className="text-xs text-muted-foreground">{sheet.options.enclosures}</p>}
      {error && <p ref={comeIntoView} role="alert" className="text-destructive-text">{error}</p>}
      {matches ? <SimilarIssues sheet={sheet} matches={matches} /> : <SendButton sheet={sheet} />}
    </>
  )
}

function SendButton({ sheet }: { sheet: ReportSheet }) {
  // Null means that nothing is under way. Otherwise it names the phase, and the button's label
  // follows it: first the check for existing reports, then the sending, which has another label
  // while a picture is still being taken.
  const work = useReport(sheet, (state) => state.work)
  const isCapturing = useReport(sheet, (state) => state.isCapturing)
  const isBlank = useReport(sheet, (state) => !state.description.trim())
  // With a known issue of number 12 the main button reads `Add to #12`, and a second one appears
  // that sends with the target `new` instead. Without one there is just `Send Report`.
  const known = useReport(sheet, (state) => state.knownIssue)
  // Locks both buttons, so that no second report can be started from here while one is under way.
  // A description of blanks alone counts as none.
  const isOff = work !== null || isBlank
  return (
    <div className="grid gap-1.5">
      <Button size="lg" disabled={isOff} onClick={() => void sheet.send()}>
        {work === 'checking' && <><Spinner />Checking for existing reports…</>}
        {work === 'sending' && (isCapturing ? 'Attaching screenshot…' : 'Sending...')}
        {work === null && (known ? `Add to #${known.number}` : 'Send Report')}
      </Button>
      {/* The assistant found the issue, and here nobody can tell it that it is another one. */}
      {known && <Button variant="ghost" disabled={isOff} onClick={() => void sheet.send({ target: 'new' })}>No, mine is different — send as new</Button>}
    </div>
  )
}
