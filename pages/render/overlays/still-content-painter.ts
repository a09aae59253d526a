import type { StillContent, StillLayer } from '../scene/layers'

export type StillContext = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

/** Draws one type of content, in the preview and in every export. */
export interface StillPainter<Content extends StillContent = StillContent, Prepared = unknown> {
  /** Waits for what `paint` needs and may still have to load, like a font's face. Never fails: then it paints without. */
  prepare?(content: Content): Promise<Prepared>
  /** Fills the layer's `size` from 0, 0 on. The context counts in pixels of the reference canvas. */
  paint(context: StillContext, layer: StillLayer<Content>, prepared: Prepared): void
}
