// The text files by which a GPU compositor gets the cursor, the camera and the cuts of a film.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { StaticLayoutExportRequest, TimelineMapSegment } from '../../../bridge/static-layout-records'
import { clampRange, clampUnit, finiteOr } from '../../../pages/model/values'
import { compactDecimal } from './compact-decimal'

const LAST_CURSOR_TYPE = 8
/**
 * Both tolerances allow for rounding, but in different units: 2 is in milliseconds and 0.05 in
 * seconds.
 */
const NEIGHBOURS_APART_MS = 2
const LENGTHS_APART_SEC = 0.05
const SHORTEST_STRETCH_MS = 0.5

/**
 * No rows give an empty text, which `writeText` takes as nothing to write. There is no newline
 * after the last row; callers whose format has one add it.
 */
const table = (rows: number[][], separator = ',') => rows.map((row) => row.map(compactDecimal).join(separator)).join('\n')
/**
 * `Number.isFinite` converts nothing, so a missing value or a number given as text fails as well
 * as NaN and infinity.
 */
const allFinite = (...values: number[]) => values.every(Number.isFinite)

/**
 * Samples without a finite time or position are dropped; other odd values are brought into range,
 * so a time of -5 becomes 0 and a bounce of 3 becomes 2. The order of the properties matters:
 * `writeWindowsGpuInputs` turns them into columns just as they stand here.
 */
export const cursorSamples = ({ cursorTelemetry = [] }: Pick<StaticLayoutExportRequest, 'cursorTelemetry'>) =>
  cursorTelemetry.filter(({ timeMs, cx, cy }) => allFinite(timeMs, cx, cy)).map(({ timeMs, cx, cy, cursorTypeIndex, bounceScale, visible }) => ({
    timeMs: Math.max(0, timeMs),
    cx: clampUnit(cx),
    cy: clampUnit(cy),
    cursorTypeIndex: clampRange(Math.round(finiteOr(cursorTypeIndex, 0)), 0, LAST_CURSOR_TYPE),
    bounceScale: clampRange(finiteOr(bounceScale, 1), 0.1, 2),
    visible: visible !== false,
  }))

/**
 * Columns are time, scale, x and y. The scale is kept above zero, while x and y pass as they are
 * because they need not lie between 0 and 1.
 */
export const zoomRows = ({ zoomTelemetry = [] }: Pick<StaticLayoutExportRequest, 'zoomTelemetry'>) =>
  zoomTelemetry.filter(({ timeMs, scale, x, y }) => allFinite(timeMs, scale, x, y))
    .map(({ timeMs, scale, x, y }) => [Math.max(0, timeMs), Math.max(0.01, scale), x, y])

interface CursorAtlas {
  png: Buffer
  rows: number[][]
}

/**
 * Needs both a base64 PNG and at least one usable entry; with either missing the answer is null
 * and neither file is written.
 */
export function cursorAtlas({ cursorAtlasPngDataUrl, cursorAtlasEntries = [] }: Pick<StaticLayoutExportRequest, 'cursorAtlasPngDataUrl' | 'cursorAtlasEntries'>): CursorAtlas | null {
  const [, data] = /^data:image\/png;base64,([A-Za-z0-9+/=]+)$/.exec(cursorAtlasPngDataUrl ?? '') ?? []
  // An entry needs a whole index and a positive size. Sizes below one pixel are then raised to 1,
  // so a width of 0.4 is kept as 1 while a width of 0 drops the entry.
  const rows = cursorAtlasEntries
    .filter(({ index, x, y, width, height, anchorX, anchorY, aspectRatio }) =>
      Number.isInteger(index) && allFinite(x, y, width, height, anchorX, anchorY, aspectRatio) && width > 0 && height > 0)
    .map(({ index, x, y, width, height, anchorX, anchorY, aspectRatio }) => [
      clampRange(index, 0, LAST_CURSOR_TYPE), Math.max(0, x), Math.max(0, y), Math.max(1, width), Math.max(1, height),
      clampUnit(anchorX), clampUnit(anchorY), Math.max(0.01, aspectRatio),
    ])
  return data && rows.length > 0 ? { png: Buffer.from(data, 'base64'), rows } : null
}

/** A wrong map would show the wrong moments, so it is refused. Null without cuts and changes of speed. */
export function timelineMap({ timelineSegments = [], durationSec }: Pick<StaticLayoutExportRequest, 'timelineSegments' | 'durationSec'>): string | null {
  if (timelineSegments.length === 0) return null
  let reachedMs = 0
  // Each segment must start where the one before it ended, and the first at 0. A segment from 0 to
  // 4000 at speed 2 must fill 2000 ms of output; if it ends at 2000, the next may start anywhere
  // from 1998 to 2002.
  const rows = timelineSegments.map((segment) => {
    const [sourceStart, sourceEnd, outputStart, outputEnd, speed] = checkedSegment(segment)
    if (Math.abs(outputStart - reachedMs) > NEIGHBOURS_APART_MS) throw new Error('Native timeline map output ranges must be contiguous')
    if (Math.abs((sourceEnd - sourceStart) / speed - (outputEnd - outputStart)) > NEIGHBOURS_APART_MS) {
      throw new Error('Native timeline map segment speed does not match its output duration')
    }
    // Taken from the segment's own end and not summed up from lengths, so small roundings do not
    // pile up over many segments.
    reachedMs = outputEnd
    return [sourceStart, sourceEnd, outputStart, outputEnd, speed]
  })
  // For a film of 2 seconds the last segment may end between 1950 and 2050 ms.
  if (Math.abs(reachedMs / 1000 - durationSec) > LENGTHS_APART_SEC) throw new Error('Native timeline map duration does not match the export duration')
  return `${table(rows)}\n`
}

/**
 * Returns the five columns of a row in the order of the map. Starts below zero are raised to 0
 * before the lengths are measured, so a stretch from -3 to 0.2 counts as 0.2 ms long and is
 * refused.
 */
function checkedSegment({ sourceStartMs, sourceEndMs, outputStartMs, outputEndMs, speed }: TimelineMapSegment): number[] {
  const [sourceStart, outputStart] = [Math.max(0, sourceStartMs), Math.max(0, outputStartMs)]
  const isLong = (start: number, end: number) => end - start > SHORTEST_STRETCH_MS
  // `Math.max` passes NaN on, so a start that is no number is still caught here. A speed of zero
  // or less must be refused before `timelineMap` divides by it.
  if (!allFinite(sourceStart, sourceEndMs, outputStart, outputEndMs, speed)
    || !isLong(sourceStart, sourceEndMs) || !isLong(outputStart, outputEndMs) || speed <= 0) {
    throw new Error('Native timeline map contains an invalid segment')
  }
  return [sourceStart, sourceEndMs, outputStart, outputEndMs, speed]
}

/**
 * Undefined stands for a file that was not written, and `named` then leaves its key out.
 */
async function writeText(path: string, text: string): Promise<string | undefined> {
  if (!text) return undefined
  await writeFile(path, text)
  return path
}

/**
 * Both compositors get the same picture and the same numbers; `writeRows` settles the separator
 * and, with it, the file ending.
 */
async function writeAtlas(request: StaticLayoutExportRequest, path: string, writeRows: (rows: number[][]) => { ending: string; text: string }) {
  const atlas = cursorAtlas(request)
  if (!atlas) return {}
  const { ending, text } = writeRows(atlas.rows)
  const [cursorAtlasPath, cursorAtlasMetadataPath] = [`${path}.png`, `${path}.${ending}`]
  await writeFile(cursorAtlasPath, atlas.png)
  await writeFile(cursorAtlasMetadataPath, text)
  return { cursorAtlasPath, cursorAtlasMetadataPath }
}

/** What is not written leaves the request's own file in its place. */
const named = <Files extends object>(files: Files) =>
  Object.fromEntries(Object.entries(files).filter(([, path]) => path !== undefined)) as { [Name in keyof Files]?: NonNullable<Files[Name]> }

/** The files of the Windows GPU exporter; the CUDA compositor reads the same ones for the camera and the cuts. */
export async function writeWindowsGpuInputs(request: StaticLayoutExportRequest, folder: string): Promise<Partial<StaticLayoutExportRequest>> {
  // `Number` turns `visible` into 1 or 0, and the columns follow the order in which
  // `cursorSamples` lists its properties.
  const cursor = cursorSamples(request).map((sample) => Object.values(sample).map(Number))
  // The map comes first, so a refused one throws before any file is written. Without cursor
  // samples the atlas is skipped as well, since spreading `false` adds nothing.
  return named({
    timelineMapPath: await writeText(join(folder, 'timeline-map.csv'), timelineMap(request) ?? ''),
    zoomTelemetryPath: await writeText(join(folder, 'zoom-telemetry.csv'), table(zoomRows(request))),
    cursorTelemetryPath: await writeText(join(folder, 'cursor-telemetry.csv'), table(cursor)),
    ...(cursor.length > 0 && await writeAtlas(request, join(folder, 'cursor-atlas'), (rows) => ({ ending: 'csv', text: table(rows) }))),
  })
}

/** The CUDA compositor's own way to read the cursor. */
export async function writeCudaCursorInputs(request: StaticLayoutExportRequest, folder: string): Promise<Partial<StaticLayoutExportRequest>> {
  const samples = cursorSamples(request)
  // An empty answer leaves the request's own cursor files, if it has any, as they were.
  if (samples.length === 0) return {}
  return named({
    cursorTelemetryPath: await writeText(join(folder, 'cursor-telemetry.json'), JSON.stringify({ samples })),
    ...await writeAtlas(request, join(folder, 'cursor-atlas-nvidia'), (rows) => ({ ending: 'tsv', text: `${table(rows, '\t')}\n` })),
  })
}
