/*
 * Puts a fetched film through decoding, encoding and muxing, and returns the new file's bytes with
 * its counts. The feed hands out one frame at a time, and each is encoded before the next is
 * taken, so a full encoder holds the loop back. Chunks reach the muxer through the encoder's
 * callback, apart from that loop. Errors become a result instead of a rejection.
 */
import { errorText } from '../../bridge/error-text'
import { FrameFeed } from '../media/frame-feed'
import { openMediaInput } from '../media/media-input'
import { WorkerVideoEncoder } from '../media/worker-video-encoder'
import { defaultH264Codec } from './encoder-path'
import { ExportMuxer } from './export-muxer'
import { PictureEncoder } from './picture-encoder'

interface PassthroughRequest {
  /** Of an MP4 file that the page can fetch. */
  inputUrl: string
  /** From the start. */
  maxSeconds?: number
}

type PassthroughResult =
  | { ok: true; framesDecoded: number; framesEncoded: number; chunkCount: number; bytes: number[] }
  | { ok: false; error: string }

const FRAME_RATE = 30
/**
 * In frames: at 30 a second that is one every five seconds, so a run of default length has its
 * only key frame at the start.
 */
const KEY_FRAME_INTERVAL = 150
/** Pictures that wait in the decoder, and in the encoder. */
const QUEUE = 13

/** Lets a driver outside try the media chain of this page: a file is decoded, encoded again and written anew. */
export function registerPassthroughTestHook(): void {
  Object.assign(globalThis, { __wlPassthroughTest: passThrough })
}

async function passThrough({ inputUrl, maxSeconds = 5 }: PassthroughRequest): Promise<PassthroughResult> {
  // Each part adds its own ending once it exists, so a failure halfway ends just what was begun.
  const started: (() => void)[] = []
  try {
    const response = await fetch(inputUrl)
    if (!response.ok) throw new Error(`${inputUrl} answered ${response.status}`)
    const { input, video } = await openMediaInput(await response.blob())
    started.push(() => input.dispose())
    if (!video) throw new Error('This file has no video')
    const muxer = new ExportMuxer({ frameRate: FRAME_RATE }, 'none', 'buffer')
    started.push(() => muxer.destroy())
    await muxer.initialize()

    const width = (await video.getCodedWidth()) || 1280
    const height = (await video.getCodedHeight()) || 720
    let chunkCount = 0
    const encoder = new PictureEncoder({
      encoding: { config: await supportedConfig(width, height), keyFrameInterval: KEY_FRAME_INTERVAL, maxInside: QUEUE },
      take: (chunk, meta) => {
        chunkCount += 1
        return muxer.addVideoChunk(chunk, meta)
      },
    })
    started.push(() => encoder.close())
    const feed = new FrameFeed(video, { maxDecodeQueue: QUEUE, maxPendingFrames: QUEUE }, [{ startSec: 0, endSec: maxSeconds }])
    started.push(() => feed.stop())
    await feed.start()

    let frames = 0
    for (let next = await feed.take(); next; next = await feed.take()) {
      const { frame, timeSec } = next
      // The decoder works a little further than it was asked to.
      if (timeSec >= maxSeconds) {
        // Frames past the limit still have to be closed, as they hold decoder memory. The loop
        // goes on until the feed runs dry.
        frame.close()
        continue
      }
      // Times come from the count, not from the source: picture 2 starts at 66667 whatever its old
      // time was. A source with 60 frames a second therefore keeps all its frames and plays at
      // half speed.
      const picture = new VideoFrame(frame, { timestamp: Math.round((frames * 1e6) / FRAME_RATE), duration: Math.round(1e6 / FRAME_RATE) })
      frame.close()
      // The encoder closes the picture, even when it fails.
      await encoder.encode(picture, frames)
      frames += 1
    }
    // Waits until the muxer has taken the last chunk; only then may the picture track end and the
    // chunk count be read.
    await encoder.flush()
    muxer.endPicture()
    const file = await muxer.finalize()
    const bytes = file.mode === 'buffer' ? new Uint8Array(await file.blob.arrayBuffer()) : new Uint8Array()
    if (bytes.length === 0) throw new Error('muxer produced no buffer')
    return { ok: true, framesDecoded: frames, framesEncoded: frames, chunkCount, bytes: [...bytes] }
  } catch (error) {
    return { ok: false, error: errorText(error) }
  } finally {
    // Last begun, first ended: the feed stops before the encoder closes, and the input it reads
    // from goes last. This runs after success too.
    for (const end of started.reverse()) end()
  }
}

async function supportedConfig(width: number, height: number): Promise<VideoEncoderConfig> {
  // Hardware is asked first, and software only when that is refused.
  for (const hardwareAcceleration of ['prefer-hardware', 'prefer-software'] as const) {
    const config: VideoEncoderConfig = {
      codec: defaultH264Codec, width, height, bitrate: 5_000_000, framerate: FRAME_RATE, latencyMode: 'quality', bitrateMode: 'variable', hardwareAcceleration,
    }
    if ((await WorkerVideoEncoder.isConfigSupported(config)).supported) return config
  }
  throw new Error('no supported encoder config')
}
