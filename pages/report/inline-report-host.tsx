/*
 * Draws what one InlineReport holds in its store: nothing while idle, a small dialog while the
 * session loads or when nobody can report, and the form once a report is open. Requests reach the
 * InlineReport and not these components, which follow its state and tell it when the user closes
 * them. Its listening begins when the component mounts and ends when it unmounts, which closes an
 * open report too.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useStore } from 'zustand'
import { signIn } from '../account/auth-status'
import { Button } from '../shell/ui/button'
import { Label } from '../shell/ui/fields'
import { detectDarkPage } from './dark-page'
import { InlineReport, type OpenReport, type ReportHostState } from './inline-report'
import { ReportLayer, WidgetLookContext } from './report-layer'
import { openReportEvent, ReportWidget } from './report-widget'
import { useEscape } from './use-report-keys'
import { buildWidgetTheme } from './widget-theme'

/** Shows nothing until somebody wants to report a bug in this window. */
export function InlineReportHost() {
  // Made once for the life of the component: another one at a later render would have an empty
  // store and no listeners.
  const [host] = useState(() => new InlineReport())
  const state = useStore(host.store)
  useEffect(() => host.start(), [host])
  if (state.kind === 'idle') return null
  if (state.kind === 'open') return <OpenSheet report={state.report} host={host} />
  return <Waiting state={state} onClose={() => host.close()} />
}

function OpenSheet({ report, host }: { report: OpenReport; host: InlineReport }) {
  const [isFull, setIsFull] = useState(report.attachFullQuality)
  // The widget listens by now.
  const open = useEffectEvent(() => void window.dispatchEvent(new CustomEvent(openReportEvent, { detail: { description: host.unsent } })))
  // Runs once for the opened sheet. The effect event reads `host.unsent` as it is then, without
  // making it a dependency that would send the event again.
  useEffect(() => open(), [])
  const choose = (full: boolean) => {
    // The report is a plain object, read when it is sent; the state beside it redraws the
    // checkbox. Both have to change together.
    report.attachFullQuality = full
    setIsFull(full)
  }
  return (
    <ReportWidget
      {...report.options}
      onClose={(unsent) => host.close(unsent)}
      onReturned={(description) => host.takeBack(description)}
      headerSlot={report.context.recordingPath && (
        <Label className="flex items-center gap-2 font-normal">
          <input type="checkbox" checked={isFull} onChange={(event) => choose(event.target.checked)} className="size-4 accent-accent" />
          Attach full-quality video
        </Label>
      )}
    />
  )
}

function Waiting({ state, onClose }: { state: Extract<ReportHostState, { kind: 'loading' | 'gate' }>; onClose: () => void }) {
  // Looked up once, so the colours stay the same when loading turns into the gate.
  const [look] = useState(() => {
    const isDark = detectDarkPage()
    return { isDark, theme: buildWidgetTheme(isDark) }
  })
  useEscape(onClose)
  // A signed-out gate is plain text with a button to go on. Other gates are announced as alerts
  // and offer nothing but Close.
  const isGate = state.kind === 'gate'
  return (
    <WidgetLookContext value={look}>
      <ReportLayer>
        <div className="wl-inline-report-backdrop size-full bg-overlay">
          <div
            role="dialog"
            aria-modal
            aria-label="Report a bug"
            className="absolute inset-y-0 right-0 grid w-110 max-w-full place-content-center gap-4 border-l bg-popover p-8 text-center shadow-high"
          >
            {isGate
              ? <p role={state.signedOut ? undefined : 'alert'} className={state.signedOut ? undefined : 'text-destructive-text'}>{state.message}</p>
              : <p role="status" className="text-muted-foreground">Opening Report Bug…</p>}
            <div className="flex justify-center gap-2">
              {isGate && state.signedOut && <Button onClick={signIn}>Connect Wrenlow</Button>}
              <Button variant="outline" onClick={onClose}>Close</Button>
            </div>
          </div>
        </div>
      </ReportLayer>
    </WidgetLookContext>
  )
}
