// Puts clips before and after a film. Every packet is copied as it is: only times and the one header are new.

import { open, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import {
  EncodedAudioPacketSource, EncodedPacketSink, EncodedVideoPacketSource, FilePathSource, Input, MP4, Mp4OutputFormat, Output, StreamTarget,
  type EncodedPacket, type InputAudioTrack, type InputVideoTrack, type StreamTargetChunk,
} from 'mediabunny'
import { writeAll } from '../write-all'
import { encodeCardSound, type CardClip } from './card-clip'
import { countSoundChannels, type ClipEncodeParams } from './clip-params'
import { freeSetIds, mergeH264Headers } from './h264-header'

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
    for await (const packet of new EncodedPacketSink(track).packets()) {
      if (packet.timestamp >= endSec) break
      yield packet.clone({ timestamp: packet.timestamp + shiftSec })
    }
  }
}

const isHeard = async (clip: CardClip | undefined) => !!clip?.sound.path && (await countSoundChannels(clip.sound.path)) > 0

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

export async function joinClips({ intro, filmPath, outro, params, workDir, signal }: JoinJob, outPath: string): Promise<void> {
  const inputs: Input[] = []
  const read = (path: string) => {
    const input = openFile(path)
    inputs.push(input)
    return input
  }
  const soundOf = (path: string) => read(path).getPrimaryAudioTrack()
  const packetSec = PACKET_SAMPLES / params.audioSampleRate

  /** For sound of another kind than the cards have, or none: theirs needs silence between them. The picture stays as it is. */
  const encodeFilmSound = async (film: string, lengthSec: number) => {
    const path = join(workDir, 'film-sound.mp4')
    await encodeCardSound({ path: film, volume: 1 }, { delaySec: 0, lengthSec }, params, path, signal)
    return path
  }

  /** A clip's sound, placed so that its packets touch those beside them: nothing later is ever pulled forward. */
  const placeSound = async (clip: CardClip, label: string, place: { startSec: number; delaySec: number; packets: number }): Promise<Stretch<InputAudioTrack>> => {
    const path = join(workDir, `${label}-sound.mp4`)
    await encodeCardSound(clip.sound, { delaySec: place.delaySec, lengthSec: (place.packets + 1) * packetSec }, params, path, signal)
    const track = (await soundOf(path))!
    const first = await track.getFirstTimestamp()
    return { track, shiftSec: place.startSec - first, endSec: first + (place.packets - 0.5) * packetSec }
  }

  try {
    const pictures: Stretch<InputVideoTrack>[] = []
    let lengthSec = 0
    const addPictures = async (path: string) => {
      const track = (await read(path).getPrimaryVideoTrack())!
      const startSec = lengthSec
      lengthSec += await track.computeDuration()
      pictures.push({ track, shiftSec: startSec, endSec: Infinity })
      return startSec
    }

    if (intro) await addPictures(intro.picturePath)
    const filmStartSec = lengthSec
    if (filmPath) await addPictures(filmPath)
    const filmEndSec = lengthSec
    if (outro) await addPictures(outro.picturePath)

    const sounds: Stretch<InputAudioTrack>[] = []
    if (params.hasAudio || (await isHeard(intro)) || (await isHeard(outro))) {
      const filmSound = filmPath ? await soundOf(params.isAacLc ? filmPath : await encodeFilmSound(filmPath, filmEndSec - filmStartSec)) : null
      const firstSec = filmStartSec + (await filmSound?.getFirstTimestamp() ?? 0)
      if (intro) {
        // One packet more: what the decoder gives first is cut off, with what does not fill a packet.
        const packets = Math.ceil(firstSec / packetSec) + 1
        const startSec = firstSec - packets * packetSec
        sounds.push(await placeSound(intro, 'intro', { startSec, delaySec: -startSec - packetSec, packets }))
      }
      let endSec = firstSec
      if (filmSound) {
        // Sound that goes on after the film's last picture would push that of the outro back.
        const lastSec = filmEndSec - filmStartSec - packetSec / 2
        sounds.push({ track: filmSound, shiftSec: filmStartSec, endSec: outro ? lastSec : Infinity })
        const last = await new EncodedPacketSink(filmSound).getPacket(outro ? lastSec : Infinity, { metadataOnly: true })
        if (last) endSec = filmStartSec + last.timestamp + last.duration
      }
      if (outro) {
        const delaySec = Math.max(0, filmEndSec - endSec - packetSec)
        sounds.push(await placeSound(outro, 'outro', { startSec: endSec, delaySec, packets: Math.ceil((lengthSec - endSec) / packetSec) }))
      }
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
