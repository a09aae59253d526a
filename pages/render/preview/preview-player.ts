import { createStore } from 'zustand/vanilla'
import { extensionHost } from '../../extensions/extension-host'
import { deepEqual } from '../../model/deep-equal'
import type { SeenRecording } from '../../model/annotation-place'
import type { AspectRatio } from '../../model/framing'
import { aspectRatioToNumber } from '../../model/framing'
import { loadExtensionCursorStyles } from '../assets/cursor-assets'
import { loadDeviceFrame, type DeviceFrame } from '../assets/device-frame'
import { croppedRatio } from '../scene/film-shape'
import { layerOf, type FilmId } from '../scene/layers'
import type { RenderLayout, Size } from '../scene/layout'
import type { SceneFrame, SceneProject } from '../scene/scene'
import { seenRecording } from '../scene/seen-recording'
import { spanIndex } from '../scene/span-index'
import { CompanionMedia, wallpaperStep, wallpaperTime } from './companion-media'
import { ExtensionCanvas } from './extension-canvas'
import { PreviewPlaybackController, type PlaybackPlan } from './playback-controller'
import { PreviewOverlays } from './preview-overlays'
import { PreviewStage, type PreviewMode } from './preview-stage'

/** What the player shows, and whom it tells of it. */
export interface ShownPreview {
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
  selectedZoomId?: string | null
  selectedAnnotationId?: string | null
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
}

/** The elements that stay for as long as the player does. */
export interface PlayerElements {
  /** The preview's box on the page. */
  container: HTMLElement
  /** The drawn picture is put into it. */
  place: HTMLElement
  /** Lies over everything while a transition dips into a colour. */
  dip: HTMLElement
  extensionCanvas: HTMLCanvasElement
}

/** What the page lays out its elements by. */
export interface PlayerState {
  isDrawing: boolean
  /** Counts on when the engine's drawing process has crashed, and everything drawn with it has gone. */
  start: number
  hasFailed: boolean
  /** The drawn picture lets the page's background through, or there is none yet. */
  isSeeThrough: boolean
  playing: boolean
  size: Size
  videoSize: Size
  layout: RenderLayout | null
}

const nowhere: Size = { width: 0, height: 0 }
const startAgainMs = 500

export const selectedZoomOf = ({ project, selectedZoomId }: ShownPreview) => project.zoomRegions.find(({ id }) => id === selectedZoomId) ?? null

/** Plays the recording live with every look of the edit applied, on elements that are given to it. */
export class PreviewPlayer {
  readonly store = createStore<PlayerState>(() => ({
    isDrawing: false, start: 0, hasFailed: false, isSeeThrough: true, playing: false, size: nowhere, videoSize: nowhere, layout: null,
  }))
  /** Where the last frame shows the recording; null before the first. */
  readonly seen = createStore<{ recording: SeenRecording | null }>(() => ({ recording: null }))
  readonly overlays = new PreviewOverlays()
  private shown: ShownPreview
  private elements: PlayerElements | null = null
  private element: HTMLVideoElement | null = null
  private extensions: ExtensionCanvas | null = null
  private stage: PreviewStage | null = null
  private mode: PreviewMode | null = null
  private controller: PreviewPlaybackController | null = null
  private wallpaper: CompanionMedia | null = null
  private frameLoad: Promise<DeviceFrame | null> | null = null
  /** The recording's shape for which the device frame was drawn; 0 where that was not known yet. */
  private frameRatio = 0
  private isReady = false

  constructor(shown: ShownPreview) {
    this.shown = shown
  }

  /** When the picture was taken that the element has handed out last, in source milliseconds. */
  takenMs: number | null = null

  /** The unedited recording. Move and play it through the player, not by itself. */
  get video(): HTMLVideoElement | null {
    return this.element
  }

  /** Shows the drawn scene, of which a canvas lacks the background. Null while nothing draws. */
  get picture(): HTMLCanvasElement | HTMLVideoElement | null {
    return this.stage?.view ?? null
  }

  get project(): SceneProject {
    return this.shown.project
  }

  get container(): HTMLElement | null {
    return this.elements?.container ?? null
  }

  /** The element that shows a film along with the recording. */
  readonly film = (id: FilmId | 'wallpaper'): HTMLVideoElement | null => (id === 'wallpaper' ? (this.wallpaper?.video ?? null) : this.overlays.film(id))

  /** Begins to draw. Answers how to end it. */
  attach(given: PlayerElements): () => void {
    // Tells this beginning from an earlier one on the same elements, whose renderer may still be starting.
    const elements = { ...given }
    this.elements = elements
    this.extensions = new ExtensionCanvas(elements.extensionCanvas)
    this.measure()
    const observer = new ResizeObserver(() => this.measure())
    observer.observe(elements.container)
    // Extensions may bring frames and cursors only after the project has opened.
    const stopExtensions = extensionHost.onChange(() => {
      void this.loadFrame()
      void loadExtensionCursorStyles().then(() => this.stage?.requestDraw())
    })
    extensionHost.setCursorTelemetry(this.project.cursorTelemetry)
    extensionHost.emitEvent({ type: 'playback:pause', timeMs: 0 })
    void this.startStage(elements, 1)
    return () => {
      observer.disconnect()
      stopExtensions()
      this.elements = null
      this.endStage()
    }
  }

  /** Takes a recording's element. It plays also without a renderer, and then shows the plain recording. Answers how to let go of it. */
  open(video: HTMLVideoElement): () => void {
    this.element = video
    const listeners = new AbortController()
    const on = (event: string, listener: () => void) => video.addEventListener(event, listener, { signal: listeners.signal })
    const controller = new PreviewPlaybackController({
      video,
      plan: () => ({
        trimRegions: this.project.trimRegions,
        speedRegions: this.shown.speedRegions ?? [],
        playbackEndSourceMs: this.shown.playbackEndSourceMs ?? null,
      }),
      onPlayStateChange: (playing) => this.tellPlaying(playing),
      onTimeUpdate: (seconds) => {
        this.shown.onTimeUpdate?.(seconds)
        tellOfPlayback(seconds, controller.isPlaying)
        extensionHost.emitEvent({ type: 'playback:timeupdate', timeMs: seconds * 1000 })
      },
      onPicture: (picture, timeMs) => {
        this.takenMs = picture.timestamp / 1000
        if (this.stage) this.stage.showPicture(picture, timeMs)
        else picture.close()
        if ((this.stage || this.store.getState().hasFailed) && Number.isFinite(video.duration)) this.setReady(true)
      },
      onMoment: (timeMs) => this.stage?.showMoment(timeMs),
    })
    this.controller = controller
    this.setVolume()
    this.followLength(video, on)
    on('error', () => this.shown.onError?.(video.error?.code === 4 ? unsupportedText : `Failed to load video (${mediaErrorReason(video.error)})`))
    return () => {
      listeners.abort()
      controller.pause()
      controller.dispose()
      this.controller = this.element = null
      // Nobody is told: it has neither been stopped nor come to its end.
      this.store.setState({ playing: false })
      this.arrange()
      this.setReady(false)
    }
  }

  /** Follows what is edited, and the page's wishes. */
  show(shown: ShownPreview): void {
    const before = this.shown
    this.shown = shown
    const { project, suspendRendering = false } = shown
    if (project !== before.project) this.stage?.setProject(project)
    if (project.frame !== before.project.frame) void this.loadFrame()
    if (project.cursorTelemetry !== before.project.cursorTelemetry) extensionHost.setCursorTelemetry(project.cursorTelemetry)
    if (shown.volume !== before.volume) this.setVolume()
    if (project.trimRegions !== before.project.trimRegions) this.controller?.leaveRemoved()
    this.arrange()
    if (suspendRendering === (before.suspendRendering ?? false)) return
    if (suspendRendering) {
      this.wallpaper?.rest()
      this.overlays.rest()
    } else this.refreshFrame()
  }

  /** Rejects when the engine refuses. */
  async play(): Promise<void> {
    await this.controller?.play()
  }

  pause(): void {
    this.controller?.pause()
  }

  /** To a source time in seconds; a time in removed footage leads to its end. */
  seek(seconds: number): void {
    this.controller?.seek(seconds)
  }

  /** Draws the current picture anew. */
  refreshFrame(): void {
    this.controller?.reportStill()
  }

  /** Something that is drawn along has another picture. */
  readonly redraw = (): void => this.stage?.requestDraw()

  /** A moving wallpaper plays along. */
  readonly takeWallpaper = (video: HTMLVideoElement | null): void => {
    this.wallpaper = video && new CompanionMedia(video, wallpaperStep)
  }

  readonly takeWebcam = (root: HTMLElement | null): void => {
    this.overlays.takeFilm('webcam', root)
    if (!root) this.shown.onWebcamFilm?.(null)
  }

  readonly takeAvatar = (root: HTMLElement | null): void => this.overlays.takeFilm('avatar', root)

  private async startStage(elements: PlayerElements, attempts: number): Promise<void> {
    const hasEnded = () => this.elements !== elements
    let stage: PreviewStage | null = null
    for (let left = attempts; left > 0 && !stage && !hasEnded(); left -= 1) {
      stage = await PreviewStage.start(elements.place).catch(async (error: unknown) => {
        if (left > 1) await new Promise((resolve) => setTimeout(resolve, startAgainMs))
        else if (!hasEnded()) this.fail(error)
        return null
      })
    }
    if (hasEnded()) stage?.destroy()
    else if (stage) this.takeStage(stage, elements)
  }

  private takeStage(stage: PreviewStage, elements: PlayerElements): void {
    this.stage = stage
    // Not from within the event that tells of it: others still have to hear of it.
    stage.onLost = () => void setTimeout(() => this.stage === stage && this.startStageAgain(elements))
    stage.onFailure = (error) => this.fail(error)
    stage.onSurface = (isSeeThrough) => this.store.setState({ isSeeThrough })
    stage.onFrame = (frame) => this.followFrame(frame)
    stage.filmSizes = () => this.overlays.filmSizes
    stage.wallpaperPicture = () => pictureOf(this.wallpaper?.video)
    this.mode = null
    this.store.setState({ isDrawing: true })
    stage.setProject(this.project)
    this.arrange()
    void this.loadFrame()
    this.refreshFrame()
  }

  private startStageAgain(elements: PlayerElements): void {
    this.pause()
    this.setReady(false)
    this.endStage()
    this.store.setState(({ start }) => ({ start: start + 1 }))
    // The process that draws takes a moment to come back.
    void this.startStage(elements, 10)
  }

  private endStage(): void {
    this.stage?.destroy()
    this.stage = null
    this.store.setState({ isDrawing: false })
  }

  private fail(error: unknown): void {
    this.store.setState({ hasFailed: true })
    this.shown.onError?.(error instanceof Error ? error.message : 'Failed to initialize preview renderer')
    this.refreshFrame()
  }

  private measure(): void {
    // A pixel that is only begun would show the black beneath, and colours are painted for pairs of pixels.
    const { width, height } = this.elements!.container.getBoundingClientRect()
    this.store.setState({ size: { width: Math.ceil(width / 2) * 2, height: Math.ceil(height / 2) * 2 } })
    this.arrange()
  }

  private arrange(): void {
    const { project, aspectRatio, selectedAnnotationId: heldAnnotationId = null, suspendRendering: suspended = false } = this.shown
    const { playing, size, videoSize } = this.store.getState()
    const recordedRatio = croppedRatio(videoSize, project)
    this.stage?.resize(size, aspectRatioToNumber(aspectRatio, recordedRatio))
    // Stretched by less than that, a frame still looks right: a dragged crop draws few of them.
    if (project.frame && recordedRatio && Math.abs(recordedRatio / this.frameRatio - 1) > 0.01) void this.loadFrame()
    // A manual zoom's frame is moved over the whole picture. What the others show is seen best as it is.
    const mode = { playing, holdCamera: selectedZoomOf(this.shown)?.mode === 'manual', heldAnnotationId, suspended }
    if (!this.stage || deepEqual(mode, this.mode)) return
    this.mode = mode
    this.stage.setMode(mode)
  }

  private followFrame(frame: SceneFrame): void {
    if (!this.elements) return
    const { duration = NaN } = this.element ?? {}
    const isPlaying = this.controller?.isPlaying ?? false
    this.store.setState({ layout: frame.layout })
    const recording = seenRecording(frame)
    if (!deepEqual(recording, this.seen.getState().recording)) this.seen.setState({ recording })
    paintDip(this.elements.dip, frame.transition.dip)
    this.extensions!.paint(frame, this.project, isPlaying, Number.isFinite(duration) ? duration * 1000 : 0)
    followWallpaper(this.wallpaper, layerOf(frame, 'background')!.timeMs, isPlaying)
    this.overlays.paint(frame, spanIndex(this.shown.speedRegions ?? []).at(frame.timeMs)?.speed ?? 1, isPlaying)
    this.shown.onFrame?.(frame)
  }

  private async loadFrame(): Promise<void> {
    const { stage } = this
    if (!stage) return
    extensionHost.setActiveFrame(this.project.frame)
    const recordedRatio = croppedRatio(this.store.getState().videoSize, this.project)
    this.frameRatio = recordedRatio ?? 0
    const load = (this.frameLoad = loadDeviceFrame(this.project.frame, recordedRatio).catch(() => null))
    const frame = await load
    // A picture takes a while to load, and its extension may have gone meanwhile.
    if (stage === this.stage && load === this.frameLoad) stage.setDeviceFrame(frame)
  }

  /** Goes to the start as soon as the length is known. */
  private followLength(video: HTMLVideoElement, on: (event: string, listener: () => void) => void): void {
    let looksForEnd = false
    const goToStart = () => this.seek(this.shown.startTimeSec ?? 0)
    const takeMetadata = () => {
      const { videoWidth: width, videoHeight: height, duration } = video
      if (hasOnlySound(video)) return this.shown.onError?.(unsupportedText)
      this.store.setState({ videoSize: { width, height } })
      this.arrange()
      tellOfVideo(video)
      // A recording that was written as it came names no length: its end tells.
      looksForEnd = duration === Infinity
      if (looksForEnd) video.currentTime = Number.MAX_SAFE_INTEGER
      else goToStart()
    }
    const takeLength = () => {
      const { duration } = video
      if (!Number.isFinite(duration)) return
      tellOfVideo(video)
      this.shown.onDurationChange?.(duration)
      if (looksForEnd) goToStart()
      looksForEnd = false
    }
    on('loadedmetadata', takeMetadata)
    on('durationchange', takeLength)
  }

  private setVolume(): void {
    if (!this.element) return
    const level = Math.min(1, Math.max(0, this.shown.volume ?? 1))
    this.element.volume = level
    this.element.muted = level <= 0.001
  }

  private setReady(isReady: boolean): void {
    if (this.isReady === isReady) return
    this.isReady = isReady
    this.shown.onPreviewReadyChange?.(isReady)
  }

  private tellPlaying(playing: boolean): void {
    const seconds = this.element?.currentTime ?? 0
    if (playing !== this.store.getState().playing) extensionHost.emitEvent({ type: playing ? 'playback:play' : 'playback:pause', timeMs: seconds * 1000 })
    this.store.setState({ playing })
    this.arrange()
    this.shown.onPlayStateChange?.(playing)
    tellOfPlayback(seconds, playing)
  }
}

/** For extensions. A recording that was written as it came names its length later. */
function tellOfVideo({ videoWidth: width, videoHeight: height, duration }: HTMLVideoElement): void {
  extensionHost.setVideoInfo({ width, height, durationMs: Number.isFinite(duration) ? duration * 1000 : 0, fps: 60 })
}

function tellOfPlayback(seconds: number, isPlaying: boolean): void {
  const durationMs = extensionHost.getVideoInfoSnapshot()?.durationMs ?? 0
  extensionHost.setPlaybackState({ currentTimeMs: seconds * 1000, durationMs, isPlaying })
}

function paintDip(element: HTMLElement, dip: SceneFrame['transition']['dip']): void {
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

const unsupportedText = 'Failed to load video (format not supported). Convert it to an MP4 with H.264 first.'

function mediaErrorReason(error: MediaError | null): string {
  const known: Record<number, string> = { 2: 'network error', 3: 'decode error' }
  return known[error?.code ?? 0] ?? (error?.message || `code ${error?.code ?? 'unknown'}`)
}
