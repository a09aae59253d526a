import { AudioSample } from 'mediabunny'
import type { ExportAudioMuxOptions, SpeedSegment } from '../../../bridge/export-records'
import type { SourceAudioTrackMap } from '../../model/audio'
import { toLocalMediaPath } from '../../media/media-address'
import { openMediaInput } from '../../media/media-input'
import { recordingLengthSec, resolveCompanionStartDelaySec, resolveEffectiveDurationSec } from '../../media/media-time'
import { audioTrackGain, embeddedTrackKind, mediaPathKey, planSourceAudio, sourceTrackKindFromPath } from '../../media/source-audio'
import { pageObjects } from '../../shell/page-objects'
import type { ExportAudio, ExportAudioPlan } from '../export-audio'
import type { ExportMuxer } from '../export-muxer'
import { HostFile } from '../host-file'
import { mediaFileName } from '../missing-media'
import { computeSegments, splitBySpeed, withoutSplits, type PacedSpan, type SpeedRange, type TimeRange } from '../output-grid'
import type { SourceVideoMetadata } from '../streaming-video-decoder'
import { copiedPackets } from './copied-packets'
import { HeardFiles, newHostFile } from './heard-files'
import { mixInWorker } from './mix-in-worker'
import type { AddedSound, GainSpan, SourceTrack } from './mixdown'
import { MIX_RATE, type Stereo } from './sound-reader'
import { wavHeader, wavSamples } from './wav'

/** A clip's stretch of the finished video, with the settings that hold for it. */
export interface ClipSound {
  startMs: number
  endMs: number
  muted: boolean
  tracks: SourceAudioTrackMap
}

export interface ExportSoundConfig {
  /** The recording, as the exporter gets it. */
  videoUrl: string
  /** In source time, the same as the picture's. */
  trimRegions?: readonly TimeRange[]
  speedRegions?: readonly SpeedRange[]
  /** In the finished video's time, without gaps. */
  clips?: readonly ClipSound[]
  /** Music, narration and sound files, in the finished video's time. */
  sounds?: readonly AddedSound[]
  /** Files that the capture wrote beside the recording. */
  companionPaths?: readonly string[]
  companionStartDelayMsByPath?: Readonly<Record<string, number>>
}

interface SoundPlan extends ExportAudioPlan {
  pieces: readonly PacedSpan[]
  /** Everything that is mixed, unless one file is heard as it is. */
  sources: readonly SourceTrack[]
  sounds: readonly AddedSound[]
  /** The one file that is heard, when nothing needs mixing. */
  source?: { path: string; localPath: string | null; codec?: string; sampleRate: number }
}

const isUnedited = ({ muted, tracks }: ClipSound) => !muted && Object.values(tracks).every((track) => !track || (Math.abs(track.volume - 1) <= 0.0005 && !track.normalize))
const isAacLc = (codec: string | undefined) => /^(mp4a\.40\.2|aac$)/i.test(codec ?? '')

/** Sound that comes later is seen to do so. */
const MOST_COPY_DELAY_SEC = 0.025

/** A piece waits for up to a second behind the pictures that go to the host. */
const PIECES_ON_THEIR_WAY = 8

/** FFmpeg is told of every stretch in one argument, which Linux limits to 128 KB, and reads the whole sound for each of them. */
const MOST_STRETCHES_OF_FILTER = 300

/** FFmpeg's tempo filter is good up to double speed. Slowed sound begins up to 60 ms early with it. */
const isFilterSpeed = (speed: number) => speed >= 1 && speed <= 2

/** The sound of an edited recording: copied where nothing changes, left to FFmpeg where it can do it alone, mixed otherwise. */
export class RecordingSound implements ExportAudio<SoundPlan> {
  readonly missingMedia: string[] = []
  private readonly config: ExportSoundConfig
  private readonly files: Pick<HeardFiles, 'open' | 'copyDelaySec' | 'release'>
  /** Without those that cannot be read, once that is known. */
  private sounds: readonly AddedSound[]
  private cancelled = false
  /** The host's files with this film's sound. */
  private readonly hostFiles: string[] = []

  constructor(config: ExportSoundConfig, files: Pick<HeardFiles, 'open' | 'copyDelaySec' | 'release'> = new HeardFiles()) {
    this.config = config
    this.files = files
    this.sounds = config.sounds ?? []
  }

  async plan(video: SourceVideoMetadata): Promise<SoundPlan> {
    const { videoUrl, trimRegions = [], speedRegions = [], clips = [] } = this.config
    const recordingSec = recordingLengthSec(video)
    const kept = computeSegments(recordingSec, trimRegions)
    const pieces = withoutSplits(splitBySpeed(kept, speedRegions))
    const [sources, sounds] = await Promise.all([this.heardSources(video), this.heardSounds()])
    this.sounds = sounds
    const base = { pieces, sources, sounds }
    const [only] = sources
    if (!only && sounds.length === 0) return { ...base, audioMode: 'none', muxing: 'none' }

    const isOneFile = sources.length === 1 && sounds.length === 0 && only!.startDelaySec === 0 && clips.every(isUnedited)
    const mixed = { ...base, audioMode: 'edited-track', strategy: 'offline-render-fallback', muxing: 'samples' } as const
    if (!isOneFile) return mixed

    const { path } = only!
    const isEmbedded = mediaPathKey(path) === mediaPathKey(videoUrl)
    const codec = isEmbedded ? video.audioCodec : undefined
    const source = { path, localPath: toLocalMediaPath(path), codec, sampleRate: (isEmbedded && video.audioSampleRate) || MIX_RATE }
    const speeds = pieces.map((piece) => piece.speed).filter((speed) => speed !== 1)
    const isWhole = speeds.length === 0 && kept.length === 1 && kept[0]!.startSec === 0 && kept[0]!.endSec === recordingSec
    // Sound that was edited is stereo, whoever does it; a film does not change its channels with the first volume that is set.
    const isStereo = !isEmbedded || (video.audioChannels ?? 2) === 2
    if (!isWhole && (!isStereo || pieces.length > MOST_STRETCHES_OF_FILTER)) return mixed
    if (speeds.length > 0) {
      const strategy = source.localPath && speeds.every(isFilterSpeed) ? 'filtergraph-fast-path' : 'offline-render-fallback'
      return { ...base, source, audioMode: 'edited-track', strategy, muxing: 'samples' }
    }
    if (!isWhole) return { ...base, source, audioMode: 'trim-source', muxing: 'samples' }
    const isCopied = isAacLc(codec) && (await this.files.copyDelaySec(path)) <= MOST_COPY_DELAY_SEC
    return { ...base, source, audioMode: 'copy-source', muxing: isCopied ? 'packets' : 'samples' }
  }

  /** The recording's own tracks, without those that cannot be read. */
  private async heardSources(video: SourceVideoMetadata): Promise<SourceTrack[]> {
    const { videoUrl, clips = [], companionPaths = [], companionStartDelayMsByPath = {} } = this.config
    const { includeEmbeddedInExport, playbackPaths } = planSourceAudio(videoUrl, companionPaths)
    const gains = (gainOf: (tracks: SourceAudioTrackMap) => number): GainSpan[] =>
      clips.map(({ startMs, endMs, muted, tracks }) => ({ startSec: startMs / 1000, endSec: endMs / 1000, gain: muted ? 0 : gainOf(tracks) }))
    const embedded = async (): Promise<SourceTrack | null> => {
      const file = await this.open(videoUrl, `${mediaFileName(videoUrl)} (sound)`)
      return file && { path: file.address, startDelaySec: 0, gains: gains((tracks) => audioTrackGain(tracks, embeddedTrackKind(tracks))) }
    }
    const companion = async (path: string): Promise<SourceTrack | null> => {
      const file = await this.open(path)
      return file && {
        path: file.address,
        startDelaySec: resolveCompanionStartDelaySec(resolveEffectiveDurationSec(video), file.durationSec, companionStartDelayMsByPath[path]),
        gains: gains((tracks) => audioTrackGain(tracks, sourceTrackKindFromPath(path))),
      }
    }
    const tracks = await Promise.all([...(video.hasAudio && includeEmbeddedInExport ? [embedded()] : []), ...playbackPaths.map(companion)])
    return tracks.filter((track) => track !== null)
  }

  private async heardSounds(): Promise<AddedSound[]> {
    const sounds = await Promise.all(this.sounds.map(async (sound) => {
      const file = await this.open(sound.path)
      return file && { ...sound, path: file.address }
    }))
    return sounds.filter((sound) => sound !== null)
  }

  private async open(path: string, name = mediaFileName(path)) {
    const file = await this.files.open(path)
    if (!file) this.nameMissing(name)
    return file
  }

  private nameMissing(name: string): void {
    if (!this.missingMedia.includes(name)) this.missingMedia.push(name)
  }

  /** Sounds that play once may outlast the picture, which then holds still; a blink of it isn't worth a frame. */
  tailPastVideoSec(videoDurationSec: number): number {
    const last = Math.max(0, ...this.sounds.filter((sound) => !sound.loop && sound.endSec > sound.startSec).map((sound) => sound.endSec))
    const tail = last - videoDurationSec
    return Number.isFinite(tail) && tail >= 0.05 ? Math.min(tail, 600) : 0
  }

  async writeInto(muxer: ExportMuxer, plan: SoundPlan, outputDurationSec: number, onProgress: (fraction: number) => void): Promise<void> {
    if (plan.muxing === 'packets') return this.copyPackets(muxer, plan, onProgress)
    let frame = 0
    await this.mix(plan, outputDurationSec, onProgress, async (block) => {
      const frames = block[0].length
      const data = new Float32Array(frames * 2)
      data.set(block[0])
      data.set(block[1], frames)
      const sample = new AudioSample({ data, format: 'f32-planar', numberOfChannels: 2, sampleRate: MIX_RATE, timestamp: frame / MIX_RATE })
      frame += frames
      try {
        await muxer.addAudioSamples(sample)
      } finally {
        sample.close()
      }
    })
  }

  private async copyPackets(muxer: ExportMuxer, plan: SoundPlan, onProgress: (fraction: number) => void): Promise<void> {
    const { input, audio } = await openMediaInput(plan.source!.path)
    const recordingSec = plan.pieces.at(-1)!.endSec
    try {
      const decoderConfig = (await audio!.getDecoderConfig())!
      let isFirst = true
      for await (const packet of copiedPackets(audio!)) {
        if (this.cancelled || packet.timestamp >= recordingSec) return
        await muxer.addAudioPacket(packet, isFirst ? { decoderConfig } : undefined)
        isFirst = false
        onProgress(Math.min(1, packet.timestamp / recordingSec))
      }
    } finally {
      input.dispose()
    }
  }

  async hostOptions(plan: SoundPlan, outputDurationSec: number, onProgress: (fraction: number) => void): Promise<ExportAudioMuxOptions> {
    if (plan.audioMode === 'none') return { audioMode: 'none', outputDurationSec }
    const options = await this.unencodedOptions(plan, outputDurationSec, onProgress)
    const tempPath = await newHostFile('m4a')
    if (!tempPath) throw new Error('Failed to open export stream')
    this.hostFiles.push(tempPath)
    if (this.cancelled) this.discardHostFiles()
    const answer = await pageObjects.appApi!.encodeExportSound(options, tempPath)
    if (!answer.success || !answer.options) throw new Error(answer.error ?? 'Failed to encode the sound')
    return answer.options
  }

  private async unencodedOptions(plan: SoundPlan, outputDurationSec: number, onProgress: (fraction: number) => void): Promise<ExportAudioMuxOptions> {
    const { audioMode, source } = plan
    const base = { audioMode, outputDurationSec }
    const segments: SpeedSegment[] = plan.pieces.map(({ startSec, endSec, speed }) => ({ startMs: startSec * 1000, endMs: endSec * 1000, speed }))
    if (source?.localPath && plan.strategy !== 'offline-render-fallback') {
      const from = { ...base, audioSourcePath: source.localPath, audioSourceCodec: source.codec }
      if (audioMode === 'copy-source') return from
      if (audioMode === 'trim-source') return { ...from, trimSegments: segments.map(({ startMs, endMs }) => ({ startMs, endMs })) }
      return { ...from, editedTrackStrategy: 'filtergraph-fast-path', editedTrackSegments: segments, audioSourceSampleRate: source.sampleRate }
    }
    const editedAudioTempPath = await this.writeWav(plan, outputDurationSec, onProgress)
    return { ...base, audioMode: 'edited-track', editedTrackStrategy: 'offline-render-fallback', editedAudioTempPath }
  }

  /** Hands the finished mix to the host piece by piece; the page never holds it whole. */
  private async writeWav(plan: SoundPlan, outputDurationSec: number, onProgress: (fraction: number) => void): Promise<string> {
    const file = await HostFile.open('wav')
    this.hostFiles.push(file.path)
    try {
      let frames = 0
      const writing: Promise<void>[] = []
      await this.mix(plan, outputDurationSec, onProgress, async (block) => {
        const written = file.write(44 + frames * 4, wavSamples(block))
        written.catch(() => {})
        writing.push(written)
        frames += block[0].length
        if (writing.length > PIECES_ON_THEIR_WAY) await writing.shift()
      })
      await Promise.all(writing)
      await file.write(0, wavHeader(MIX_RATE, frames))
    } catch (error) {
      await file.abort()
      throw error
    }
    await file.close()
    return file.path
  }

  private async mix({ pieces, sources, sounds }: SoundPlan, outputSec: number, onProgress: (fraction: number) => void, take: (block: Stereo) => Promise<void>): Promise<void> {
    const onMissing = (path: string) => this.nameMissing(mediaFileName(path))
    let mixedSec = 0
    for await (const block of mixInWorker({ pieces, sources, sounds, outputSec }, onMissing)) {
      if (this.cancelled) throw new Error('Export cancelled')
      await take(block)
      mixedSec += block[0].length / MIX_RATE
      onProgress(Math.min(1, mixedSec / Math.max(outputSec, 0.01)))
    }
  }

  cancel(): void {
    this.cancelled = true
    this.files.release()
    this.discardHostFiles()
  }

  private discardHostFiles(): void {
    for (const path of this.hostFiles.splice(0)) void pageObjects.appApi?.discardExportedTemp(path).catch(() => {})
  }
}
