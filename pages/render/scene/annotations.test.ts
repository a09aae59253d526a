import { expect, test } from 'vitest'
import { normalizeAnnotationRegions } from '../../model/annotation'
import type { AnnotationRegion } from '../../model/annotation'
import type { SourceMs } from '../../model/time'
import { annotationsAt } from './annotations'

test('annotations show from their first moment to their last, stacked by level and then as in the list', () => {
  const list = [
    { id: 'top', startMs: 0, endMs: 900, zIndex: 5 },
    { id: 'late', startMs: 500, endMs: 1000, zIndex: 1 },
    { id: 'early', startMs: 0, endMs: 1000, zIndex: 1 },
  ]
  const annotations = normalizeAnnotationRegions(list) as unknown as AnnotationRegion<SourceMs>[]
  const shown = (timeMs: number) => annotationsAt(annotations, timeMs).map(({ id }) => id)
  expect([shown(499), shown(500), shown(900), shown(1000), shown(1001)]).toEqual([
    ['early', 'top'], ['late', 'early', 'top'], ['late', 'early', 'top'], ['late', 'early'], [],
  ])
})
