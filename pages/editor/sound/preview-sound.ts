/*
 * Keeps a set of audio elements in step with the preview and works out how loud the video element
 * itself should be. Any change in the session's or the transport's store leads to one pass, which
 * asks mixPreview for the volumes, creates or moves a sound for each voice and card, and ends
 * those that no longer belong. Files beside a recording or a card's film are asked of the host in
 * the background; when they arrive, the pass runs again. Late answers are dropped by comparing
 * them with what is open now. Nothing sounds before start is called, and the function it returns
 * releases everything.
 */
import { toast } from 'sonner'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { errorText } from '../../../bridge/error-text'
import { clipSpeed } from '../../model/clip'
import { heardSounds, isNarrationSilenced } from '../../model/heard-sounds'
import { playedClipAt, sourceToPlayedMs } from '../../model/played-timeline'
import { selectedId } from '../../model/selection'
import { sourceMs, type PlayedMs } from '../../model/time'
import { cardMusicFadeMs, keepsClipSound } from '../../model/cards'
import { clampUnit } from '../../model/values'
import { hasSoundTrack } from '../../media/media-input'
import { resolveCompanionStartDelaySec } from '../../media/media-time'
import { listSourceTracks, planSourceAudio } from '../../media/source-audio'
import { recordEditorAction } from '../../shell/action-log'
import { pathBaseName } from '../../model/wording'
import { pageObjects } from '../../shell/page-objects'
import { cardLengthsOf } from '../session/card-lengths'
import { voicesOf, type EditorSession } from '../session/editor-session'
import type { Transport } from '../transport/transport'
import { FollowingSound } from './following-sound'
import { mixPreview, type AddedVoice, type SideVoice } from './preview-mix'

interface SideFiles {
  paths: readonly string[]
  /**
   * In milliseconds. A path without an entry has no noted delay.
   */
  startDelayMsByPath: Readonly<Record<string, number>>
}

const noSideFiles: SideFiles = { paths: [], startDelayMsByPath: {} }

/**
 * The shared id lets a newer warning replace the one on screen, and lets a later success dismiss
 * it.
 */
const NOTICE = { id: 'source-audio-fallback-error', duration: 10_000 }
const ADDED_TOLERANCE_SEC = 0.2
/**
 * Wider than for added sounds, because side files make up smaller lags by pace. At a tenth faster,
 * a lag of 0.5 s is gone after about 5 s without an audible jump.
 */
const SIDE_TOLERANCE_SEC = 0.9

/**
 * Keeps toasts and log entries short: the first line only, at most 160 characters.
 */
const shortError = (error: unknown) => errorText(error).split('\n')[0]!.slice(0, 160)

/** A delay that leaves nothing to be heard was noted wrongly. */
export function sideStartDelaySec(recordingSec: number, fileSec: number, notedMs: number | undefined): number {
  const delay = resolveCompanionStartDelaySec(recordingSec, fileSec, notedMs)
  // For 20 s the limit is 18 s. For 4 s the first test decides, at 3.99 s. While the recording's
  // length is still 0, nothing can be judged and the delay is taken as it is.
  const isImpossible = recordingSec > 0 && (delay >= recordingSec - 0.01 || delay > Math.max(5, recordingSec * 0.9))
  return isImpossible ? 0 : delay
}

/** Plays along with the preview what its video element doesn't: music, added sounds, and the files beside the recording. */
export class PreviewSound {
  /** The volume that the video element takes. */
  readonly store: StoreApi<{ recordingVolume: number }> = createStore(() => ({ recordingVolume: 1 }))
  private readonly session: EditorSession
  private readonly transport: Transport
  /**
   * Owns the elements, by ids that tell the kinds apart: side:path, added:id, the band for a
   * card's music, and band:path for the files of a card's film. Whatever leaves this map has to be
   * ended, or it would play on.
   */
  private readonly sounds = new Map<string, FollowingSound>()
  private sideFiles = noSideFiles
  /** Which opening of which recording the side files belong to. */
  private sidesOf = ''
  /** Of the films that stand for a card, by their paths. */
  private readonly clipSides = new Map<string, SideFiles>()

  constructor(session: EditorSession, transport: Transport) {
    this.session = session
    this.transport = transport
  }

  /** Answers how to end it. */
  start(): () => void {
    const follow = () => this.follow()
    // Only the step from paused to playing counts; the store changes far more often than that.
    const noteStart = this.transport.store.subscribe(({ isPlaying }, before) => {
      if (isPlaying && !before.isPlaying) this.noteNarration()
    })
    const stops = [this.session.store.subscribe(follow), this.transport.store.subscribe(follow), noteStart]
    // Subscriptions tell only of later changes, so what is already open needs a first pass.
    follow()
    // The subscriptions go first, so that no change can create a sound while the others are being
    // ended. Emptying sidesOf and clipSides also makes answers still under way come to nothing,
    // since both are checked when one arrives.
    return () => {
      for (const stop of stops) stop()
      for (const sound of this.sounds.values()) sound.end()
      this.sounds.clear()
      this.sidesOf = ''
      this.clipSides.clear()
    }
  }

  /** For reports about a narration that was not heard. */
  private noteNarration(): void {
    const { document, isNarrationMuted } = this.session.state
    const regions = document.audioRegions
      .filter(({ isNarration }) => isNarration)
      .map(({ startMs, endMs, volume, audioPath }) => ({ startMs, endMs, volume, file: pathBaseName(audioPath) }))
    if (regions.length === 0) return
    // The avatar's voice is asked about as if the narration weren't muted, so that the report
    // keeps the two reasons for silence apart.
    recordEditorAction('play-narration-state', {
      regions,
      narrationMuted: isNarrationMuted,
      silencedByAvatarVoice: isNarrationSilenced({ avatar: document.avatar, isNarrationMuted: false }, document),
      previewVolume: this.transport.store.getState().volume,
    })
  }

  private async findSideFiles(recordingPath: string | null): Promise<void> {
    // The count of openings is part of the key, so the same recording opened again is asked for
    // anew.
    const key = `${this.session.state.openings} ${recordingPath}`
    if (key === this.sidesOf) return
    // Set before the host is asked. Every pass comes through here, and without this each one would
    // send another request until the first was answered.
    this.sidesOf = key
    this.sideFiles = noSideFiles
    // The host lets the page have them for this recording only: for the next one they are asked for anew.
    this.clipSides.clear()
    if (!recordingPath) return
    const answer = await pageObjects.appApi?.getVideoAudioFallbackPaths(recordingPath).catch((error: unknown) => ({ success: false, error: shortError(error) }) as const)
    // Another recording may have been opened during the wait, and its files must not be replaced
    // by these.
    if (!answer || key !== this.sidesOf) return
    if (answer.success) this.sideFiles = { paths: answer.paths ?? [], startDelayMsByPath: answer.startDelayMsByPath ?? {} }
    // Also after a failed request: the list of files is then empty, but the recording's own track
    // can still be listed.
    void this.listTracks(recordingPath, key)
    if (answer.success) {
      toast.dismiss(NOTICE.id)
      // The pass that asked is long over and knew no side files, so they need another one to be
      // heard.
      return this.follow()
    }
    const reason = answer.error ? `: ${shortError(answer.error)}` : '. Playback and export may miss microphone audio.'
    toast.warning(`Could not load companion audio sources${reason}`, NOTICE)
  }

  /** None until they are found. */
  private sidesOfClip(path: string): SideFiles {
    const known = this.clipSides.get(path)
    if (known) return known
    // Marks the path as asked for, so that the passes until the answer don't ask again. After a
    // failure the mark stays, and the path is asked for again only once the map has been cleared.
    this.clipSides.set(path, noSideFiles)
    void pageObjects.appApi?.getVideoAudioFallbackPaths(path).then(({ success, paths = [], startDelayMsByPath = {} }) => {
      // A cleared map means that another recording was opened or the preview ended.
      if (!success || !this.clipSides.has(path)) return
      this.clipSides.set(path, { paths, startDelayMsByPath })
      this.follow()
    }, () => {})
    return noSideFiles
  }

  private async listTracks(recordingPath: string, key: string): Promise<void> {
    const plan = planSourceAudio(recordingPath, this.sideFiles.paths)
    // The file is probed only if the plan doesn't already show that the recording has sound. A
    // failed probe counts as none.
    const hasOwnSound = plan.hasEmbeddedSourceAudio || (await hasSoundTrack(recordingPath).catch(() => false))
    // Probing takes time too, so the opening is compared once more before the session is changed.
    if (key !== this.sidesOf) return
    // A track in a file of its own takes that file's noted delay; one inside the recording starts
    // with it.
    this.session.setSourceAudioTracks(listSourceTracks(plan, hasOwnSound).map((id) => {
      const side = plan.pathsByTrack[id]
      return side ? { id, path: side, startDelayMs: this.sideFiles.startDelayMsByPath[side] } : { id, path: recordingPath, startDelayMs: 0 }
    }))
  }

  /**
   * Works everything out from the current state and may run any number of times: sounds that still
   * fit are kept, and only their position, pace and volume are set.
   */
  private follow(): void {
    const { document, work, durationSec, narrationPreviewMuted } = this.session.state
    const { isPlaying, volume, card, cardProgress, ...transport } = this.transport.store.getState()
    const recordingPath = work?.sourcePath ?? null
    // Not awaited, but the part before its first await runs now. After a change of recording the
    // old side files are thus gone before the mix below reads them.
    void this.findSideFiles(recordingPath)

    // The element's own clock runs on between two pictures.
    const video = this.transport.preview?.video
    const atMs = isPlaying && video ? sourceMs(video.currentTime * 1000) : transport.sourceMs
    const { played } = this.session
    // Null between clips. Side files then go at normal speed, and the mix takes the settings of
    // the selected clip.
    const clip = playedClipAt(played, atMs)?.clip ?? null
    const mix = mixPreview({
      document,
      sounds: heardSounds(document, played, voicesOf(this.session.state)),
      clip,
      selectedClipId: selectedId(document, 'clip'),
      recordingPath,
      sidePaths: this.sideFiles.paths,
      isRecordingMuted: narrationPreviewMuted,
      volume,
    })
    // Passes are frequent, and each setState would wake the subscribers even with the same volume.
    if (mix.recording !== this.store.getState().recordingVolume) this.store.setState({ recordingVolume: mix.recording })

    // Collects the ids that belong to this pass; whatever is missing from it is ended at the
    // bottom.
    const heard = new Set<string>()
    for (const side of mix.sides) {
      const id = `side:${side.path}`
      heard.add(id)
      // Side files run on the recording's own clock, so they take the source time and the speed of
      // the clip, unlike the added sounds below.
      this.followSide(this.sound(id, side.path, () => this.newSide(side)), side, { atSec: atMs / 1000, rate: clip ? clipSpeed(clip) : 1, isPlaying, durationSec })
    }
    const playedMs = sourceToPlayedMs(atMs, played)
    for (const added of mix.added) {
      const id = `added:${added.id}`
      heard.add(id)
      followAdded(this.sound(id, added.audioPath, () => this.newAdded(added)), added, playedMs, isPlaying)
    }
    for (const band of ['intro', 'outro'] as const) {
      const { mode, videoPath, audio } = document.introOutro[band]
      const lengthMs = cardLengthsOf(this.session.state)[`${band}Ms`]
      // Without a length there is no card. Its sounds stay out of the set and are ended below.
      if (lengthMs === 0) continue
      // A sound is kept for its card even while another or none is shown, paused but loaded, so
      // that it can start at once. Card sounds don't pass through the mix, so the preview's volume
      // is applied here.
      const followCard = (id: string, path: string, gain: number, delayMs = 0) => {
        // At half of 4000 ms with a delay of 500 ms this gives 1500. Below 0, before a late file
        // begins or while the card isn't shown, the sound is silent.
        const atMs = card?.band === band ? cardProgress * lengthMs - delayMs : -1
        heard.add(id)
        this.sound(id, path, () => new FollowingSound(path, { onMissing() {} })).follow({
          atSec: atMs < 0 ? null : atMs / 1000, rate: 1, volume: gain * volume, isPlaying: card?.isPlaying === true, toleranceSec: ADDED_TOLERANCE_SEC,
        })
      }
      if (audio.mode === 'upload' && audio.dataUrl) {
        // The music fades out evenly over the last cardMusicFadeMs of the card: the time left,
        // divided by that length, is held between 0 and 1.
        followCard(band, audio.dataUrl, clampUnit(audio.volume) * clampUnit(((1 - cardProgress) * lengthMs) / cardMusicFadeMs))
      } else if (mode === 'video' && keepsClipSound(audio)) {
        const { paths, startDelayMsByPath } = this.sidesOfClip(videoPath)
        // The first pass finds no files here; the answer brings another pass that does.
        for (const path of planSourceAudio(videoPath, paths).playbackPaths) followCard(`${band}:${path}`, path, 1, startDelayMsByPath[path])
      }
    }
    // A Map may lose its current entry during iteration without the others being skipped.
    for (const [id, sound] of this.sounds) {
      if (heard.has(id)) continue
      sound.end()
      this.sounds.delete(id)
    }
  }

  private sound(id: string, path: string, create: () => FollowingSound): FollowingSound {
    const known = this.sounds.get(id)
    // The same id with another path means that the file was exchanged. An element stays with one
    // file, so the old one is ended and a new one made.
    if (known?.path === path) return known
    known?.end()
    const sound = create()
    this.sounds.set(id, sound)
    return sound
  }

  private followSide(sound: FollowingSound, { path, volume }: SideVoice, at: { atSec: number; rate: number; isPlaying: boolean; durationSec: number }): void {
    // Worked out on each pass, because the file's own length is known only after it has loaded.
    const delaySec = sideStartDelaySec(at.durationSec, sound.durationSec, this.sideFiles.startDelayMsByPath[path])
    const atSec = at.atSec - delaySec
    // At 2 s with a delay of 0.5 s the file stands at 1.5 s; at 0.3 s it hasn't begun and is
    // silent. The margin of 1 ms keeps a rounding error at the very start from counting as too
    // early.
    sound.follow({ atSec: atSec < -0.001 ? null : Math.max(0, atSec), rate: at.rate, volume, isPlaying: at.isPlaying, toleranceSec: SIDE_TOLERANCE_SEC, catchesUp: true })
  }

  private newSide({ path }: SideVoice): FollowingSound {
    return new FollowingSound(path, {
      onMissing: (error) => void toast.warning(`Could not load companion audio source: ${shortError(error)}`, { duration: NOTICE.duration }),
    })
  }

  private newAdded({ id, audioPath }: AddedVoice): FollowingSound {
    // Lives as long as this sound does, so an exchanged file is reported on afresh.
    const told = new Set<string>()
    const tell = (action: string, details: Record<string, unknown>) => {
      // The same action is noted again only with another error text. A sound that starts and stops
      // many times thus leaves a single playing entry.
      const key = `${action} ${details.error ?? ''}`
      if (told.has(key)) return
      told.add(key)
      recordEditorAction(action, { id, file: pathBaseName(audioPath) || 'audio', ...details })
    }
    return new FollowingSound(audioPath, {
      onMissing: (error, element) => {
        // An element is passed only when it failed to read its source. Without one, the path
        // couldn't be turned into a source at all.
        if (element) tell('audio-track-load-failed', { code: element.error?.code ?? null, message: element.error?.message ?? null })
        else tell('audio-track-resolve-failed', { error: shortError(error) })
      },
      onRefused: (error, element) => tell('audio-track-play-rejected', { hasSrc: element.hasAttribute('src'), readyState: element.readyState, error: String(error) }),
      onPlaying: (element) => tell('audio-track-playing', { volume: Number(element.volume.toFixed(2)), muted: element.muted, at: Number(element.currentTime.toFixed(2)) }),
    })
  }
}

/** Added sounds keep their own speed, whatever the clip under them does. */
function followAdded(sound: FollowingSound, { startMs, endMs, loopCrossfadeMs, volume }: AddedVoice, playedMs: PlayedMs, isPlaying: boolean): void {
  // Unlike side files, an added sound gets no position while the preview is paused. It is placed
  // afresh when playing resumes. The end is exclusive, so of two sounds that meet only the later
  // one is heard.
  const isHeard = isPlaying && startMs <= playedMs && playedMs < endMs
  const sinceStartSec = (playedMs - startMs) / 1000
  // The length is NaN until the file has loaded, which fails this comparison and keeps NaN out of
  // the remainder below.
  const loops = loopCrossfadeMs !== undefined && sound.durationSec > 0
  // 10 s after its start, a loop of 4 s stands at 2 s.
  const atSec = loops ? sinceStartSec % sound.durationSec : sinceStartSec
  sound.follow({ atSec: isHeard ? atSec : null, rate: 1, volume, isPlaying, loops, toleranceSec: ADDED_TOLERANCE_SEC })
}
