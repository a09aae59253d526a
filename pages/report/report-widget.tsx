/*
 * Waits for an event on the window and makes one sheet object for each report, which holds the
 * state that the layers read through useReport. The form or the assistant lies at the bottom, with
 * the preview and the annotator over it. When the sheet reports its closing, the state goes back
 * to null, the layers leave the page and the next event can open a new one.
 */
import { useEffect, useEffectEvent, useState, type ReactNode } from 'react'
import { AssistantReportSheet } from './assistant/assistant-report-sheet'
import { detectDarkPage } from './dark-page'
import { ReportForm } from './report-form'
import { WidgetLookContext, type WidgetLook } from './report-layer'
import type { ReportOptions } from './report-options'
import { ReportSheet, useReport, type ReportPrefill } from './report-sheet'
import { ScreenshotAnnotator } from './screenshot-annotator'
import { ScreenshotPreview } from './screenshot-preview'
import { useReportKeys } from './use-report-keys'
import { buildWidgetTheme } from './widget-theme'

/** Opens the widget; its detail may fill it in. */
export const openReportEvent = 'wrenlow:open-report'

interface ReportWidgetProps extends ReportOptions {
  /** A control of the host's own. */
  headerSlot?: ReactNode
}

/** One report, from its type to "Thank you!". Shows nothing until it is asked to open. */
export function ReportWidget({ headerSlot, ...options }: ReportWidgetProps) {
  // Null means closed. The look is worked out once per opening, so it stays the same until the
  // report closes.
  const [opening, setOpening] = useState<{ sheet: ReportSheet; look: WidgetLook } | null>(null)
  const open = useEffectEvent((event: Event) => {
    // A second event must not replace a report that is being written, so its prefill is dropped.
    if (opening) return
    const isDark = detectDarkPage()
    const onClose = (unsent: string) => {
      setOpening(null)
      options.onClose?.(unsent)
    }
    const prefill = (event as CustomEvent<ReportPrefill | null>).detail ?? undefined
    // The options are those of the moment of opening; props that change later do not reach this
    // sheet. The local onClose comes after the spread so that it replaces the host's, which it
    // calls itself.
    setOpening({ sheet: new ReportSheet({ ...options, onClose }, prefill), look: { isDark, theme: buildWidgetTheme(isDark) } })
  })
  // The effect event sees the latest props and state, so one listener lasts for the whole life of
  // the widget.
  useEffect(() => {
    const listener = (event: Event) => open(event)
    window.addEventListener(openReportEvent, listener)
    return () => window.removeEventListener(openReportEvent, listener)
  }, [])
  // Closes the sheet when the widget unmounts. It also runs after a sheet has closed by itself, so
  // close has to bear that call.
  useEffect(() => () => opening?.sheet.close(), [opening])

  return opening && (
    <WidgetLookContext value={opening.look}>
      <Layers sheet={opening.sheet} headerSlot={headerSlot} />
    </WidgetLookContext>
  )
}

function Layers({ sheet, headerSlot }: { sheet: ReportSheet; headerSlot: ReactNode }) {
  // Hiding unmounts the layers and their key handling, while the sheet keeps what was entered.
  const isShown = useReport(sheet, (state) => state.isShown)
  return isShown && <ShownLayers sheet={sheet} headerSlot={headerSlot} />
}

function ShownLayers({ sheet, headerSlot }: { sheet: ReportSheet; headerSlot: ReactNode }) {
  const isAssistantOpen = useReport(sheet, (state) => state.isAssistantOpen)
  const preview = useReport(sheet, (state) => state.preview)
  const annotated = useReport(sheet, (state) => state.annotated)
  useReportKeys(sheet)
  return (
    <>
      {isAssistantOpen ? <AssistantReportSheet sheet={sheet} projectSlot={headerSlot} /> : <ReportForm sheet={sheet} headerSlot={headerSlot} />}
      {preview && <ScreenshotPreview key={preview.screenshot.dataUrl} sheet={sheet} {...preview} />}
      {annotated && (
        <ScreenshotAnnotator imageSrc={annotated.dataUrl} onSave={(image) => sheet.saveAnnotation(image)} onCancel={() => sheet.cancelAnnotation()} />
      )}
    </>
  )
}
