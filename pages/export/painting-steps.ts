import { isOverlay, type BlurLayer, type FilmLayer, type StillLayer } from '../render/scene/layers'
import type { SceneFrame } from '../render/scene/scene'

/** Overlays that can be painted in one go. */
export interface PaintingStep {
  /** Comes first, and blurs what the steps before have painted. */
  blur: BlurLayer | null
  /** The overlays' places in the scene's order, the end not included. */
  from: number
  to: number
  layers: (FilmLayer | StillLayer)[]
}

/** The first step also holds everything beneath the overlays. */
export function paintingSteps({ layers }: SceneFrame): PaintingStep[] {
  const steps: PaintingStep[] = [{ blur: null, from: 0, to: 0, layers: [] }]
  layers.filter(isOverlay).forEach((layer, place) => {
    if (layer.kind === 'blur') return steps.push({ blur: layer, from: place + 1, to: place + 1, layers: [] })
    const step = steps.at(-1)!
    step.layers.push(layer)
    return (step.to = place + 1)
  })
  return steps
}
