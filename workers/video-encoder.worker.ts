import type { ChunkData, ChunkMeta, EncoderRequest } from './codec-protocol'
import { notConfigured, serveCodec } from './codec-worker'

function copyBytes(bytes: AllowSharedBufferSource): ArrayBuffer {
  const view = ArrayBuffer.isView(bytes) ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength) : new Uint8Array(bytes)
  return view.slice().buffer as ArrayBuffer
}

/** The metadata that a muxer needs, as plain data that can cross to the page. */
function plainMeta(meta: EncodedVideoChunkMetadata | undefined): ChunkMeta | undefined {
  if (!meta) return undefined
  const config = meta.decoderConfig
  if (!config) return {}
  const { primaries, transfer, matrix, fullRange } = config.colorSpace ?? {}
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

serveCodec<VideoEncoderConfig, VideoEncoder, Extract<EncoderRequest, { kind: 'encode' }>, { chunk: ChunkData; meta?: ChunkMeta }>({
  create: ({ post, fail }) =>
    new VideoEncoder({
      output(encoded, encodedMeta) {
        try {
          const data = new ArrayBuffer(encoded.byteLength)
          encoded.copyTo(data)
          const meta = plainMeta(encodedMeta)
          const description = meta?.decoderConfig?.description
          const chunk: ChunkData = {
            type: encoded.type,
            timestamp: encoded.timestamp,
            ...(encoded.duration == null ? {} : { duration: encoded.duration }),
            data,
          }
          post({ chunk, ...(meta ? { meta } : {}) }, description ? [data, description] : [data])
        } catch (error) {
          fail(error)
        }
      },
      error: fail,
    }),
  queueSize: (encoder) => encoder.encodeQueueSize,
  take(encoder, { frame, options }) {
    try {
      if (!encoder) throw notConfigured('encode')
      encoder.encode(frame, options)
    } finally {
      frame.close()
    }
  },
  isConfigSupported: (config) => VideoEncoder.isConfigSupported(config),
})
