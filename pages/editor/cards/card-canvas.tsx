/*
 * Draws a card on a canvas, either held at one progress or moving from a start progress to 1. One
 * effect owns a whole run: a change of any of its inputs stops the frames and the resize observer,
 * and begins again from the start progress. The background is kept in a ref that outlives these
 * runs, so most pictures need only a copy of it and the moving group on top.
 */
import { useEffect, useRef } from 'react'
import { drawCardBackground, drawCardGroup } from '../../cards/card-renderer'
import type { CardBackground, IntroOutroSide } from '../../model/cards'
import { clampUnit } from '../../model/values'
import { useCardArt, type CardArt } from './use-card-art'

export interface IntroOutroCardCanvasProps {
  side: IntroOutroSide
  logoDataUrl: string
  durationMs: number
  /** The card stands still there, 0 to 1. Without it the card plays. */
  frozenProgress?: number
  /** Where playing begins. */
  startProgress?: number
  /** Another one starts the card anew. */
  run?: unknown
  /** For every drawn picture of a playing card. Keep both callbacks while nothing changes: others start the card anew. */
  onProgress?: (progress: number) => void
  onEnded?: () => void
}

const widestPx = 720
const shortestFrameMs = 1000 / 30

/** What only changes with the settings is drawn once and then copied. */
interface DrawnBackground {
  readonly of: CardBackground
  readonly canvas: OffscreenCanvas
}

/** A card in motion, or at one of its moments. */
export function IntroOutroCardCanvas(props: IntroOutroCardCanvasProps) {
  const { side, logoDataUrl, durationMs, frozenProgress, startProgress = 0, run, onProgress, onEnded } = props
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const backgroundRef = useRef<DrawnBackground | null>(null)
  const art = useCardArt(logoDataUrl)

  useEffect(() => {
    if (!art) return
    let progress = clampUnit(frozenProgress ?? startProgress)
    // Reads `progress` when it is called, so a resize between two frames redraws the moment that
    // was drawn last.
    const draw = () => drawCard(canvasRef.current!, backgroundRef, side, art, progress)
    draw()
    const resizes = new ResizeObserver(draw)
    resizes.observe(canvasRef.current!)
    let frame = 0
    if (frozenProgress === undefined) {
      let originMs = Number.NaN
      let drawnMs = -Infinity
      const step = (nowMs: number) => {
        const lengthMs = Math.max(1, durationMs)
        // The origin is set back by what has already been played: from 0.5 of 600 ms it lies 300
        // ms before the first frame, which leaves 300 ms to play.
        if (Number.isNaN(originMs)) originMs = nowMs - progress * lengthMs
        const reached = Math.min(1, (nowMs - originMs) / lengthMs)
        // Asked for before the return below, or a skipped picture would end the loop. At 1 no
        // frame is asked for and none is skipped, so the last picture is drawn and the end is told
        // once.
        if (reached < 1) frame = requestAnimationFrame(step)
        // Displays are seldom exactly on time.
        if (reached < 1 && nowMs - drawnMs < shortestFrameMs - 1) return
        drawnMs = nowMs
        progress = reached
        draw()
        onProgress?.(progress)
        if (reached === 1) onEnded?.()
      }
      frame = requestAnimationFrame(step)
    }
    return () => {
      resizes.disconnect()
      cancelAnimationFrame(frame)
    }
  }, [art, side, durationMs, frozenProgress, startProgress, run, onProgress, onEnded])

  return <canvas ref={canvasRef} data-testid="card" className="size-full" />
}

function drawCard(canvas: HTMLCanvasElement, backgroundRef: { current: DrawnBackground | null }, side: IntroOutroSide, { logo }: CardArt, progress: number): void {
  const { clientWidth: shownWidth = 0, clientHeight: shownHeight = 0 } = canvas
  // At most 720 pixels are drawn across: a canvas shown at 1440 by 810 gets 720 by 405. One
  // without a size yet counts as 640 by 360.
  const scale = Math.min(1, widestPx / (shownWidth || 640))
  const width = Math.max(2, Math.round((shownWidth || 640) * scale))
  const height = Math.max(2, Math.round((shownHeight || 360) * scale))
  // Assigning a size clears a canvas even when the size is the same.
  if (canvas.width !== width) canvas.width = width
  if (canvas.height !== height) canvas.height = height

  const known = backgroundRef.current
  // The settings are compared by identity, so a changed background must come as a new object.
  let background = known?.of === side.background && known.canvas.width === width && known.canvas.height === height ? known : null
  if (!background) {
    background = { of: side.background, canvas: new OffscreenCanvas(width, height) }
    drawCardBackground(background.canvas.getContext('2d')!, width, height, side)
    backgroundRef.current = background
  }
  const ctx = canvas.getContext('2d')!
  ctx.clearRect(0, 0, width, height)
  ctx.drawImage(background.canvas, 0, 0)
  drawCardGroup({ ctx, width, height, logo, side, progress })
}
