// Decodes a video and encodes it again in one worker, with nothing drawn: what every way to draw a film is measured against.

import { BufferTarget, EncodedPacket, EncodedVideoPacketSource, Mp4OutputFormat, Output } from 'mediabunny'
import { FrameFeed } from '../pages/media/frame-feed'
import { openMediaInput } from '../pages/media/media-input'

self.onmessage = async ({ data: { videoUrl, config, keyFrameInterval } }: MessageEvent<{ videoUrl: string; config: VideoEncoderConfig; keyFrameInterval: number }>) => {
  const { video } = await openMediaInput(videoUrl)
  const output = new Output({ format: new Mp4OutputFormat({ fastStart: false }), target: new BufferTarget() })
  const track = new EncodedVideoPacketSource('avc')
  output.addVideoTrack(track)
  await output.start()
  let adding = Promise.resolve()
  const encoder = new VideoEncoder({
    // The encoder does not wait for its callback, so each packet is chained behind the one before:
    // they are added one at a time and in order.
    output: (chunk, meta) => void (adding = adding.then(() => track.add(EncodedPacket.fromEncodedChunk(chunk), meta))),
    error: (error) => console.error(error),
  })
  encoder.configure(config)
  const feed = new FrameFeed(video!, { maxDecodeQueue: 8, maxPendingFrames: 8 })
  await feed.start()
  let frames = 0
  for (let next = await feed.take(); next; next = await feed.take()) {
    // Holds back while four or more frames wait in the encoder, so that they do not pile up there.
    while (encoder.encodeQueueSize >= 4) await new Promise((resolve) => encoder.addEventListener('dequeue', resolve, { once: true }))
    encoder.encode(next.frame, { keyFrame: frames++ % keyFrameInterval === 0 })
    // Gives the frame's memory back at once; the encoder holds its own reference to what it still
    // needs.
    next.frame.close()
  }
  // The order matters: flush brings out the last chunks, which lengthen the chain, and the file
  // can be finalized only once that chain is done.
  await encoder.flush()
  await adding
  await output.finalize()
  self.postMessage({ frames })
}
