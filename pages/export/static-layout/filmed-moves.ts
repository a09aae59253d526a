import type { StaticLayoutCursorSample, ZoomTelemetrySample } from '../../../bridge/static-layout-records'
import { cursorShapes } from '../../model/cursor'
import { restingCursorHeight } from '../../render/scene/cursor-motion'
import type { RenderLayout } from '../../render/scene/layout'
import { lengthFactor } from '../../render/scene/layout'
import type { LayerOf } from '../../render/scene/layers'
import { composeScene, createSceneState, type SceneProject, type SceneSizes } from '../../render/scene/scene'
import { outputSlots, type PacedSpan } from '../output-grid'

/** Camera and cursor as each frame of a film shows them, stamped with the film's own time. */
export interface FilmedMoves {
  zoomTelemetry: ZoomTelemetrySample[]
  cursorTelemetry: StaticLayoutCursorSample[]
  /** The cursor's height in output pixels while nothing is pressed. */
  cursorSize: number
}

export interface FilmedScene {
  project: SceneProject
  sizes: SceneSizes
  layout: RenderLayout
  pieces: readonly PacedSpan[]
  frameRate: number
}

/** How long the page works on it without a pause. */
const LONGEST_STRETCH_MS = 50

/** Plays the film without drawing it, so that everything stands where the page's own film has it. */
export async function followMoves({ project, sizes, layout, pieces, frameRate }: FilmedScene, pause: () => Promise<void>): Promise<FilmedMoves> {
  const { maskRect, stageSize } = layout
  const cursorSize = restingCursorHeight(project, maskRect, lengthFactor(stageSize))
  const zoomTelemetry: ZoomTelemetrySample[] = []
  const cursorTelemetry: StaticLayoutCursorSample[] = []
  const state = createSceneState()
  let pausedAtMs = performance.now()
  for (const { frame, sourceSec } of outputSlots(pieces, frameRate)) {
    const timeMs = (frame * 1000) / frameRate
    const { camera, layers } = composeScene(project, sizes, layout, state, { timeMs: sourceSec * 1000, playedMs: timeMs })
    zoomTelemetry.push({ timeMs, scale: camera.scale, x: camera.x, y: camera.y })
    const cursor = layers.find((layer): layer is LayerOf<'cursor'> => layer.kind === 'cursor')
    pushCursorFrame(cursorTelemetry, {
      timeMs,
      // A hidden one waits where it was last seen.
      ...(cursor ? shownCursor(cursor, cursorSize) : { ...(cursorTelemetry.at(-1) ?? { cx: 0.5, cy: 0.5 }), timeMs, visible: false }),
    })
    if (performance.now() - pausedAtMs < LONGEST_STRETCH_MS) continue
    await pause()
    pausedAtMs = performance.now()
  }
  return { zoomTelemetry, cursorTelemetry, cursorSize }
}

const shownCursor = ({ snapshot: { cx, cy }, shape, height }: LayerOf<'cursor'>, restingHeight: number) => ({
  cx, cy, cursorType: shape, cursorTypeIndex: cursorShapes.indexOf(shape), bounceScale: height / restingHeight, visible: true,
})

/** A sample holds until its own time, so that a cursor at rest is one sample however long it rests. */
export function pushCursorFrame(samples: StaticLayoutCursorSample[], next: StaticLayoutCursorSample): void {
  const last = samples.at(-1)
  const isSame = last && last.visible === next.visible && last.cursorTypeIndex === next.cursorTypeIndex
    && Math.abs(last.cx - next.cx) <= 1e-5 && Math.abs(last.cy - next.cy) <= 1e-5 && Math.abs((last.bounceScale ?? 1) - (next.bounceScale ?? 1)) <= 5e-4
  if (isSame) last.timeMs = next.timeMs
  else samples.push(next)
}
