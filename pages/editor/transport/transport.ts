import { createStore, type StoreApi } from 'zustand/vanilla'
import { sourceToTimelineMs, timelineEndMs, timelineToSourceMs } from '../../model/clip-map'
import { playedToSourceMs, sourceToPlayedMs } from '../../model/played-timeline'
import { playedMs, sourceMs, timelineMs, type PlayedMs, type SourceMs, type TimelineMs } from '../../model/time'
import { clampRange } from '../../model/values'
import type { VideoPlaybackHandle } from '../../render/preview/video-playback'
import type { EditorSession } from '../session/editor-session'

export interface TransportState {
  /** Where the recording stands in the preview. */
  sourceMs: SourceMs
  isPlaying: boolean
  /** 0 to 1. */
  volume: number
  /** The element that plays the webcam's film, once it has a picture. */
  webcamFilm: HTMLVideoElement | null
}

const SKIP_MS = 5000
/** Nearer marks count as the place where the playhead already is. */
const SAME_PLACE_MS = 50

/** Where a skip leads: to the next mark in its direction, else a few seconds on. */
export function skipTarget(direction: -1 | 1, atMs: PlayedMs, endMs: PlayedMs, marks: readonly PlayedMs[]): PlayedMs {
  const ahead = marks.filter((mark) => (mark - atMs) * direction > SAME_PLACE_MS)
  if (ahead.length === 0) return playedMs(clampRange(atMs + direction * SKIP_MS, 0, endMs))
  return playedMs(direction > 0 ? Math.min(...ahead) : Math.max(...ahead))
}

/** Plays and moves the preview by the timeline's clock. */
export class Transport {
  readonly store: StoreApi<TransportState> = createStore<TransportState>(() => ({ sourceMs: sourceMs(0), isPlaying: false, volume: 1, webcamFilm: null }))
  /** Set by whoever shows marks to skip to. */
  marks: () => readonly TimelineMs[] = () => []
  private readonly session: EditorSession
  private player: VideoPlaybackHandle | null = null
  /** Where the user holds the playhead, and the place whose picture was last asked for. */
  private dragged: SourceMs | null = null
  private shown: SourceMs | null = null

  constructor(session: EditorSession) {
    this.session = session
  }

  /** The preview comes and goes with its recording. */
  readonly attach = (preview: VideoPlaybackHandle | null): void => {
    this.player = preview
  }

  get preview(): VideoPlaybackHandle | null {
    return this.player
  }

  get timelineMs(): TimelineMs {
    return sourceToTimelineMs(this.store.getState().sourceMs, this.session.state.document.clipRegions)
  }

  /** How much of the edited video has gone by. */
  get playedMs(): PlayedMs {
    return sourceToPlayedMs(this.store.getState().sourceMs, this.session.played)
  }

  /** Of the timeline, gaps included. */
  get endMs(): TimelineMs {
    const { document, durationSec } = this.session.state
    return timelineEndMs(document.clipRegions, durationSec * 1000)
  }

  /** Tells whenever the playhead stands somewhere else on the timeline. Answers how to stop. */
  onMove(listener: () => void): () => void {
    const stops = [
      this.store.subscribe((state, before) => state.sourceMs !== before.sourceMs && listener()),
      this.session.store.subscribe((state, before) => (state.document !== before.document || state.durationSec !== before.durationSec) && listener()),
    ]
    return () => stops.forEach((stop) => stop())
  }

  play(): void {
    const preview = this.player
    if (!preview || !this.session.state.isPreviewReady) return
    const { endMs } = this.session.played
    if (endMs > SAME_PLACE_MS && this.playedMs >= endMs - SAME_PLACE_MS) this.seek(timelineMs(0))
    // An engine that refuses to start leaves the preview paused, which the button shows.
    preview.play().catch(() => {})
  }

  pause(): void {
    this.player?.pause()
  }

  /** The element knows at once; what the views are told follows a moment later, too late for a quick second press. */
  private get plays(): boolean {
    return this.player?.video?.paused === false
  }

  toggle(): void {
    if (this.plays) this.pause()
    else this.play()
  }

  /** Moves the playhead. Whoever looks for a place wants the picture to stand still there. */
  seek(time: TimelineMs): void {
    if (this.plays) this.pause()
    this.player?.seek(this.sourceAt(time) / 1000)
  }

  /** The playhead moves on; what plays keeps playing. */
  skip(direction: -1 | 1): void {
    const { played } = this.session
    const marks = this.marks().map((mark) => sourceToPlayedMs(this.sourceAt(mark), played))
    this.player?.seek(playedToSourceMs(skipTarget(direction, this.playedMs, played.endMs, marks), played) / 1000)
  }

  /**
   * The playhead is in the user's hand and goes with it at once. The picture follows as it can: each is let come before
   * the next one is asked for, or a quick hand would see none.
   */
  drag(time: TimelineMs): void {
    if (this.plays) this.pause()
    this.dragged = this.sourceAt(time)
    this.store.setState({ sourceMs: this.dragged })
    this.showDragged()
  }

  drop(): void {
    const dropped = this.dragged
    this.dragged = null
    this.shown = null
    if (dropped !== null) this.player?.seek(dropped / 1000)
  }

  private showDragged(): void {
    const video = this.player?.video
    const target = this.dragged
    if (!video || video.seeking || target === null || target === this.shown) return
    this.shown = target
    video.addEventListener('seeked', () => this.showDragged(), { once: true })
    this.player!.seek(target / 1000)
  }

  /** Where the preview stands, in source seconds. */
  readonly report = (seconds: number): void => {
    if (this.dragged === null) this.store.setState({ sourceMs: sourceMs(seconds * 1000) })
  }

  private sourceAt(time: TimelineMs): SourceMs {
    return timelineToSourceMs(timelineMs(clampRange(time, 0, this.endMs)), this.session.state.document.clipRegions)
  }

  setVolume(volume: number): void {
    this.store.setState({ volume: clampRange(volume, 0, 1) })
  }
}
