import { EncodedPacket, EncodedPacketSink, type InputAudioTrack } from 'mediabunny'
import { editsOf } from '../../media/edit-list'
import { openMediaInput } from '../../media/media-input'

const PACKET_SAMPLES = 1024
/** Packets of AAC-LC in which nothing is heard, for one channel and for two. */
const silentPackets = [[0, 0, 0, 7], [0x20, 0, 0, 0, 0, 0, 0x0e]].map((bytes) => new Uint8Array(bytes))
const UNNOTICED_SEC = 0.03

/** A file may have a gap right behind its first packet: so many are compared. */
const COMPARED_PACKETS = 8

/** How long a packet plays. Headers of HE-AAC name half the rate, or all of it. */
async function packetLengthSec(track: InputAudioTrack, first: EncodedPacket): Promise<number> {
  const lengthSec = PACKET_SAMPLES / (await track.getSampleRate())
  const sink = new EncodedPacketSink(track)
  let closestSec = Infinity
  let packet = first
  for (let compared = 0; compared < COMPARED_PACKETS; compared += 1) {
    const next = await sink.getNextPacket(packet, { metadataOnly: true })
    if (!next) break
    closestSec = Math.min(closestSec, next.timestamp - packet.timestamp)
    packet = next
  }
  return closestSec < Infinity && closestSec > 1.5 * lengthSec ? 2 * lengthSec : lengthSec
}

/** What was trimmed off a file lies before zero. The last packet there stays: the next one is decoded with it. */
async function firstCopied(track: InputAudioTrack): Promise<EncodedPacket | null> {
  const sink = new EncodedPacketSink(track)
  const first = await sink.getFirstPacket()
  const trimmed = first && await sink.getPacket(-2 * (await packetLengthSec(track, first)))
  return trimmed ? sink.getNextPacket(trimmed) : first
}

/**
 * How much too late the sound of a file is where its AAC is copied: a film may not begin before zero, as encoders do. Endless
 * where parts of it must not come along.
 */
export async function copyDelaySec(address: string): Promise<number> {
  const { input, audio } = await openMediaInput(address)
  try {
    if (audio && editsOf(audio)) return Infinity
    return Math.max(0, -((audio && await firstCopied(audio))?.timestamp ?? 0))
  } finally {
    input.dispose()
  }
}

/** The packets of AAC-LC, without gaps. Players only count samples: all that follows a gap would be heard too early. */
export async function* copiedPackets(track: InputAudioTrack): AsyncGenerator<EncodedPacket> {
  const first = await firstCopied(track)
  if (!first) return
  const lengthSec = await packetLengthSec(track, first)
  const silent = silentPackets[(await track.getNumberOfChannels()) - 1]
  const shiftSec = first.timestamp < 0.05 ? first.timestamp : 0
  let endSec = first.timestamp - shiftSec
  for await (const packet of new EncodedPacketSink(track).packets(first)) {
    const timestamp = packet.timestamp - shiftSec
    if (timestamp < endSec - UNNOTICED_SEC) continue
    for (; silent && timestamp > endSec + UNNOTICED_SEC; endSec += lengthSec) yield new EncodedPacket(silent, 'key', endSec, lengthSec)
    yield packet.clone({ timestamp, duration: lengthSec })
    endSec += lengthSec
  }
}
