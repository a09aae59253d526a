// Puts clips before and after a film. What is encoded is copied as it is: only times and H.264's parameter sets are new.

import { open, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import {
  EncodedAudioPacketSource, EncodedPacketSink, EncodedVideoPacketSource, FilePathSource, Input, MP4, Mp4OutputFormat, Output, StreamTarget,
  type EncodedPacket, type InputAudioTrack, type InputVideoTrack, type StreamTargetChunk,
} from 'mediabunny'
import { writeAll } from '../storage/write-all'
import { encodeCardSound, type CardClip } from './card-clip'
import type { ClipEncodeParams } from './clip-params'
import { freeSetIds, mergeH264Headers, withParameterSets } from './h264-header'

export interface JoinJob {
  intro?: CardClip
  /** None for a card that is saved alone. */
  filmPath?: string
  outro?: CardClip
  /** Of the film; the cards' pictures are encoded so already. */
  params: ClipEncodeParams
  workDir: string
  signal: AbortSignal
}

/** Packets of one file on their way into the joined one. */
interface Stretch<Track> {
  track: Track
  /** From the file's own time to that of the joined film. */
  shiftSec: number
  /** In the file's own time. */
  endSec: number
}

/** Samples in a packet of AAC-LC. As many come out of the decoder before the first that was put in. */
const PACKET_SAMPLES = 1024

const PACKETS_AT_ONCE = 100

/** Space for the index at the front is kept by count, before the packets are counted. */
const roomFor = (packets: number) => Math.ceil(packets * 1.33) + 100

async function* packetsOf(stretches: Stretch<InputVideoTrack | InputAudioTrack>[]): AsyncGenerator<EncodedPacket> {
  for (const { track, shiftSec, endSec } of stretches) {
    const header = track.isVideoTrack() ? await readHeader(track) : null
    for await (const packet of new EncodedPacketSink(track).packets()) {
      if (packet.timestamp >= endSec) break
      const data = header && packet.type === 'key' ? withParameterSets(packet.data, header) : packet.data
      yield packet.clone({ data, timestamp: packet.timestamp + shiftSec })
    }
  }
}

const openFile = (path: string) => new Input({ source: new FilePathSource(path), formats: [MP4] })

async function readHeader(track: InputVideoTrack): Promise<Uint8Array> {
  const description = (await track.getDecoderConfig())?.description
  if (!description) throw new Error('The video has no H.264 header')
  return ArrayBuffer.isView(description) ? new Uint8Array(description.buffer, description.byteOffset, description.byteLength) : new Uint8Array(description)
}

/** Ids for the parameter sets of clips that shall stand beside this film. */
export async function readFreeSetIds(filmPath: string): Promise<number[]> {
  const film = openFile(filmPath)
  try {
    return freeSetIds(await readHeader((await film.getPrimaryVideoTrack())!))
  } finally {
    film.dispose()
  }
}

/** How long the parts of a film play; 0 for those that it does not have. */
export interface FilmParts {
  introSec: number
  filmSec: number
  outroSec: number
}

/** Where a card's sound lies in the joined film. */
export interface CardSoundPlace {
  /** Of its first packet. */
  startSec: number
  packets: number
  /** From the beginning of its file to that of its card. */
  delaySec: number
}

/**
 * Places the sounds of the cards so that their packets touch the film's own: nothing later is ever pulled forward. `filmSound`
 * is where the film's first packet begins and its last one ends, in its own time.
 */
export function placeCardSounds({ introSec, filmSec, outroSec }: FilmParts, filmSound: { firstSec: number; endSec: number } | null, packetSec: number): Record<'intro' | 'outro', CardSoundPlace> {
  const introEndSec = introSec + (filmSound?.firstSec ?? 0)
  // One packet more: what the decoder gives first is cut off, with what does not fill a packet.
  const introPackets = Math.ceil(introEndSec / packetSec) + 1
  const introStartSec = introEndSec - introPackets * packetSec
  const outroStartSec = introSec + (filmSound?.endSec ?? 0)
  return {
    intro: { startSec: introStartSec, packets: introPackets, delaySec: -introStartSec - packetSec },
    outro: {
      startSec: outroStartSec,
      packets: Math.ceil((introSec + filmSec + outroSec - outroStartSec) / packetSec),
      delaySec: Math.max(0, introSec + filmSec - outroStartSec - packetSec),
    },
  }
}

export async function joinClips({ intro, filmPath, outro, params, workDir, signal }: JoinJob, outPath: string): Promise<void> {
  const inputs: Input[] = []
  const read = (path: string) => {
    const input = openFile(path)
    inputs.push(input)
    return input
  }
  const soundOf = async (path: string) => (await read(path).getPrimaryAudioTrack())!
  const packetSec = PACKET_SAMPLES / params.audioSampleRate

  /** For sound of another kind than the cards have, or none: theirs needs silence between them. The picture stays as it is. */
  const encodeFilmSound = async (film: string, lengthSec: number) => {
    const path = join(workDir, 'film-sound.mp4')
    const sound = { path: film, channels: params.hasAudio ? params.audioChannels : 0, volume: 1 }
    await encodeCardSound(sound, { delaySec: 0, playsSec: lengthSec, lengthSec }, params, path, signal)
    return path
  }

  const encodeSound = async (clip: CardClip, label: string, playsSec: number, { startSec, packets, delaySec }: CardSoundPlace): Promise<Stretch<InputAudioTrack>> => {
    const path = join(workDir, `${label}-sound.mp4`)
    await encodeCardSound(clip.sound, { delaySec, playsSec, lengthSec: (packets + 1) * packetSec }, params, path, signal)
    const track = await soundOf(path)
    const first = await track.getFirstTimestamp()
    return { track, shiftSec: startSec - first, endSec: first + (packets - 0.5) * packetSec }
  }

  try {
    const pictures: Stretch<InputVideoTrack>[] = []
    let lengthSec = 0
    const addPictures = async (path: string | undefined) => {
      if (!path) return 0
      const track = (await read(path).getPrimaryVideoTrack())!
      const playsSec = await track.computeDuration()
      pictures.push({ track, shiftSec: lengthSec, endSec: Infinity })
      lengthSec += playsSec
      return playsSec
    }
    const introSec = await addPictures(intro?.picturePath)
    const filmSec = await addPictures(filmPath)
    const outroSec = await addPictures(outro?.picturePath)

    const sounds: Stretch<InputAudioTrack>[] = []
    if (params.hasAudio || intro?.sound.channels || outro?.sound.channels) {
      const filmSound = filmPath ? await soundOf(params.isAacLc ? filmPath : await encodeFilmSound(filmPath, filmSec)) : null
      // Sound that goes on after the film's last picture would push that of the outro back.
      const endSec = outro ? filmSec - packetSec / 2 : Infinity
      const last = await (filmSound && new EncodedPacketSink(filmSound).getPacket(endSec, { metadataOnly: true }))
      const places = placeCardSounds(
        { introSec, filmSec, outroSec }, last && { firstSec: await filmSound!.getFirstTimestamp(), endSec: last.timestamp + last.duration }, packetSec,
      )
      if (intro) sounds.push(await encodeSound(intro, 'intro', introSec, places.intro))
      if (filmSound) sounds.push({ track: filmSound, shiftSec: introSec, endSec })
      if (outro) sounds.push(await encodeSound(outro, 'outro', outroSec, places.outro))
    }

    const file = await open(outPath, 'w')
    try {
      await writeFilm(pictures, sounds, { lengthSec, params, signal }, file)
    } finally {
      await file.close()
    }
  } finally {
    for (const input of inputs) input.dispose()
  }
}

async function writeFilm(
  pictures: Stretch<InputVideoTrack>[], sounds: Stretch<InputAudioTrack>[],
  { lengthSec, params, signal }: { lengthSec: number; params: ClipEncodeParams; signal: AbortSignal }, file: FileHandle,
): Promise<void> {
  const target = new WritableStream<StreamTargetChunk>({ write: ({ data, position }) => writeAll(file, data, position) })
  const output = new Output({ format: new Mp4OutputFormat({ fastStart: 'reserve' }), target: new StreamTarget(target, { chunked: true }) })
  const description = mergeH264Headers(await Promise.all(pictures.map(({ track }) => readHeader(track))))
  const pictureConfig = { ...(await pictures[0].track.getDecoderConfig())!, description }
  const video = new EncodedVideoPacketSource('avc')
  output.addVideoTrack(video, { maximumPacketCount: roomFor(lengthSec * params.fps) })
  const lines = [{ packets: packetsOf(pictures), add: (packet: EncodedPacket) => video.add(packet, { decoderConfig: pictureConfig }) }]
  if (sounds.length > 0) {
    const decoderConfig = (await sounds[0].track.getDecoderConfig())!
    const audio = new EncodedAudioPacketSource('aac')
    output.addAudioTrack(audio, { maximumPacketCount: roomFor((lengthSec * params.audioSampleRate) / PACKET_SAMPLES) })
    lines.push({ packets: packetsOf(sounds), add: (packet) => audio.add(packet, { decoderConfig }) })
  }
  try {
    await output.start()
    const heads = await Promise.all(lines.map(({ packets }) => packets.next()))
    // Side by side, as they play.
    const timeOf = (index: number) => (heads[index].done ? Infinity : heads[index].value.timestamp)
    for (let count = 1; heads.some(({ done }) => !done); count++) {
      // Packets of a short film are all in memory: without a break nothing else would be answered, a cancel neither.
      if (count % PACKETS_AT_ONCE === 0) await setImmediate()
      signal.throwIfAborted()
      const index = heads.length > 1 && timeOf(1) < timeOf(0) ? 1 : 0
      await lines[index].add(heads[index].value as EncodedPacket)
      heads[index] = await lines[index].packets.next()
    }
    await output.finalize()
  } catch (error) {
    if (output.state !== 'finalized') await output.cancel().catch(() => {})
    throw error
  }
}
