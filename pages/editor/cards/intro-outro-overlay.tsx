import { useEffect, useRef } from 'react'
import { useMediaUrl } from '../../media/use-media-url'
import type { CardAudio } from '../../model/cards'
import { IntroOutroCardCanvas, type IntroOutroCardCanvasProps } from './card-canvas'

export interface IntroOutroOverlayProps extends IntroOutroCardCanvasProps {
  /** Of the user's film, 0 to 1. */
  volume: number
}

/** Covers the preview with a card, or with the film that the user has put in its place. */
export const IntroOutroOverlay = (props: IntroOutroOverlayProps) => (
  <div data-testid="card-overlay" className="pointer-events-none absolute inset-0 overflow-hidden rounded-[inherit]">
    {props.side.mode === 'video' && props.side.videoPath ? <CardFilm key={props.side.videoPath} {...props} /> : <IntroOutroCardCanvas {...props} />}
  </div>
)

/** As in the finished film: a chosen sound takes the place of the film's own. */
const hasOwnSound = ({ mode, dataUrl }: CardAudio) => mode === 'none' || (mode === 'upload' && !dataUrl)

/** A seek this short is not seen. */
const samePlaceSec = 0.05

function CardFilm({ side, durationMs, frozenProgress, startProgress = 0, run, volume, onProgress, onEnded }: IntroOutroOverlayProps) {
  const url = useMediaUrl(side.videoPath)
  const videoRef = useRef<HTMLVideoElement>(null)
  const wantedSec = ((frozenProgress ?? startProgress) * durationMs) / 1000
  const isPlaying = frozenProgress === undefined

  useEffect(() => {
    videoRef.current!.volume = volume
  }, [volume])

  useEffect(() => {
    const video = videoRef.current!
    if (!url) return
    // Each picture is let come before the next one is asked for, or a quick hand on the playhead would see none.
    const seek = () => {
      if (!video.seeking && Math.abs(video.currentTime - wantedSec) > samePlaceSec) video.currentTime = wantedSec
    }
    seek()
    if (!isPlaying) {
      video.pause()
      video.addEventListener('seeked', seek)
      return () => video.removeEventListener('seeked', seek)
    }
    let current = true
    // A film that could not be opened says so once, and that may have been while it stood still.
    video.play().catch(() => current && video.error && onEnded?.())
    let frame = requestAnimationFrame(function report() {
      frame = requestAnimationFrame(report)
      if (!video.paused && !video.seeking) onProgress?.(Math.min(1, (video.currentTime * 1000) / Math.max(1, durationMs)))
    })
    return () => {
      current = false
      cancelAnimationFrame(frame)
    }
  }, [url, isPlaying, wantedSec, durationMs, run, onProgress, onEnded])

  return (
    <video
      ref={videoRef}
      src={url ?? undefined}
      muted={!hasOwnSound(side.audio)}
      crossOrigin="anonymous"
      playsInline
      preload="auto"
      className="size-full bg-black object-contain"
      onEnded={onEnded}
      onError={onEnded}
    />
  )
}
