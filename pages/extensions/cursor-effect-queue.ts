import { extensionHost } from './extension-host'
import type { DrawingRegistrations } from './registrations'
import type { CursorEffectContext } from './render-hook'

/** What a cursor did, at a time of the video and a place given as fractions of the canvas. */
export interface CursorEffectInteraction {
  interactionTimeMs: number
  cx: number
  cy: number
  interactionType: string
}

const shownInteractions = new Set(['click', 'double-click', 'right-click', 'mouseup'])
const longestEffectMs = 2000

/** The clicks that cursor effects still draw. One for each run through a video: the preview's, and that of each export. */
export class CursorEffectQueue {
  /** Oldest first. */
  private interactions: readonly CursorEffectInteraction[] = []

  constructor(private readonly extensions: DrawingRegistrations = extensionHost) {}

  copy(): CursorEffectQueue {
    const copy = new CursorEffectQueue(this.extensions)
    copy.interactions = this.interactions
    return copy
  }

  queueCursorEffectInteraction(interactionTimeMs: number, cx: number, cy: number, interactionType: string): void {
    if (!this.extensions.hasCursorEffects() || !shownInteractions.has(interactionType)) return
    this.interactions = [...this.interactions, { interactionTimeMs, cx, cy, interactionType }]
  }

  /** Says anew where on the canvas each click lies. */
  place(placeAt: (timeMs: number) => { cx: number; cy: number }): void {
    this.interactions = this.interactions.map((interaction) => ({ ...interaction, ...placeAt(interaction.interactionTimeMs) }))
  }

  clear(): void {
    this.interactions = []
  }

  /** Hands each click to the effects, newest first, until they are done with it. */
  runCursorEffects(
    ctx: CanvasRenderingContext2D, timeMs: number, width: number, height: number,
    { zoom, sceneTransform, videoLayout }: Pick<CursorEffectContext, 'zoom' | 'sceneTransform' | 'videoLayout'>,
  ): void {
    if (!this.extensions.hasCursorEffects()) return
    const goesOn = ({ interactionTimeMs, ...interaction }: CursorEffectInteraction) => {
      const elapsedMs = timeMs - interactionTimeMs
      if (elapsedMs < 0 || elapsedMs > longestEffectMs) return false
      return this.extensions.executeCursorEffects({ timeMs, ...interaction, width, height, ctx, elapsedMs, zoom, sceneTransform, videoLayout })
    }
    this.interactions = this.interactions.toReversed().filter(goesOn).reverse()
  }
}
