/*
 * Shows the severity choices as one radio row and passes a pick on to the report sheet. The sheet
 * owns both the pick and the refusal, so nothing is kept here: a click goes out through
 * `setSeverity` and comes back through `useReport` as the checked item.
 */
import { RadioGroup } from 'radix-ui'
import { classes } from '../shell/ui/classes'
import { severities, severityLabels } from './report-kinds'
import type { ReportSeverity } from './report-options'
import { useReport, type ReportSheet } from './report-sheet'

/** Bugs are sent only with one. */
export function SeverityRow({ sheet }: { sheet: ReportSheet }) {
  const severity = useReport(sheet, (state) => state.severity)
  // While this holds, the group is marked invalid and its borders turn destructive. The "required"
  // note is shown before that too, and goes as soon as a severity is set.
  const isRefused = useReport(sheet, (state) => state.severityRefused)
  return (
    <div className="grid gap-1.5">
      <span className="text-xs font-medium text-muted-foreground">
        How bad is it?{!severity && <span className={classes(isRefused && 'text-destructive-text')}> · required</span>}
      </span>
      <RadioGroup.Root
        aria-label="Severity"
        aria-invalid={isRefused}
        value={severity ?? ''}
        onValueChange={(value) => sheet.setSeverity(value as ReportSeverity)}
        className="grid grid-cols-4 gap-1.5"
      >
        {severities.map((each) => (
          <RadioGroup.Item
            key={each}
            value={each}
            className={classes(
              'h-8 rounded-lg border border-border-strong bg-surface font-medium text-muted-foreground transition-colors hover:bg-surface-hover hover:text-foreground',
              'data-[state=checked]:border-accent data-[state=checked]:bg-accent data-[state=checked]:text-accent-foreground',
              isRefused && 'border-destructive',
            )}
          >
            {severityLabels[each]}
          </RadioGroup.Item>
        ))}
      </RadioGroup.Root>
    </div>
  )
}
