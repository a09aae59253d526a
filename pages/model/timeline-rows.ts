// The timeline's drag layer knows rows by these ids only.
import type { AnnotationRegion } from './annotation'
import type { AudioRegion } from './audio'

export const clipRowId = 'row-clip'
export const zoomRowId = 'row-zoom'
const annotationRow = 'row-annotation'
const audioRow = 'row-audio'

/**
 * Fractions are cut and negative tracks land on the first row: 2.7 gives `row-audio-2`, and -1
 * gives `row-audio-0`.
 */
const trackRowId = (row: string, track: number) => `${row}-${Math.max(0, Math.floor(track))}`
/**
 * The bare row id counts as well. The hyphen keeps out ids that merely begin with the same
 * letters.
 */
const isRowOf = (row: string, id: string) => id === row || id.startsWith(`${row}-`)
/**
 * Skips the row name and its hyphen, then reads the leading digits: `row-audio-12` gives 12, and a
 * bare `row-audio` gives 0.
 */
const trackOf = (row: string, id: string) => Number(/^\d+/.exec(id.slice(row.length + 1))?.[0] ?? 0)

export const annotationRowId = (track: number) => trackRowId(annotationRow, track)
export const isAnnotationRowId = (id: string) => isRowOf(annotationRow, id)
export const annotationRowIndex = (id: string) => trackOf(annotationRow, id)

export const audioRowId = (track: number) => trackRowId(audioRow, track)
export const isAudioRowId = (id: string) => isRowOf(audioRow, id)
export const audioRowIndex = (id: string) => trackOf(audioRow, id)

export const sourceAudioRowId = (trackId: string) => `row-source-audio-${trackId}`

export const rowOfAnnotation = ({ trackIndex }: AnnotationRegion) => annotationRowId(trackIndex)
export const rowOfAudio = ({ trackIndex }: AudioRegion) => audioRowId(trackIndex)
