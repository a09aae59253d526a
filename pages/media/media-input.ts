import { ALL_FORMATS, BlobSource, EncodedPacketSink, Input, IsobmffInputFormat, UrlSource, type EncodedPacket, type Source, type InputAudioTrack, type InputTrack, type InputVideoTrack } from 'mediabunny'
import { editsOf, noteEdits } from './edit-list'
import { isMediaServerUrl, readLocalMediaFile, resolveLocalMediaUrl } from './media-address'
import { retryDelaySec, servedFileSource } from './served-file'

/** An open media file with its first picture and sound tracks. */
export interface MediaInput {
  /** What it was opened from, for a worker that opens it again. */
  from: string | Blob
  input: Input
  video: InputVideoTrack | null
  audio: InputAudioTrack | null
}

/** Several readers may be open at once, and each reads on from where it is. */
const MOST_CACHED_BYTES = 16 * 1024 * 1024

function sourceOf(from: string | Blob): Source {
  if (typeof from !== 'string') return new BlobSource(from)
  return isMediaServerUrl(from) ? servedFileSource(from) : new UrlSource(from, { getRetryDelay: retryDelaySec, maxCacheSize: MOST_CACHED_BYTES })
}

async function open(from: string | Blob): Promise<MediaInput> {
  const input = new Input({ source: sourceOf(from), formats: ALL_FORMATS })
  try {
    // Of several soundtracks the first one is heard, as in the preview and in what the host's FFmpeg makes.
    const [video, [audio = null]] = await Promise.all([input.getPrimaryVideoTrack(), input.getAudioTracks()])
    if ((await input.getFormat()) instanceof IsobmffInputFormat) await noteEdits(from, { vide: video, soun: audio })
    return { from, input, video, audio }
  } catch (error) {
    input.dispose()
    throw error
  }
}

export async function hasSoundTrack(value: string): Promise<boolean> {
  const { input, audio } = await openMediaInput(value)
  input.dispose()
  return audio !== null
}

/** Opens a media value by its address; when that fails, or when asked to, from its bytes. */
export async function openMediaInput(value: string | Blob, options: { fromBytes?: boolean } = {}): Promise<MediaInput> {
  if (typeof value !== 'string') return open(value)
  if (!options.fromBytes) {
    try {
      return await open(await resolveLocalMediaUrl(value))
    } catch (error) {
      console.warn('[media] Reading by address failed, reading the whole file instead:', error)
    }
  }
  return open(await readLocalMediaFile(value))
}

/** Where the last stretch of a track ends that plays, if not all of it does. */
function editedEndSec(track: InputTrack): number | null {
  const last = editsOf(track)?.at(-1)
  return last ? last.startSec + last.lengthSec : null
}

/** Where a track ends. In a file that breaks off, the last packet cannot be looked up but only be read up to. */
export async function trackEndSec(track: InputTrack): Promise<number> {
  let endSec = editedEndSec(track) ?? (await track.computeDuration())
  if (endSec > 0) return endSec
  for await (const { timestamp, duration } of new EncodedPacketSink(track).packets(undefined, undefined, { metadataOnly: true })) endSec = Math.max(endSec, timestamp + duration)
  return endSec
}

/** Where an MP4 breaks off that promises more than is there. Only an MP4 knows where each picture lies before it is read. */
export async function breaksOffAtSec({ input, video }: MediaInput): Promise<number | undefined> {
  const isWhole = !video || !((await input.getFormat()) instanceof IsobmffInputFormat) || (await video.computeDuration({ metadataOnly: true })) > 0
  return isWhole ? undefined : trackEndSec(video)
}

/** Where a track ends as its file notes it, if it does. Of an MP4 that was written in pieces, it may note the first one only. */
export async function notedEndSec(track: InputTrack): Promise<number | null> {
  const editedSec = editedEndSec(track)
  if (editedSec !== null) return editedSec
  const noted = await track.getDurationFromMetadata()
  if (noted === null || !((await track.input.getFormat()) instanceof IsobmffInputFormat)) return noted
  return Math.max(noted, await trackEndSec(track))
}

/** How long a file plays. */
export async function mediaLengthSec({ input, video, audio }: MediaInput): Promise<number> {
  const tracks = [video, audio].filter((track) => track !== null)
  const ends = tracks.map(async (track) => (await notedEndSec(track)) ?? trackEndSec(track))
  // That of the whole file counts what was cut away.
  const notedSec = tracks.some(editsOf) ? 0 : await input.getDurationFromMetadata()
  return Math.max(notedSec ?? 0, ...await Promise.all(ends))
}

/** Time stamps are finer than a millisecond, pictures never that close. */
const JUST_BEFORE_SEC = 0.0005

/**
 * The last packet up to a moment from which decoding can begin, where there is one behind `afterSec`. Some files name key
 * frames that are none: recorders that refresh the picture bit by bit, and those that leave the list of them out.
 */
export async function keyPacketBetween(video: InputVideoTrack, afterSec: number, atSec: number): Promise<EncodedPacket | null> {
  const sink = new EncodedPacketSink(video)
  let packet = await sink.getKeyPacket(atSec)
  while (packet && packet.timestamp > afterSec) {
    if ((await video.determinePacketType(packet)) !== 'delta') return packet
    packet = await sink.getKeyPacket(packet.timestamp - JUST_BEFORE_SEC)
  }
  return null
}

const honestTracks = new WeakMap<InputVideoTrack, Promise<boolean>>()

/** Whoever names false key frames does so from the second one on. */
async function namesTrueKeyFrames(video: InputVideoTrack): Promise<boolean> {
  const sink = new EncodedPacketSink(video)
  const first = await sink.getFirstPacket()
  const second = first && await sink.getNextKeyPacket(first)
  return !second || (await video.determinePacketType(second)) !== 'delta'
}

/** How far before a moment decoding has to begin to show it. Asked at many moments, it reads no more than it must. */
export async function preRollSec({ video }: MediaInput, atSec: number): Promise<number> {
  const honesty = honestTracks.get(video!) ?? namesTrueKeyFrames(video!)
  honestTracks.set(video!, honesty)
  const key = (await honesty) ? await new EncodedPacketSink(video!).getKeyPacket(atSec, { metadataOnly: true }) : await keyPacketBetween(video!, -Infinity, atSec)
  return key ? Math.max(0, atSec - key.timestamp) : 0
}
