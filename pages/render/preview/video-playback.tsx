import type { ReactNode, Ref } from 'react'
import { useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { aspectRatioCssValue } from '../../model/framing'
import type { ZoomFocus } from '../../model/zoom'
import { isVideoPath } from '../assets/asset-sources'
import { lengthFactor } from '../scene/layout'
import { backgroundBlurPx } from '../scene/scene'
import { croppedRatio } from '../scene/film-shape'
import { PreviewBackground } from './preview-background'
import { PreviewPlayer, selectedZoomOf, type ShownPreview } from './preview-player'
import { ZoomFocusEditor } from './zoom-focus'

export interface VideoPlaybackProps extends ShownPreview {
  ref?: Ref<VideoPlaybackHandle>
  /** An address that the page can play. */
  videoPath: string
  /** An address that the page can play, while the project has a webcam recording. */
  webcamVideoPath?: string | null
  /** Addresses of the avatar's clip and of the picture that stands in for it until there is one. */
  avatar?: { videoPath: string | null; previewUrl: string | null } | null
  onSelectZoom?: (id: string) => void
  onZoomFocusChange?: (id: string, focus: ZoomFocus) => void
  /** Lies over the picture, in its box: cards and whatever else the editor shows there. */
  children?: ReactNode
}

export type VideoPlaybackHandle = Pick<PreviewPlayer, 'video' | 'picture' | 'film' | 'seen' | 'takenMs' | 'project' | 'container' | 'play' | 'pause' | 'seek' | 'refreshFrame'>

/** Lays out the elements on which the player plays the recording with every look of the edit applied. */
export function VideoPlayback({ ref, videoPath, webcamVideoPath, avatar, onSelectZoom, onZoomFocusChange, children, ...shown }: VideoPlaybackProps) {
  const [player] = useState(() => new PreviewPlayer(shown))
  const { isDrawing, start, hasFailed, isSeeThrough, playing, size, videoSize, layout } = useStore(player.store)
  const boxRef = useRef<HTMLDivElement>(null)
  const placeRef = useRef<HTMLDivElement>(null)
  const dipRef = useRef<HTMLDivElement>(null)
  const extensionCanvasRef = useRef<HTMLCanvasElement>(null)
  const videoRef = useRef<HTMLVideoElement>(null)
  const { project, aspectRatio } = shown

  useLayoutEffect(() => player.show(shown))
  useLayoutEffect(
    () => player.attach({ container: boxRef.current!, place: placeRef.current!, dip: dipRef.current!, extensionCanvas: extensionCanvasRef.current! }),
    [player],
  )
  useLayoutEffect(() => player.open(videoRef.current!), [player, videoPath])
  useImperativeHandle(ref, () => player, [player])

  const films = [
    { name: 'webcam', take: player.takeWebcam, videoPath: webcamVideoPath, pictureUrl: null },
    { name: 'avatar', take: player.takeAvatar, videoPath: avatar?.videoPath, pictureUrl: avatar?.previewUrl },
  ]
  const selectedZoom = selectedZoomOf(shown)

  return (
    <div
      ref={boxRef}
      data-testid="preview-box"
      className="relative isolate w-full overflow-hidden rounded-xl bg-black"
      style={{ aspectRatio: aspectRatioCssValue(aspectRatio, croppedRatio(videoSize, project)) }}
    >
      {(isSeeThrough || isVideoPath(project.wallpaper)) && (
        <PreviewBackground
          key={`background ${start}`}
          wallpaper={project.wallpaper}
          blurPx={isSeeThrough ? backgroundBlurPx(project.backgroundBlur, lengthFactor(size)) : 0}
          size={size}
          onVideo={player.takeWallpaper}
          onVideoPicture={player.redraw}
        />
      )}
      <div ref={placeRef} className="absolute inset-0" />
      {!hasFailed && (
        <div className="pointer-events-none absolute inset-0 isolate">
          {films.map(({ name, take, videoPath, pictureUrl }) => (videoPath || pictureUrl) && (
            <div key={`${name} ${videoPath} ${pictureUrl}`} ref={take} hidden data-testid={`${name}-bubble`} className="absolute">
              <div className="absolute inset-0 overflow-hidden">
                {pictureUrl && <img src={pictureUrl} alt="" className="absolute max-w-none" onLoad={player.redraw} />}
                {videoPath && (
                  <video
                    src={videoPath}
                    crossOrigin="anonymous"
                    // An avatar's voice is heard with the other sounds.
                    muted
                    playsInline
                    preload="auto"
                    className="absolute max-w-none"
                    onLoadedData={({ currentTarget }) => {
                      player.redraw()
                      if (name === 'webcam') shown.onWebcamFilm?.(currentTarget)
                    }}
                  />
                )}
              </div>
            </div>
          ))}
          <div key={`overlays ${start}`} ref={player.overlays.takePlace} className="contents" />
        </div>
      )}
      <canvas ref={extensionCanvasRef} hidden className="pointer-events-none absolute inset-0 size-full" />
      {isDrawing && !playing && selectedZoom?.mode === 'manual' && layout && (
        <ZoomFocusEditor
          zoom={selectedZoom}
          mask={layout.maskRect}
          onSelect={onSelectZoom}
          onFocusChange={onZoomFocusChange}
        />
      )}
      <video
        ref={videoRef}
        key={`recording ${videoPath}`}
        src={videoPath || undefined}
        crossOrigin="anonymous"
        preload="auto"
        playsInline
        // An element that cannot be seen at all presents no pictures. This one hides in the box's rounded corner.
        className={hasFailed ? 'absolute inset-0 size-full object-cover' : 'pointer-events-none absolute top-0 left-0 size-px'}
      />
      {/* Dips the recording into a colour, not the card that lies over it. */}
      <div ref={dipRef} data-clip-dip-overlay hidden className="pointer-events-none absolute inset-0" />
      {hasFailed && <RendererNotice />}
      {children}
    </div>
  )
}

function RendererNotice() {
  return (
    <div role="status" className="absolute inset-x-0 bottom-0 z-10 bg-black/70 px-4 py-3 text-center text-sm text-white">
      <p>The GPU renderer is unavailable in this environment (unknown).</p>
      <p>Fallback to 2D native preview so you can continue working while the GPU path is unavailable.</p>
    </div>
  )
}
