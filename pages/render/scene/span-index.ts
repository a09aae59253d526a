import { countWhile } from '../../model/count-while'
import type { Span } from '../../model/region'

/**
 * Finds the spans about a time without going through all of them: the frame loop asks on every frame, and a long
 * recording holds many.
 */
export class SpanIndex<T extends Span<number>> {
  readonly items: readonly T[]
  /** For each item the latest end up to and including it. */
  private readonly latestEnd: Float64Array
  private readonly listOrder: ReadonlyMap<T, number>

  constructor(spans: readonly T[]) {
    this.items = [...spans].sort((a, b) => a.startMs - b.startMs)
    this.latestEnd = new Float64Array(this.items.length)
    this.items.forEach((item, index) => {
      this.latestEnd[index] = Math.max(item.endMs, index > 0 ? this.latestEnd[index - 1]! : -Infinity)
    })
    this.listOrder = new Map(spans.map((span, index) => [span, index]))
  }

  /** Visits, in order of start, every span that touches the stretch from `fromMs` to `toMs`, both included. */
  around(fromMs: number, toMs: number, visit: (span: T) => void): void {
    const first = countWhile(this.items.length, (index) => this.latestEnd[index]! < fromMs)
    for (let index = first; index < this.items.length && this.items[index]!.startMs <= toMs; index++) {
      if (this.items[index]!.endMs >= fromMs) visit(this.items[index]!)
    }
  }

  placeInList(span: T): number {
    return this.listOrder.get(span)!
  }

  /** The span that holds the time, its end not included; of several the first in the list it was built from. */
  at(timeMs: number): T | null {
    let found: T | null = null
    this.around(timeMs, timeMs, (span) => {
      if (timeMs >= span.endMs) return
      if (found === null || this.placeInList(span) < this.placeInList(found)) found = span
    })
    return found
  }
}

const indexes = new WeakMap<readonly Span<number>[], SpanIndex<Span<number>>>()

/** The index of a list, built once. Lists of the document are never changed in place. */
export function spanIndex<T extends Span<number>>(spans: readonly T[]): SpanIndex<T> {
  let index = indexes.get(spans)
  if (!index) indexes.set(spans, (index = new SpanIndex<Span<number>>(spans)))
  return index as unknown as SpanIndex<T>
}
