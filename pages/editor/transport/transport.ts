import { createStore, type StoreApi } from 'zustand/vanilla'
import type { CardBand } from '../../model/cards'
import { clipSpeed } from '../../model/clip'
import { mapClipSegments, sourceToTimelineMs, timelineEndMs, timelineToSourceMs } from '../../model/clip-map'
import { playedToSourceMs, sourceToPlayedMs } from '../../model/played-timeline'
import { combinedMs, playedMs, sourceMs, timelineMs, type PlayedMs, type SourceMs, type TimelineMs } from '../../model/time'
import { clampRange } from '../../model/values'
import type { VideoPlaybackHandle } from '../../render/preview/video-playback'
import { cardLengthsOf } from '../session/card-lengths'
import type { EditorSession } from '../session/editor-session'
import { mapPlayheadToBand, nextStep, type CardLengths, type FilmEvent, type FilmPlace } from './film-steps'

/** A card that lies over the recording. While it plays, whoever shows it reports how far it has got. */
export interface ShownCard {
  readonly band: CardBand
  /** Where it was last let play, or stands: 0 to 1. */
  readonly fromProgress: number
  readonly isPlaying: boolean
}

export interface TransportState {
  /** Where the recording stands in the preview. */
  sourceMs: SourceMs
  /** Of the recording; a card has its own. */
  isPlaying: boolean
  /** Null while the recording is seen. */
  card: ShownCard | null
  cardProgress: number
  /** 0 to 1. */
  volume: number
  /** The element that plays the webcam's film, once it has a picture. */
  webcamFilm: HTMLVideoElement | null
}

const SKIP_MS = 5000
/** Nearer marks count as the place where the playhead already is. */
const SAME_PLACE_MS = 50
/** Pictures of a moving screen stand for less. */
const STILL_PICTURE_MS = 100
/** Pictures are timed in microseconds. */
const HAIR_MS = 0.01
/** The last picture of a recording may be this far from its end. */
const LAST_PICTURE_MS = 150

/** Where a skip leads: to the next mark in its direction, else a few seconds on. */
export function skipTarget(direction: -1 | 1, atMs: PlayedMs, endMs: PlayedMs, marks: readonly PlayedMs[]): PlayedMs {
  const ahead = marks.filter((mark) => (mark - atMs) * direction > SAME_PLACE_MS)
  if (ahead.length === 0) return playedMs(clampRange(atMs + direction * SKIP_MS, 0, endMs))
  return playedMs(direction > 0 ? Math.min(...ahead) : Math.max(...ahead))
}

/** Whether anything plays, a card or the recording. */
export const isFilmPlaying = ({ card, isPlaying }: TransportState) => (card ? card.isPlaying : isPlaying)

/** Plays and moves the film by the timeline's clock: the recording in the preview, and the cards before and after it. */
export class Transport {
  readonly store: StoreApi<TransportState> = createStore<TransportState>(() => ({
    sourceMs: sourceMs(0), isPlaying: false, card: null, cardProgress: 0, volume: 1, webcamFilm: null,
  }))
  /** Set by whoever shows marks to skip to. */
  marks: () => readonly TimelineMs[] = () => []
  private readonly session: EditorSession
  private player: VideoPlaybackHandle | null = null
  /** The recording was let play and nobody has stopped it: when it stops now, it has come to its end. */
  private runs = false
  /** Where the user holds the playhead, and the place whose picture was last asked for. */
  private dragged: SourceMs | null = null
  private shown: SourceMs | null = null

  constructor(session: EditorSession) {
    this.session = session
  }

  /** Lets go of a card that the film no longer has, and of all that played before another recording. Answers how to end it. */
  start(): () => void {
    return this.session.store.subscribe((state, before) => {
      const { card } = this.store.getState()
      if (state.openings !== before.openings) {
        // What played goes with its preview, which tells nobody.
        this.runs = false
        this.dragged = this.shown = null
        this.store.setState({ card: null, isPlaying: false })
      } else if (card && this.cards[`${card.band}Ms`] === 0) this.store.setState({ card: null })
    })
  }

  /** The preview comes and goes with its recording. */
  readonly attach = (preview: VideoPlaybackHandle | null): void => {
    this.player = preview
  }

  get preview(): VideoPlaybackHandle | null {
    return this.player
  }

  private get cards(): CardLengths {
    return cardLengthsOf(this.session.state)
  }

  /** Before 0 within the intro, behind the end within the outro. */
  get timelineMs(): TimelineMs {
    const { card, cardProgress, sourceMs: time } = this.store.getState()
    if (card?.band === 'intro') return timelineMs((cardProgress - 1) * this.cards.introMs)
    if (card) return timelineMs(this.endMs + cardProgress * this.cards.outroMs)
    return sourceToTimelineMs(time, this.session.state.document.clipRegions)
  }

  /** When the picture that stands still at the playhead began to show. Those of a still screen stand for seconds: there it is the playhead that counts. */
  private get pictureBeganMs(): number {
    const { card, sourceMs: time } = this.store.getState()
    const takenMs = this.player?.takenMs ?? time
    const clip = mapClipSegments(this.session.state.document.clipRegions).find(({ sourceStartMs, sourceEndMs }) => sourceStartMs <= time && time < sourceEndMs)
    if (card || this.plays || takenMs > time || time - takenMs >= STILL_PICTURE_MS || !clip) return this.timelineMs
    return clip.timelineStartMs + Math.max(0, takenMs - clip.sourceStartMs) / clipSpeed(clip.clip)
  }

  /** Where something begins that is put on what the user sees: no picture of it is left out. */
  get pictureMs(): TimelineMs {
    return timelineMs(Math.floor(this.pictureBeganMs + HAIR_MS))
  }

  /** Where a cut is made: the picture that the user sees is the first one behind it. */
  get cutMs(): TimelineMs {
    return timelineMs(Math.ceil(this.pictureBeganMs - HAIR_MS))
  }

  /** How much of the recording's part has gone by. */
  private get playedMs(): PlayedMs {
    return sourceToPlayedMs(this.store.getState().sourceMs, this.session.played)
  }

  /** How much of the film has gone by, cards and all. */
  get filmMs(): number {
    const { card, cardProgress } = this.store.getState()
    const { introMs, outroMs } = this.cards
    if (card?.band === 'intro') return cardProgress * introMs
    return introMs + (card ? this.session.played.endMs + cardProgress * outroMs : this.playedMs)
  }

  /** Of the recording's part of the timeline, gaps included. */
  get endMs(): TimelineMs {
    const { document, durationSec } = this.session.state
    return timelineEndMs(document.clipRegions, durationSec * 1000)
  }

  /** Tells whenever the playhead stands somewhere else on the timeline. Answers how to stop. */
  onMove(listener: () => void): () => void {
    const stops = [
      this.store.subscribe((state, before) => {
        if (state.sourceMs !== before.sourceMs || state.card !== before.card || state.cardProgress !== before.cardProgress) listener()
      }),
      this.session.store.subscribe((state, before) => (state.document !== before.document || state.durationSec !== before.durationSec) && listener()),
    ]
    return () => stops.forEach((stop) => stop())
  }

  private get place(): FilmPlace {
    const { card, cardProgress } = this.store.getState()
    if (card) return card.band === 'outro' && cardProgress >= 1 ? 'over' : card.band
    const { endMs } = this.session.played
    if (endMs > SAME_PLACE_MS && this.playedMs >= endMs - SAME_PLACE_MS) return 'end'
    return this.playedMs <= SAME_PLACE_MS ? 'start' : 'within'
  }

  private follow(event: FilmEvent, place = this.place): void {
    const { card, cardProgress } = this.store.getState()
    const plays = event === 'play' || event === 'ended' || this.plays
    const step = nextStep(place, event, this.cards)
    if (step === 'go-on') return card ? this.showCard(card.band, cardProgress, true) : this.run()
    if (step === 'intro' || step === 'outro') return this.showCard(step, 0, plays)
    if (step === 'over') return this.showCard('outro', 1, false)
    if (step === 'recording') return this.showRecording(this.sourceAt(timelineMs(0)), plays)
    if (step === 'mark') this.showRecording(this.markFrom(event === 'back' ? -1 : 1), plays)
  }

  private markFrom(direction: -1 | 1): SourceMs {
    const { played } = this.session
    const marks = this.marks().map((mark) => sourceToPlayedMs(this.sourceAt(mark), played))
    const from = this.store.getState().card ? played.endMs : this.playedMs
    return playedToSourceMs(skipTarget(direction, from, played.endMs, marks), played)
  }

  /** Whatever played keeps playing there. */
  private showRecording(at: SourceMs, plays: boolean): void {
    this.store.setState({ card: null })
    if (Math.abs(at - this.store.getState().sourceMs) >= 1) this.player?.seek(at / 1000)
    if (plays) this.run()
  }

  private showCard(band: CardBand, progress: number, plays: boolean): void {
    this.halt()
    // The recording waits where it meets the card.
    if (plays) this.player?.seek(this.sourceAt(band === 'intro' ? timelineMs(0) : this.endMs) / 1000)
    this.store.setState({ card: { band, fromProgress: progress, isPlaying: plays }, cardProgress: progress })
  }

  private run(): void {
    this.runs = true
    // An engine that refuses to start leaves the preview paused, which the button shows.
    if (this.player?.video?.paused !== false) this.player?.play().catch(() => {})
  }

  private halt(): void {
    this.runs = false
    this.player?.pause()
  }

  play(): void {
    if (this.player && this.session.state.isPreviewReady && !this.plays) this.follow('play')
  }

  /** Everything stands where it is. */
  pause(): void {
    const { card, cardProgress } = this.store.getState()
    if (card?.isPlaying) this.showCard(card.band, cardProgress, false)
    else this.halt()
  }

  /** The element knows at once; what the views are told follows a moment later, too late for a quick second press. */
  get plays(): boolean {
    const { card } = this.store.getState()
    return card ? card.isPlaying : this.player?.video?.paused === false
  }

  toggle(): void {
    if (this.plays) this.pause()
    else this.play()
  }

  /** From the card's first picture on: the intro with the recording behind it, the outro by itself. */
  playCard(band: CardBand): void {
    if (this.player && this.session.state.isPreviewReady) this.showCard(band, 0, true)
  }

  /** Moves the playhead. Whoever looks for a place wants the picture to stand still there. */
  seek(time: TimelineMs): void {
    const at = this.standAt(time)
    if (at !== null) this.player?.seek(at / 1000)
  }

  /** Stops at a time. Answers which moment of the recording that is; null within a card, which then shows it. */
  private standAt(time: TimelineMs): SourceMs | null {
    if (this.plays) this.pause()
    const { introMs, outroMs } = this.cards
    const moment = mapPlayheadToBand(combinedMs(time + introMs), introMs, this.endMs, outroMs)
    if (moment.band === 'recording') {
      this.store.setState({ card: null })
      return this.sourceAt(moment.recordingMs)
    }
    this.showCard(moment.band, moment.progress, false)
    return null
  }

  /** The playhead moves on; what plays keeps playing. */
  skip(direction: -1 | 1): void {
    this.follow(direction < 0 ? 'back' : 'forward')
  }

  /**
   * The playhead is in the user's hand and goes with it at once. The picture follows as it can: each is let come before
   * the next one is asked for, or a quick hand would see none.
   */
  drag(time: TimelineMs): void {
    const at = this.standAt(time)
    if (at === null) return
    this.dragged = at
    this.store.setState({ sourceMs: at })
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

  readonly reportPlaying = (isPlaying: boolean): void => {
    this.store.setState({ isPlaying })
    if (isPlaying || !this.runs) return
    this.runs = false
    if (this.playedMs >= this.session.played.endMs - LAST_PICTURE_MS) this.follow('ended', 'end')
  }

  /** How far the playing card has got, 0 to 1. */
  readonly reportCard = (progress: number): void => {
    if (this.store.getState().card?.isPlaying) this.store.setState({ cardProgress: progress })
  }

  readonly endCard = (): void => {
    const { card } = this.store.getState()
    if (card?.isPlaying) this.follow('ended', card.band)
  }

  private sourceAt(time: TimelineMs): SourceMs {
    return timelineToSourceMs(timelineMs(clampRange(time, 0, this.endMs)), this.session.state.document.clipRegions)
  }

  setVolume(volume: number): void {
    this.store.setState({ volume: clampRange(volume, 0, 1) })
  }
}
