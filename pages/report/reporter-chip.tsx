import type { ReporterIdentity } from './report-options'
import type { WidgetTheme } from './widget-theme'

/** In whose name the report will be filed. */
export function ReporterChip({ reporter }: { reporter: ReporterIdentity | null; theme: WidgetTheme }) {
  return <span className="truncate">{reporter?.name?.trim() || 'Anonymous'}</span>
}
