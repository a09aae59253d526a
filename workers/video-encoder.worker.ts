/*
 * Hands serveCodec the callbacks that run a VideoEncoder, from frame to posted chunk.
 */
import type { ChunkData, ChunkMeta, EncoderRequest } from './codec-protocol'
import { notConfigured, serveCodec } from './codec-worker'
import { encodedOutput } from './encoded-output'

serveCodec<VideoEncoderConfig, VideoEncoder, Extract<EncoderRequest, { kind: 'encode' }>, { chunk: ChunkData; meta?: ChunkMeta }>({
  create: ({ post, fail }) =>
    new VideoEncoder({
      output(encoded, encodedMeta) {
        // A throw in here would not reach the encoder's error callback, so it goes to fail by
        // hand.
        try {
          const { output, moved } = encodedOutput(encoded, encodedMeta)
          post(output, moved)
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
      // Runs even if there is no encoder or encode throws; encode works on its own clone.
      frame.close()
    }
  },
  isConfigSupported: (config) => VideoEncoder.isConfigSupported(config),
})
