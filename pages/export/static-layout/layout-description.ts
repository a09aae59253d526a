/*
 * Turns a scene project and its paced pieces into the flat record that the host takes, or into a
 * string naming why that cannot be done. The geometry is settled first, then the cursor atlas, and
 * only then is the film walked frame by frame for camera and cursor samples. Parts that a film
 * does not use are left out of the record rather than sent empty.
 */
import type { StaticLayoutExportRequest } from '../../../bridge/static-layout-records'
import { toLocalMediaPath } from '../../media/media-address'
import { clampUnit } from '../../model/values'
import { buildCursorAtlas } from '../../render/assets/cursor-assets'
import { webcamLayer } from '../../render/scene/bubbles'
import { cropRegionToSourceRect, isWholeCrop } from '../../render/scene/crop'
import { lengthFactor, type Size } from '../../render/scene/layout'
import { layoutScene, type SceneProject } from '../../render/scene/scene'
import type { PacedSpan } from '../output-grid'
import { evenContentBox } from './content-box'
import { followMoves } from './filmed-moves'
import { showsCursor } from './skip-reasons'
import { buildTimelineMap, needsTimelineMap } from './timeline-map'

/** All that a film shows but the picture behind its video, as the host takes it. */
export type LayoutDescription = Omit<
  StaticLayoutExportRequest,
  'sessionId' | 'inputPath' | 'bitrate' | 'encodingMode' | 'durationSec' | 'audioOptions' | 'backgroundColor' | 'backgroundImagePath'
>

export interface LayoutToDescribe extends Size {
  project: SceneProject
  /** Of the recording. */
  video: Size
  /**
   * With none of them there is no frame to describe, and the answer is a reason.
   */
  pieces: readonly PacedSpan[]
  frameRate: number
}

/** The reason why there is no such description, where there is none. */
export async function describeLayout({ project, video, pieces, frameRate, ...canvas }: LayoutToDescribe, pause: () => Promise<void>): Promise<LayoutDescription | string> {
  const sizes = { canvas, video }
  const layout = layoutScene(project, sizes)
  // The layout can be missing, and then the box is too, so the one check below covers both.
  const box = layout && evenContentBox(layout.maskRect, canvas)
  if (!box || box.width > canvas.width || box.height > canvas.height || pieces.length === 0) return 'invalid-layout-or-duration'
  // Null stands both for a film that shows no cursor and for an atlas that failed to build; the
  // next line tells them apart.
  const atlas = showsCursor(project) ? await buildCursorAtlas(project.cursorStyle).catch(() => null) : null
  if (showsCursor(project) && !atlas) return 'cursor-atlas-unavailable'

  // Waits in between through `pause`, so a rejection from there ends the walk and leaves this
  // function as an error, not as a reason.
  const { zoomTelemetry, cursorTelemetry, cursorSize } = await followMoves({ project, sizes, layout, pieces, frameRate }, pause)
  const crop = cropRegionToSourceRect(project.cropRegion, video.width, video.height)
  // A condition that fails spreads nothing, so its keys are absent. Zoom samples are gathered for
  // each frame in any case, but sent only where there are zoom regions.
  return {
    ...canvas,
    frameRate,
    contentWidth: box.width,
    contentHeight: box.height,
    offsetX: box.x,
    offsetY: box.y,
    ...(!isWholeCrop(project.cropRegion) && { sourceCropX: crop.sx, sourceCropY: crop.sy, sourceCropWidth: crop.sw, sourceCropHeight: crop.sh }),
    borderRadius: layout.outline.radius,
    shadowIntensity: clampUnit(project.shadowIntensity),
    ...describeWebcam(project, canvas),
    ...(atlas && { cursorTelemetry, cursorSize, cursorAtlasPngDataUrl: atlas.dataUrl, cursorAtlasEntries: atlas.entries }),
    ...(project.zoomRegions.length > 0 && { zoomTelemetry }),
    ...(needsTimelineMap(pieces) && { timelineSegments: buildTimelineMap(pieces)! }),
  }
}

function describeWebcam({ webcam }: SceneProject, canvas: Size): Partial<LayoutDescription> {
  // Its film's own size does not matter to the bubble.
  const bubble = webcamLayer(webcam, { width: 1, height: 1 }, canvas, lengthFactor(canvas), 1, 0)
  // Past this point a webcam exists. Its local path is taken for granted too, as the skip reasons
  // are checked before a film is described.
  if (!bubble) return {}
  // The bubble is a square, so its width serves for both sides. It goes out as an even number of
  // at least 2: a side of 101 becomes 102.
  const { outline: { x, y, width: side, radius }, mirror } = bubble
  return {
    webcamInputPath: toLocalMediaPath(webcam!.sourcePath!),
    webcamLeft: Math.round(x),
    webcamTop: Math.round(y),
    webcamSize: Math.max(2, 2 * Math.round(side / 2)),
    webcamRadius: radius,
    webcamShadowIntensity: clampUnit(webcam!.shadow),
    webcamMirror: mirror,
    webcamTimeOffsetMs: webcam!.timeOffsetMs,
  }
}
