/*
 * Hands serveCodec the callbacks that run a VideoDecoder, from chunk to posted frame.
 */
import type { DecoderRequest } from './codec-protocol'
import { notConfigured, serveCodec } from './codec-worker'

serveCodec<VideoDecoderConfig, VideoDecoder, Extract<DecoderRequest, { kind: 'decode' }>, { frame: VideoFrame }>({
  create: ({ post, fail }) => new VideoDecoder({ output: (frame) => post({ frame }, [frame]), error: fail }),
  queueSize: (decoder) => decoder.decodeQueueSize,
  take(decoder, { chunk }) {
    // Without a decoder the chunk can't be taken, so this throws instead of dropping it silently.
    if (!decoder) throw notConfigured('decode')
    decoder.decode(new EncodedVideoChunk(chunk))
  },
  isConfigSupported: (config) => VideoDecoder.isConfigSupported(config),
})
