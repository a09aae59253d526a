import { useEffect, useRef, useState } from 'react'
import { useMediaUrl } from '../../media/use-media-url'
import { keepsClipSound } from '../../model/cards'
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

export const unseenClipText = "This clip can't be shown here, but your film will have it."

/** Of a film whose sound alone can be played. */
export const showsNoPicture = (video: HTMLVideoElement) => video.videoWidth === 0

/** A seek this short is not seen. */
const samePlaceSec = 0.05

function CardFilm(props: IntroOutroOverlayProps) {
  const { side, durationMs, frozenProgress, startProgress = 0, run, volume, onProgress, onEnded } = props
  const [isUnseen, setIsUnseen] = useState(false)
  const [isUnplayable, setIsUnplayable] = useState(false)
  const url = useMediaUrl(side.videoPath)
  const videoRef = useRef<HTMLVideoElement>(null)
  const wantedSec = ((frozenProgress ?? startProgress) * durationMs) / 1000
  const isPlaying = frozenProgress === undefined

  useEffect(() => {
    videoRef.current!.volume = volume
  }, [volume])

  useEffect(() => {
    const video = videoRef.current!
    if (!url || isUnplayable) return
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
    // One that cannot be opened says so by itself.
    video.play().catch(() => {})
    let frame = requestAnimationFrame(function report() {
      frame = requestAnimationFrame(report)
      if (!video.paused && !video.seeking) onProgress?.(Math.min(1, (video.currentTime * 1000) / Math.max(1, durationMs)))
    })
    return () => cancelAnimationFrame(frame)
  }, [url, isUnplayable, isPlaying, wantedSec, durationMs, run, onProgress, onEnded])

  return (
    <>
      <video
        ref={videoRef}
        src={url ?? undefined}
        muted={!keepsClipSound(side.audio)}
        crossOrigin="anonymous"
        playsInline
        preload="auto"
        className="size-full bg-black object-contain"
        onLoadedMetadata={({ currentTarget }) => setIsUnseen(showsNoPicture(currentTarget))}
        onEnded={onEnded}
        onError={() => setIsUnplayable(true)}
      />
      {(isUnseen || isUnplayable) && <p className="absolute inset-0 grid place-content-center p-6 text-center text-sm text-white">{unseenClipText}</p>}
      {isUnplayable && <PassingTime {...props} />}
    </>
  )
}

/** Has the film go on behind a clip that only the host can read. */
function PassingTime({ durationMs, frozenProgress, startProgress = 0, run, onProgress, onEnded }: IntroOutroOverlayProps) {
  const isPlaying = frozenProgress === undefined
  useEffect(() => {
    if (!isPlaying) return
    const originMs = performance.now() - startProgress * durationMs
    let frame = requestAnimationFrame(function report() {
      const reached = Math.min(1, (performance.now() - originMs) / Math.max(1, durationMs))
      onProgress?.(reached)
      if (reached === 1) onEnded?.()
      else frame = requestAnimationFrame(report)
    })
    return () => cancelAnimationFrame(frame)
  }, [isPlaying, startProgress, durationMs, run, onProgress, onEnded])
  return null
}
