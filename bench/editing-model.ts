// The rules of the editing model on the largest projects they must carry: npx tsx bench/editing-model.ts
// Zooms are suggested once for a recording, so that their first call counts; a project is normalised again and again.
import type { CursorTelemetrySample } from '../pages/model/cursor'
import { normalizeEditorState } from '../pages/model/normalize-editor-state'
import { sourceMs } from '../pages/model/time'
import { suggestZoomsFromTelemetry } from '../pages/model/zoom-suggestions'

const hourMs = 3_600_000
const sampleCount = 110_000
const clickCount = 2_000
const regionCount = 1_000

/** An hour at a computer: the cursor travels, rests, and clicks every 1.8 seconds. */
function recordHour(): CursorTelemetrySample[] {
  // 110,000 samples for 2,000 clicks make one click in 55 samples, and samples lie about 33 ms
  // apart.
  const clickEvery = Math.floor(sampleCount / clickCount)
  return Array.from({ length: sampleCount }, (_, index) => {
    // In each 40 samples the cursor rests up to the 25th and then moves on by fifteenths. Sample
    // 60 gives 1, sample 70 gives 1 + 5/15, and sample 80 arrives at 2, so the path has no jumps.
    const travel = Math.floor(index / 40) + Math.max(0, (index % 40) - 25) / 15
    return {
      timeMs: sourceMs((index * hourMs) / sampleCount),
      cx: 0.5 + 0.45 * Math.sin(travel * 1.7),
      cy: 0.5 + 0.45 * Math.cos(travel * 2.3),
      interactionType: index % clickEvery === 0 ? 'click' : index % clickEvery === 3 ? 'mouseup' : 'move',
    } as const
  })
}

/**
 * Five lists share the same 200 spans, which makes `regionCount` regions in all. Spans of 900 ms
 * start a second apart, so regions of one kind never overlap, while those of different kinds lie
 * exactly over each other.
 */
function largeProject() {
  const spans = Array.from({ length: regionCount / 5 }, (_, index) => ({ startMs: index * 1000, endMs: index * 1000 + 900 }))
  const list = (kind: string, fields: object) => spans.map((span, index) => ({ id: `${kind}-${index + 1}`, ...span, ...fields }))
  const words = Array.from({ length: 12 }, (_, index) => ({ text: `word${index}`, startMs: index * 70, endMs: index * 70 + 60 }))
  return {
    zoomRegions: list('zoom', { depth: 2, focus: { cx: 0.4, cy: 0.6 } }),
    clipRegions: list('clip', { speed: 1.5, effect: { preset: 'warm' } }),
    annotationRegions: list('annotation', { type: 'text', content: 'Look here', style: { color: '#ff0000' } }),
    audioRegions: list('audio', { audioPath: '/music/a.mp3' }),
    autoCaptions: list('caption', { text: 'Twelve words', words }),
  }
}

/**
 * Runs nine times and holds either the first time or the median against the limit. The first
 * includes what the engine has yet to compile; the median shows the cost once the code is warm.
 */
function measure(name: string, limitMs: number, counts: 'first' | 'median', run: () => unknown) {
  const times = Array.from({ length: 9 }, () => {
    const start = performance.now()
    run()
    return performance.now() - start
  })
  const [first] = times
  // Index 4 is the middle of nine sorted times, so it has to follow the number of runs.
  const median = times.toSorted((a, b) => a - b)[4]
  console.log(`${name}: first ${first.toFixed(1)} ms, median ${median.toFixed(1)} ms; the ${counts} may take ${limitMs} ms`)
  // Setting the exit code instead of leaving lets the later measurements still run and print.
  if ({ first, median }[counts] > limitMs) process.exitCode = 1
}

/**
 * Both inputs are built out here so that making them is not timed.
 */
const telemetry = recordHour()
const project = largeProject()
measure(`zooms for an hour (${sampleCount} samples, ${clickCount} clicks)`, 250, 'first', () =>
  suggestZoomsFromTelemetry({ cursorTelemetry: telemetry, totalMs: hourMs }),
)
measure(`normalising ${regionCount} regions`, 10, 'median', () => normalizeEditorState(project))
