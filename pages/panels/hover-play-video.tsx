/*
 * Resolves a media source to a URL and plays it muted while hovered; until that succeeds, or if it
 * fails, the video has no source.
 */
import { useEffect, useState } from 'react'
import { resolveMediaSourceUrl } from '../render/assets/asset-sources'

/** A video's first picture, which moves while the pointer is over it. */
export function HoverPlayVideo({ src }: { src: string }) {
  // Kept with its `src`, so that after a change the old URL is not shown for the new source.
  const [resolved, setResolved] = useState<{ src: string; url: string } | null>(null)
  useEffect(() => {
    let isCurrent = true
    resolveMediaSourceUrl(src).then((url) => isCurrent && setResolved({ src, url }), () => {})
    return () => {
      isCurrent = false
    }
  }, [src])
  return (
    <video
      src={resolved?.src === src ? resolved.url : undefined}
      crossOrigin="anonymous"
      muted
      playsInline
      preload="metadata"
      draggable={false}
      className="size-full object-cover"
      onPointerEnter={({ currentTarget }) => void currentTarget.play().catch(() => {})}
      onPointerLeave={({ currentTarget }) => {
        currentTarget.pause()
        // Pausing alone would leave the picture where it stopped.
        currentTarget.currentTime = 0
      }}
    />
  )
}
