// What a page and its codec workers say to each other. All times are microseconds, as in the codecs themselves.

export interface ChunkData {
  type: EncodedVideoChunkType
  timestamp: number
  duration?: number
  data: ArrayBuffer
}

export interface ChunkMeta {
  decoderConfig?: {
    codec: string
    codedWidth?: number
    codedHeight?: number
    description?: ArrayBuffer
    colorSpace?: VideoColorSpaceInit
  }
}

/** Requests that both kinds of worker understand. */
export type CodecControl<Config> =
  | { kind: 'configure'; id: number; config: Config }
  | { kind: 'flush'; id: number }
  | { kind: 'reset'; id: number }
  | { kind: 'close' }
  | { kind: 'isConfigSupported'; id: number; config: Config }

export type DecoderRequest = CodecControl<VideoDecoderConfig> | { kind: 'decode'; chunk: ChunkData }
export type EncoderRequest =
  | CodecControl<VideoEncoderConfig>
  | { kind: 'encode'; frame: VideoFrame; options?: VideoEncoderEncodeOptions }

/** Every reply tells how much work the codec still has waiting, and how much it has taken since the worker started. */
export type CodecReply<Output> = { queueSize: number; taken: number } & (
  | ({ kind: 'output' } & Output)
  /** The codec's queue has become shorter; nothing else happened. */
  | { kind: 'dequeue' }
  | { kind: 'error'; message: string; name: string }
  | { kind: 'configure-ack'; id: number; error?: string }
  | { kind: 'flush-done'; id: number; error?: string }
  | { kind: 'reset-done'; id: number; error?: string }
  | { kind: 'isConfigSupported-result'; id: number; supported: boolean; error?: string }
)
