import type { AnnotationRegion } from './annotation'
import type { ClipRegion } from './clip'
import { mapClipSegments, regionsToTimeline, standsForMs } from './clip-map'
import type { EditorDocument } from './editor-document'
import type { Span } from './region'
import { hairMs, nextRegionIdNumber, outwards } from './region'
import type { SourceMs, TimelineMs } from './time'

type Clips = readonly ClipRegion[]

/** The stretch of the recording that a blurred area hides, also what has been trimmed off under it. */
export const hiddenFootage = ({ startMs, endMs }: Span, clips: Clips): Span<SourceMs> => ({
  startMs: standsForMs(startMs, clips),
  // At a cut the area ends with the clip before.
  endMs: standsForMs((endMs - hairMs) as TimelineMs, clips),
})

/** Source times are whole, so that neighbours may share a millisecond at a cut. */
const roundingMs = 1

const shownFootage = (clips: Clips): Span<number>[] => mapClipSegments(clips).map(({ sourceStartMs, sourceEndMs }) => ({ startMs: sourceStartMs, endMs: sourceEndMs }))

function cutFootage(clips: Clips): Span<number>[] {
  const shown = shownFootage(clips).toSorted((a, b) => a.startMs - b.startMs)
  let shownUpTo = 0
  const gaps = shown.map(({ startMs, endMs }) => {
    const gap = { startMs: shownUpTo, endMs: startMs }
    shownUpTo = Math.max(shownUpTo, endMs)
    return gap
  })
  return shown.length > 0 ? [...gaps, { startMs: shownUpTo, endMs: Infinity }] : []
}

/** The pieces of a blurred area that lie in some of these stretches. */
const piecesIn = (stretches: readonly Span<number>[], area: AnnotationRegion<SourceMs>) =>
  stretches
    .map(({ startMs, endMs }) => ({ ...area, startMs: Math.max(area.startMs, startMs) as SourceMs, endMs: Math.min(area.endMs, endMs) as SourceMs }))
    .filter(({ startMs, endMs }) => endMs - startMs > roundingMs)

/** Makes the area longer that an added piece belongs to and touches. Null where there is none. */
function lengthened<Area extends AnnotationRegion<number>>(areas: readonly Area[], piece: Area): Area[] | null {
  const isBeside = ({ id, type, startMs, endMs }: Area) => id === piece.id && type === 'blur' && startMs <= piece.endMs && piece.startMs <= endMs
  const beside = areas.find(isBeside)
  if (!beside) return null
  const longer = { ...beside, startMs: Math.min(beside.startMs, piece.startMs), endMs: Math.max(beside.endMs, piece.endMs) }
  return areas.map((area) => (area === beside ? longer : area))
}

/** What was cut out before, and what is hidden of the footage that the new clips leave out. */
function cutBlursWithout(clips: Clips, { annotationRegions, clipRegions, cutBlurs }: EditorDocument) {
  const cut = cutFootage(clips)
  const [down, up] = outwards
  const pieces = annotationRegions.filter(({ type }) => type === 'blur').flatMap((annotation) => {
    const { startMs, endMs } = hiddenFootage(annotation, clipRegions)
    return piecesIn(cut, { ...annotation, startMs: down(startMs) as SourceMs, endMs: up(endMs) as SourceMs })
  })
  return pieces.reduce<readonly AnnotationRegion<SourceMs>[]>((areas, piece) => lengthened(areas, piece) ?? [...areas, piece], cutBlurs)
}

type Blurs = Pick<EditorDocument, 'annotationRegions' | 'cutBlurs'>

/** An id that neither an annotation has nor an area that may come back. */
export const newAnnotationId = ({ annotationRegions, cutBlurs }: Blurs) =>
  `annotation-${nextRegionIdNumber('annotation', [...annotationRegions, ...cutBlurs].map(({ id }) => id))}`

/**
 * Nothing that was hidden may come back open: keeps the blurred areas of footage that a change of the clips cuts out, and
 * returns those of footage that it brings back.
 */
export function carryCutBlurs<Lists extends Pick<EditorDocument, 'clipRegions' | 'annotationRegions'>>(document: EditorDocument, changed: Lists): Lists & Blurs {
  const { clipRegions: clips, annotationRegions } = changed
  const cutBlurs = cutBlursWithout(clips, document)
  const back = cutBlurs.flatMap((area) => piecesIn(shownFootage(clips), area))
  if (back.length === 0) return { ...changed, cutBlurs }
  const pieces = regionsToTimeline(back, clips, outwards) as unknown as AnnotationRegion[]
  const withPiece = (areas: readonly AnnotationRegion[], piece: AnnotationRegion) => {
    const { startMs, endMs } = piece
    const rest = areas.find(({ id }) => id === piece.id)
    // The user may have changed the rest of the area since: the piece hides the same place.
    const look = rest?.type === 'blur' ? rest : piece
    return lengthened(areas, piece) ?? [...areas, { ...look, startMs, endMs, id: rest ? newAnnotationId({ annotationRegions: areas, cutBlurs }) : piece.id }]
  }
  return {
    ...changed,
    annotationRegions: pieces.reduce(withPiece, annotationRegions),
    cutBlurs: cutBlurs.flatMap((area) => piecesIn(cutFootage(clips), area)),
  }
}
