/*
 * Copies an encoded chunk and its metadata into plain objects with buffers of their own. Those
 * buffers are also listed for transfer, so posting them moves the bytes and leaves the encoder's
 * objects untouched.
 */
import type { ChunkData, ChunkMeta } from './codec-protocol'

function copyBytes(bytes: AllowSharedBufferSource): ArrayBuffer {
  // A view may cover only part of its buffer: 40 bytes at offset 100 must give 40 bytes, not the
  // whole buffer.
  const view = ArrayBuffer.isView(bytes) ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength) : new Uint8Array(bytes)
  return view.slice().buffer as ArrayBuffer
}

/** The metadata that a muxer needs, as plain data that can cross to the page. */
function plainMeta(meta: EncodedVideoChunkMetadata | undefined): ChunkMeta | undefined {
  if (!meta) return undefined
  const config = meta.decoderConfig
  if (!config) return {}
  const { primaries, transfer, matrix, fullRange } = config.colorSpace ?? {}
  // Only null and undefined are dropped; a `fullRange` of false says something and stays.
  const known = Object.entries({ primaries, transfer, matrix, fullRange }).filter(([, value]) => value != null)
  return {
    decoderConfig: {
      codec: config.codec,
      codedWidth: config.codedWidth,
      codedHeight: config.codedHeight,
      ...(config.description ? { description: copyBytes(config.description) } : {}),
      ...(config.colorSpace ? { colorSpace: Object.fromEntries(known) } : {}),
    },
  }
}

/** An encoder's output as it can be posted to a page, with what is moved there. */
export function encodedOutput(encoded: EncodedVideoChunk, encodedMeta?: EncodedVideoChunkMetadata): {
  output: { chunk: ChunkData; meta?: ChunkMeta }
  moved: Transferable[]
} {
  const data = new ArrayBuffer(encoded.byteLength)
  encoded.copyTo(data)
  const meta = plainMeta(encodedMeta)
  const description = meta?.decoderConfig?.description
  // A duration of 0 is kept, as only null or undefined leaves the field out.
  const chunk: ChunkData = {
    type: encoded.type,
    timestamp: encoded.timestamp,
    ...(encoded.duration == null ? {} : { duration: encoded.duration }),
    data,
  }
  return { output: { chunk, ...(meta ? { meta } : {}) }, moved: description ? [data, description] : [data] }
}
