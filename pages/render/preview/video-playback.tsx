import type { ReactNode, Ref } from 'react'
import { useCallback, useEffect, useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { AspectRatio } from '../../model/framing'
import { aspectRatioCssValue, aspectRatioToNumber } from '../../model/framing'
import type { ZoomFocus } from '../../model/zoom'
import { isVideoPath } from '../assets/asset-sources'
import { loadExtensionCursorStyles } from '../assets/cursor-assets'
import { loadDeviceFrame, type DeviceFrame } from '../assets/device-frame'
import { extensionHost } from '../../extensions/extension-host'
import type { RenderLayout, Size } from '../scene/layout'
import { lengthFactor } from '../scene/layout'
import type { SceneFrame, SceneProject } from '../scene/scene'
import { backgroundBlurPx } from '../scene/scene'
import type { FilmId } from '../scene/layers'
import { layerOf } from '../scene/layers'
import { spanIndex } from '../scene/span-index'
import { CompanionMedia, wallpaperStep, wallpaperTime } from './companion-media'
import { ExtensionCanvas } from './extension-canvas'
import type { PlaybackPlan } from './playback-controller'
import { PreviewPlaybackController } from './playback-controller'
import { PreviewBackground } from './preview-background'
import { PreviewOverlays } from './preview-overlays'
import { PreviewStage } from './preview-stage'
import { ZoomFocusEditor } from './zoom-focus'

export interface VideoPlaybackProps {
  ref?: Ref<VideoPlaybackHandle>
  /** An address that the page can play. */
  videoPath: string
  /** What the frames show, in source time: `sceneProjectOf` makes it from the editor's state. Keep it while nothing changes. */
  project: SceneProject
  aspectRatio: AspectRatio
  speedRegions?: PlaybackPlan['speedRegions']
  /** The source time at which the edited video ends. */
  playbackEndSourceMs?: number | null
  /** Where the playhead stands when the recording opens, in source seconds. */
  startTimeSec?: number
  /** The recording's own sound, 0 to 1. */
  volume?: number
  /** Nothing is drawn, as while an export needs the machine. */
  suspendRendering?: boolean
  /** An address that the page can play, while the project has a webcam recording. */
  webcamVideoPath?: string | null
  /** Addresses of the avatar's clip and of the picture that stands in for it until there is one. */
  avatar?: { videoPath: string | null; previewUrl: string | null } | null
  selectedZoomId?: string | null
  selectedAnnotationId?: string | null
  onSelectZoom?: (id: string) => void
  onZoomFocusChange?: (id: string, focus: ZoomFocus) => void
  onDurationChange?: (seconds: number) => void
  onPreviewReadyChange?: (ready: boolean) => void
  /** Source seconds, for every presented picture and every jump. */
  onTimeUpdate?: (seconds: number) => void
  onPlayStateChange?: (playing: boolean) => void
  onError?: (message: string) => void
  /** The webcam's film has its first picture, or is gone. */
  onWebcamFilm?: (film: HTMLVideoElement | null) => void
  /** Every drawn frame as it was worked out. */
  onFrame?: (frame: SceneFrame) => void
  /** Lies over the picture, in its box: cards and whatever else the editor shows there. */
  children?: ReactNode
}

export interface VideoPlaybackHandle {
  /** The unedited recording. Move and play it through the handle, not by itself. */
  readonly video: HTMLVideoElement | null
  /** Shows the drawn scene, of which a canvas lacks the background. Null while nothing draws. */
  readonly picture: HTMLCanvasElement | HTMLVideoElement | null
  /** The element that shows a film along with the recording. */
  film(id: FilmId | 'wallpaper'): HTMLVideoElement | null
  /** What it was given last to show. */
  readonly project: SceneProject
  /** The preview's box on the page. */
  readonly container: HTMLElement | null
  /** Rejects when the engine refuses. */
  play(): Promise<void>
  pause(): void
  /** To a source time in seconds; a time in removed footage leads to its end. */
  seek(seconds: number): void
  /** Draws the current picture anew. */
  refreshFrame(): void
}

const startAgainMs = 500

/** The callbacks of the last render: what runs for long calls them without starting again when they change. */
function useLatest<T>(value: T) {
  const ref = useRef(value)
  useLayoutEffect(() => {
    ref.current = value
  })
  return ref
}

/** Plays the recording live with every look of the edit applied. */
export function VideoPlayback(props: VideoPlaybackProps) {
  const { ref, videoPath, project, aspectRatio, selectedZoomId = null, selectedAnnotationId = null, volume = 1, suspendRendering = false } = props
  const latest = useLatest(props)
  const boxRef = useRef<HTMLDivElement>(null)
  const placeRef = useRef<HTMLDivElement>(null)
  const dipRef = useRef<HTMLDivElement>(null)
  const extensionCanvasRef = useRef<HTMLCanvasElement>(null)
  const videoRef = useRef<HTMLVideoElement>(null)
  const controllerRef = useRef<PreviewPlaybackController | null>(null)
  const wallpaperRef = useRef<CompanionMedia | null>(null)
  const looksForEndRef = useRef(false)
  const [overlays] = useState(() => new PreviewOverlays())

  const [stage, setStage] = useState<PreviewStage | null>(null)
  /** Counts on when the engine's drawing process has crashed, and everything drawn with it has gone. */
  const [start, setStart] = useState(0)
  const [failure, setFailure] = useState<string | null>(null)
  /** The drawn picture lets the page's background through, or there is none yet. */
  const [isSeeThrough, setSeeThrough] = useState(true)
  const [size, setSize] = useState<Size>({ width: 0, height: 0 })
  const [videoSize, setVideoSize] = useState<Size>({ width: 0, height: 0 })
  const [layout, setLayout] = useState<RenderLayout | null>(null)
  const [playing, setPlaying] = useState(false)

  useEffect(() => {
    let current = true
    let started: PreviewStage | null = null
    const startStage = async (attempts: number): Promise<PreviewStage> => {
      try {
        return await PreviewStage.start(placeRef.current!)
      } catch (error) {
        if (!current || attempts === 1) throw error
        await new Promise((resolve) => setTimeout(resolve, startAgainMs))
        return startStage(attempts - 1)
      }
    }
    const fail = (error: unknown) => {
      if (!current) return
      const message = error instanceof Error ? error.message : 'Failed to initialize preview renderer'
      setFailure(message)
      latest.current.onError?.(message)
    }
    // After a crash the process that draws takes a moment to come back.
    startStage(start > 0 ? 10 : 1).then(
      (stage) => {
        if (!current) return stage.destroy()
        started = stage
        stage.onLost = () => setStart((before) => before + 1)
        stage.onFailure = fail
        stage.onSurface = setSeeThrough
        setStage(stage)
      },
      fail,
    )
    return () => {
      current = false
      setStage(null)
      started?.destroy()
    }
  }, [latest, start])

  useLayoutEffect(() => {
    const box = boxRef.current!
    const measure = () => {
      // A pixel that is only begun would show the black beneath, and colours are painted for pairs of pixels.
      const { width, height } = box.getBoundingClientRect()
      setSize({ width: Math.ceil(width / 2) * 2, height: Math.ceil(height / 2) * 2 })
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(box)
    return () => observer.disconnect()
  }, [])

  const selectedZoom = useMemo(
    () => project.zoomRegions.find(({ id }) => id === selectedZoomId) ?? null,
    [project.zoomRegions, selectedZoomId],
  )
  // Its frame is moved over the whole picture. What the others show is seen best as it is.
  const holdCamera = selectedZoom?.mode === 'manual'

  const cropped = project.cropRegion
  const nativeRatio = videoSize.height > 0 ? (videoSize.width * cropped.width) / (videoSize.height * cropped.height) : undefined
  const shape = aspectRatioToNumber(aspectRatio, nativeRatio)
  useEffect(() => stage?.resize(size, shape), [stage, size, shape])
  useEffect(() => stage?.setProject(project), [stage, project])
  useEffect(
    () => stage?.setMode({ playing, holdCamera, heldAnnotationId: selectedAnnotationId, suspended: suspendRendering }),
    [stage, playing, holdCamera, selectedAnnotationId, suspendRendering],
  )

  // What was sought meanwhile is shown when drawing goes on.
  useEffect(() => {
    if (!suspendRendering) return controllerRef.current?.reportStill()
    wallpaperRef.current?.rest()
    overlays.rest()
  }, [suspendRendering, overlays])

  useEffect(() => {
    if (!stage) return
    const extensions = new ExtensionCanvas(extensionCanvasRef.current!)
    stage.onFrame = (frame: SceneFrame) => {
      setLayout(frame.layout)
      paintDip(dipRef.current, frame.transition.dip)
      const { duration } = videoRef.current ?? {}
      const durationMs = duration && Number.isFinite(duration) ? duration * 1000 : 0
      const isPlaying = controllerRef.current?.isPlaying ?? false
      extensions.paint(frame, latest.current.project, isPlaying, durationMs)
      const speed = spanIndex(latest.current.speedRegions ?? []).at(frame.timeMs)?.speed ?? 1
      followWallpaper(wallpaperRef.current, layerOf(frame, 'background')!.timeMs, isPlaying)
      overlays.paint(frame, speed, isPlaying)
      latest.current.onFrame?.(frame)
    }
    stage.filmSizes = () => overlays.filmSizes
    stage.wallpaperPicture = () => pictureOf(wallpaperRef.current?.video)
    return () => {
      stage.onFrame = () => {}
    }
  }, [stage, latest, overlays])

  // The player itself works without a renderer: then the element shows the plain recording.
  useEffect(() => {
    const video = videoRef.current!
    let ready = false
    const setReady = (isReady: boolean) => {
      if (ready === isReady) return
      ready = isReady
      latest.current.onPreviewReadyChange?.(isReady)
    }
    const controller = new PreviewPlaybackController({
      video,
      plan: () => ({
        trimRegions: latest.current.project.trimRegions,
        speedRegions: latest.current.speedRegions ?? [],
        playbackEndSourceMs: latest.current.playbackEndSourceMs ?? null,
      }),
      onPlayStateChange(isPlaying) {
        setPlaying(isPlaying)
        latest.current.onPlayStateChange?.(isPlaying)
        tellOfPlayback(video.currentTime, isPlaying)
      },
      onTimeUpdate(seconds) {
        latest.current.onTimeUpdate?.(seconds)
        tellOfPlayback(seconds, controller.isPlaying)
        extensionHost.emitEvent({ type: 'playback:timeupdate', timeMs: seconds * 1000 })
      },
      onPicture(picture, timeMs) {
        if (stage) stage.showPicture(picture, timeMs)
        else picture.close()
        if (Number.isFinite(video.duration)) setReady(true)
      },
      onMoment: (timeMs) => stage?.showMoment(timeMs),
    })
    controllerRef.current = controller
    return () => {
      controller.pause()
      controller.dispose()
      controllerRef.current = null
      setReady(false)
    }
  }, [stage, videoPath, latest])

  useEffect(() => {
    const video = videoRef.current!
    const level = Math.min(1, Math.max(0, volume))
    video.volume = level
    video.muted = level <= 0.001
  }, [volume, videoPath])

  useEffect(() => {
    extensionHost.emitEvent({ type: playing ? 'playback:play' : 'playback:pause', timeMs: videoRef.current!.currentTime * 1000 })
  }, [playing])

  useEffect(() => extensionHost.setCursorTelemetry(project.cursorTelemetry), [project.cursorTelemetry])

  useImperativeHandle(
    ref,
    () => ({
      get video() {
        return videoRef.current
      },
      get picture() {
        return stage?.view ?? null
      },
      get project() {
        return latest.current.project
      },
      film: (id) => (id === 'wallpaper' ? (wallpaperRef.current?.video ?? null) : overlays.film(id)),
      get container() {
        return boxRef.current
      },
      play: async () => controllerRef.current?.play(),
      pause: () => controllerRef.current?.pause(),
      seek: (seconds) => controllerRef.current?.seek(seconds),
      refreshFrame: () => controllerRef.current?.reportStill(),
    }),
    [stage, overlays, latest],
  )

  const takeWallpaperVideo = useCallback((video: HTMLVideoElement | null) => {
    wallpaperRef.current = video && new CompanionMedia(video, wallpaperStep)
  }, [])

  // Extensions may bring frames and cursors only after the project has opened.
  useEffect(() => {
    if (!stage) return
    let current = true
    let lastLoad: Promise<DeviceFrame | null>
    const loadFrame = () => {
      const load = (lastLoad = loadDeviceFrame(project.frame).catch(() => null))
      // A picture takes a while to load, and its extension may have gone meanwhile.
      void load.then((frame) => current && load === lastLoad && stage.setDeviceFrame(frame))
    }
    loadFrame()
    const stop = extensionHost.onChange(() => {
      loadFrame()
      void loadExtensionCursorStyles().then(() => current && stage.requestDraw())
    })
    extensionHost.setActiveFrame(project.frame)
    return () => {
      current = false
      stop()
    }
  }, [stage, project.frame])

  const takeWebcam = useCallback(
    (root: HTMLElement | null) => {
      overlays.takeFilm('webcam', root)
      if (!root) latest.current.onWebcamFilm?.(null)
    },
    [overlays, latest],
  )
  const takeAvatar = useCallback((root: HTMLElement | null) => overlays.takeFilm('avatar', root), [overlays])
  const films = [
    { name: 'webcam', take: takeWebcam, videoPath: props.webcamVideoPath, pictureUrl: null },
    { name: 'avatar', take: takeAvatar, videoPath: props.avatar?.videoPath, pictureUrl: props.avatar?.previewUrl },
  ]

  return (
    <div
      ref={boxRef}
      data-testid="preview-box"
      className="relative isolate w-full overflow-hidden rounded-xl bg-black"
      style={{ aspectRatio: aspectRatioCssValue(aspectRatio, nativeRatio) }}
    >
      {(isSeeThrough || isVideoPath(project.wallpaper)) && (
        <PreviewBackground
          key={`background ${start}`}
          wallpaper={project.wallpaper}
          blurPx={isSeeThrough ? backgroundBlurPx(project.backgroundBlur, lengthFactor(size)) : 0}
          size={size}
          onVideo={takeWallpaperVideo}
          onVideoPicture={() => stage?.requestDraw()}
        />
      )}
      <div ref={placeRef} className="absolute inset-0" />
      {!failure && (
        <div className="pointer-events-none absolute inset-0 isolate">
          {films.map(({ name, take, videoPath, pictureUrl }) => (videoPath || pictureUrl) && (
            <div key={`${name} ${videoPath} ${pictureUrl}`} ref={take} hidden data-testid={`${name}-bubble`} className="absolute">
              <div className="absolute inset-0 overflow-hidden">
                {pictureUrl && <img src={pictureUrl} alt="" className="absolute max-w-none" onLoad={() => stage?.requestDraw()} />}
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
                      stage?.requestDraw()
                      if (name === 'webcam') props.onWebcamFilm?.(currentTarget)
                    }}
                  />
                )}
              </div>
            </div>
          ))}
          <div key={`overlays ${start}`} ref={overlays.takePlace} className="contents" />
        </div>
      )}
      <canvas ref={extensionCanvasRef} hidden className="pointer-events-none absolute inset-0 size-full" />
      {stage && !playing && holdCamera && layout && (
        <ZoomFocusEditor
          zoom={selectedZoom}
          mask={layout.maskRect}
          onSelect={props.onSelectZoom}
          onFocusChange={props.onZoomFocusChange}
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
        className={failure ? 'absolute inset-0 size-full object-cover' : 'pointer-events-none absolute top-0 left-0 size-px'}
        onLoadedMetadata={({ currentTarget: video }) => {
          const { videoWidth: width, videoHeight: height, duration } = video
          if (hasOnlySound(video)) return latest.current.onError?.('Failed to load video (format not supported)')
          setVideoSize({ width, height })
          const isEndless = duration === Infinity
          tellOfVideo(video)
          // A recording that was written as it came names no length: its end tells.
          looksForEndRef.current = isEndless
          if (isEndless) video.currentTime = Number.MAX_SAFE_INTEGER
          else controllerRef.current?.seek(latest.current.startTimeSec ?? 0)
        }}
        onDurationChange={({ currentTarget: video }) => {
          const { duration } = video
          if (!Number.isFinite(duration)) return
          tellOfVideo(video)
          latest.current.onDurationChange?.(duration)
          if (looksForEndRef.current) controllerRef.current?.seek(latest.current.startTimeSec ?? 0)
          looksForEndRef.current = false
        }}
        onError={({ currentTarget }) => {
          if (videoPath) latest.current.onError?.(`Failed to load video (${mediaErrorReason(currentTarget.error)})`)
        }}
      />
      {failure && <RendererNotice />}
      {props.children}
      <div ref={dipRef} data-clip-dip-overlay hidden className="pointer-events-none absolute inset-0 z-40" />
    </div>
  )
}

/** For extensions. A recording that was written as it came names its length later. */
function tellOfVideo({ videoWidth: width, videoHeight: height, duration }: HTMLVideoElement): void {
  extensionHost.setVideoInfo({ width, height, durationMs: Number.isFinite(duration) ? duration * 1000 : 0, fps: 60 })
}

function tellOfPlayback(seconds: number, isPlaying: boolean): void {
  const durationMs = extensionHost.getVideoInfoSnapshot()?.durationMs ?? 0
  extensionHost.setPlaybackState({ currentTimeMs: seconds * 1000, durationMs, isPlaying })
}

function RendererNotice() {
  return (
    <div role="status" className="absolute inset-x-0 bottom-0 z-10 bg-black/70 px-4 py-3 text-center text-sm text-white">
      <p>The GPU renderer is unavailable in this environment (unknown).</p>
      <p>Fallback to 2D native preview so you can continue working while the GPU path is unavailable.</p>
    </div>
  )
}

function paintDip(element: HTMLElement | null, dip: SceneFrame['transition']['dip']): void {
  if (!element) return
  const shows = dip !== null && dip.amount > 0.001
  if (element.hidden === shows) element.hidden = !shows
  if (!shows) return
  element.style.opacity = String(dip.amount)
  element.style.backgroundColor = dip.color === 'white' ? '#fff' : '#000'
}

/** Null while the element has no picture to give. */
function pictureOf(video: HTMLVideoElement | undefined): VideoFrame | null {
  try {
    return video ? new VideoFrame(video) : null
  } catch {
    return null
  }
}

/** It keeps its own pace, whatever the speed of a clip. */
function followWallpaper(wallpaper: CompanionMedia | null, timeMs: number, playing: boolean): void {
  if (!wallpaper) return
  const timeSec = timeMs / 1000
  wallpaper.follow(timeSec, wallpaperTime(timeSec, wallpaper.video.duration), 1, playing)
}

/** Of a file whose pictures the engine can't decode it plays the sound, and calls that no error. */
export const hasOnlySound = ({ readyState, videoWidth }: HTMLVideoElement) => readyState >= HTMLMediaElement.HAVE_METADATA && videoWidth === 0

function mediaErrorReason(error: MediaError | null): string {
  const known: Record<number, string> = { 2: 'network error', 3: 'decode error', 4: 'format not supported' }
  return known[error?.code ?? 0] ?? (error?.message || `code ${error?.code ?? 'unknown'}`)
}
