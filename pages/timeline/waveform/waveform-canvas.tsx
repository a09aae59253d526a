import { useLayoutEffect, useRef } from 'react'
import type { WaveformPeaks } from '../../../workers/waveform-protocol'
import { timelineMs } from '../../model/time'
import { useTimeline, useTimelineView } from '../timeline-context'
import { WaveformPicture } from './waveform-picture'

export interface WaveformCanvasProps {
  /** From `useWaveformPeaks`. Without them nothing is drawn. */
  peaks: WaveformPeaks | null
  /** The stretch of the sound that fills the whole block, in the sound's own time. */
  segmentStartMs?: number
  /** Without an end the sound keeps its own pace, however long the block is. */
  segmentEndMs?: number
  /** The sound's volume, 0 to 1. */
  gain?: number
  normalize?: boolean
}

/** How loud a sound is, over the timeline's block that this lies in. It takes no part in presses. */
export function WaveformCanvas({ peaks, segmentStartMs = 0, segmentEndMs, gain = 1, normalize = false }: WaveformCanvasProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const pictureRef = useRef<WaveformPicture>(null)
  const { leadInMs } = useTimeline()
  const range = useTimelineView((state) => state.range)

  useLayoutEffect(() => {
    const picture = new WaveformPicture(canvasRef.current!)
    pictureRef.current = picture
    return () => picture.end()
  }, [])

  useLayoutEffect(() => {
    const view = { startMs: timelineMs(range.startMs - leadInMs), endMs: timelineMs(range.endMs - leadInMs) }
    pictureRef.current!.show({ peaks, segmentStartMs, segmentEndMs, gain, normalize, view })
  }, [peaks, segmentStartMs, segmentEndMs, gain, normalize, range, leadInMs])

  // Drawn in white; on a light block it is black.
  return (
    <canvas
      ref={canvasRef}
      aria-hidden
      className="pointer-events-none absolute inset-y-0 h-full opacity-45 invert group-data-[selected=true]/block:invert-0 dark:invert-0"
    />
  )
}
