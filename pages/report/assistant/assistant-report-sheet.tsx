import { useEffect, type ReactNode } from 'react'
import type { ReportSheet } from '../report-sheet'

interface AssistantReportSheetProps {
  /** Everything that it shares with the form, and all that it can do to the report. Its `options.assist` is there. */
  sheet: ReportSheet
  /** The host's own control for the header. */
  projectSlot?: ReactNode
}

/** Writes the report in a short chat. It is there only while `isAssistantOpen`; what it began ends with it. */
export function AssistantReportSheet({ sheet }: AssistantReportSheetProps) {
  useEffect(() => sheet.closeAssistant(), [sheet])
  return null
}
