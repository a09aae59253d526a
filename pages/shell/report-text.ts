// How the project is written about in bug reports.

/** Minutes and seconds, with tenths where there are any: 1:01.3 */
export function formatTimecodeTenths(timeMs: number) {
  const tenths = Math.max(0, Math.round(timeMs / 100))
  const seconds = Math.floor(tenths / 10)
  const rest = tenths % 10
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}${rest > 0 ? `.${rest}` : ''}`
}

export const formatReportSpan = (startMs: number, endMs: number) => `${formatTimecodeTenths(startMs)}–${formatTimecodeTenths(endMs)}`

export const pathBaseName = (path: string) => path.split(/[/\\]/).at(-1) ?? ''

const listedItems = 8

export function summarizeList<T>(items: readonly T[], describe: (item: T) => string) {
  const listed = items.slice(0, listedItems).map(describe).join(', ')
  return items.length > listedItems ? `${listed}, +${items.length - listedItems} more` : listed
}
