// How the project is written about in bug reports.

import { minutesAndSeconds } from '../model/wording'

/** Minutes and seconds, with tenths where there are any: 1:01.3 */
export function formatTimecodeTenths(timeMs: number) {
  const tenths = Math.max(0, Math.round(timeMs / 100))
  const rest = tenths % 10
  return `${minutesAndSeconds(tenths / 10)}${rest > 0 ? `.${rest}` : ''}`
}

export const formatReportSpan = (startMs: number, endMs: number) => `${formatTimecodeTenths(startMs)}–${formatTimecodeTenths(endMs)}`

const listedItems = 8

export function summarizeList<T>(items: readonly T[], describe: (item: T) => string) {
  const listed = items.slice(0, listedItems).map(describe).join(', ')
  return items.length > listedItems ? `${listed}, +${items.length - listedItems} more` : listed
}
