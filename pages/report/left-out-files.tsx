import { useReport, type ReportSheet } from './report-sheet'

/** Names what was meant to go with the report and does not, and says why. */
export function LeftOutFiles({ sheet }: { sheet: ReportSheet }) {
  const unreadable = useReport(sheet, (state) => state.leftOut)
  const tooLarge = useReport(sheet, (state) => state.tooLarge)
  if (!unreadable.length && !tooLarge.length) return null
  return (
    <div role="alert" className="grid gap-1 text-xs wrap-anywhere text-destructive-text">
      {unreadable.length > 0 && <p>Could not read {unreadable.join(', ')}. Check that the file is still there and that you may open it, then add it again.</p>}
      {tooLarge.length > 0 && <p>Left out {tooLarge.join(', ')}: a report carries 100 MB of files at most. Say in the description where to find the rest.</p>}
    </div>
  )
}
