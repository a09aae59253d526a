import { useLayoutEffect, useRef } from 'react'
import type { WaveformPeaks } from '../../../workers/waveform-protocol'
import { useTheme } from '../../shell/theme'
import { WaveformPicture } from './waveform-picture'

/**
 * Fills the block that it lies in, which has to be positioned and to clip what it holds, and lets the pointer through. It
 * takes the block's text colour. The peaks come from `useWaveformPeaks`; without them nothing is drawn.
 *
 *     <WaveformCanvas peaks={peaks} segmentStartMs={0} segmentEndMs={4000} gain={volume} normalize={normalize} inView={inView} />
 */
export interface WaveformCanvasProps {
  peaks: WaveformPeaks | null
  /** The stretch of the sound that fills the whole block, in the sound's own time. */
  segmentStartMs: number
  segmentEndMs: number
  /** The sound's volume, 0 to 1. */
  gain?: number
  normalize?: boolean
  /** The part of the block that is in view, 0 to 1. Only that is drawn: seen closely, a block can be a million pixels wide. */
  inView?: { from: number; to: number }
}

export function WaveformCanvas({ peaks, segmentStartMs, segmentEndMs, gain = 1, normalize = false, inView: { from, to } = { from: 0, to: 1 } }: WaveformCanvasProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const pictureRef = useRef<WaveformPicture>(null)
  const { theme } = useTheme()

  useLayoutEffect(() => {
    const picture = new WaveformPicture(canvasRef.current!)
    pictureRef.current = picture
    return () => picture.end()
  }, [])

  useLayoutEffect(() => {
    const at = (share: number) => segmentStartMs + share * (segmentEndMs - segmentStartMs)
    pictureRef.current!.show({
      peaks, gain, normalize, segment: { startMs: segmentStartMs, endMs: segmentEndMs }, shown: { startMs: at(from), endMs: at(to) },
    })
  }, [peaks, segmentStartMs, segmentEndMs, gain, normalize, from, to, theme])

  return <canvas ref={canvasRef} aria-hidden className="pointer-events-none absolute inset-y-0 h-full" />
}
