import type { RegionKind } from './region'
import { deepEqual } from './deep-equal'

/** What the settings and keys act on: one region, or several zooms. */
export interface Selection {
  readonly kind: RegionKind
  /** Never empty, in order of start. */
  readonly ids: readonly string[]
  /** The one pressed last, whose settings are shown. */
  readonly id: string
  /** Where a range of zooms begins. */
  readonly anchorId: string
}

interface Selectable {
  readonly selection: Selection | null
}

export const selectionOf = (kind: RegionKind, id: string): Selection => ({ kind, ids: [id], id, anchorId: id })

/** The selected region of a kind whose settings are shown. */
export const selectedId = ({ selection }: Selectable, kind: RegionKind) => (selection?.kind === kind ? selection.id : null)

const none: readonly string[] = Object.freeze([])

export const selectedIds = ({ selection }: Selectable, kind: RegionKind) => (selection?.kind === kind ? selection.ids : none)

/** The selection without regions that are gone. */
export function keepExisting(selection: Selection | null, regions: Readonly<Record<RegionKind, readonly { readonly id: string }[]>>): Selection | null {
  if (!selection) return null
  const there = new Set(regions[selection.kind].map(({ id }) => id))
  const ids = selection.ids.filter((id) => there.has(id))
  const last = ids.at(-1)
  if (last === undefined) return null
  const orLast = (id: string) => (ids.includes(id) ? id : last)
  const kept = { kind: selection.kind, ids, id: orLast(selection.id), anchorId: orLast(selection.anchorId) }
  return deepEqual(kept, selection) ? selection : kept
}
