/*
 * Turns the lines a compositor writes into progress reports and judges which of them show headway.
 * A line passes from its mark through the JSON parser to checked and clamped numbers, and anything
 * unfit becomes null. The watch keeps the last report that counted as an advance, so each run
 * needs a watch of its own.
 */
import { compositorIntervalFigures, type CompositorProgress } from '../../../bridge/static-layout-records'
import { clampRange, toNumber } from '../../../pages/model/values'
import { isJsonObject, parsedOrNull } from '../../storage/json-file'

const MARK = 'PROGRESS '

/** Null for whatever else a compositor writes, and for a report that is not whole. */
export function parseCompositorProgressLine(line: string): CompositorProgress | null {
  const text = line.trim()
  if (!text.startsWith(MARK)) return null
  const report = parseRecord(text.slice(MARK.length))
  if (!report) return null
  const [currentFrame, totalFrames, percentage] = [report.currentFrame, report.totalFrames, report.percentage].map(toNumber)
  if (![currentFrame, totalFrames, percentage].every(Number.isFinite) || totalFrames <= 0) return null
  // These figures are optional: one that is missing, negative or not a number is left out without
  // spoiling the report.
  const figures = compositorIntervalFigures.flatMap((name) => {
    const figure = toNumber(report[name])
    return Number.isFinite(figure) && figure >= 0 ? [[name, figure]] : []
  })
  // The checked fields come last so that they win over figures of the same name. A percentage of
  // 104 becomes 100 and frame 12.7 becomes 12.
  return {
    ...Object.fromEntries(figures),
    ...((report.stage === 'preparing' || report.stage === 'finalizing') && { stage: report.stage }),
    currentFrame: Math.max(0, Math.trunc(currentFrame)),
    totalFrames: Math.max(1, Math.trunc(totalFrames)),
    percentage: clampRange(percentage, 0, 100),
  }
}

export function parseRecord(text: string | undefined): Record<string, unknown> | null {
  const value = parsedOrNull(text ?? '')
  return isJsonObject(value) ? value : null
}

/** Tells whether a compositor has come any further since the last time it did. */
export function createAdvanceWatch(): (progress: CompositorProgress) => boolean {
  // Starting below zero makes even a first report of frame 0 count as an advance.
  let last: CompositorProgress = { currentFrame: -1, totalFrames: 1, percentage: -1 }
  return (progress) => {
    // Small steps add up because `last` moves only on an advance: after 50, a report of 50.05 does
    // not count but 50.12 does.
    const advances = progress.currentFrame > last.currentFrame || progress.percentage > last.percentage + 0.1
      || (progress.stage === 'finalizing' && last.stage !== 'finalizing')
    if (advances) last = progress
    return advances
  }
}
