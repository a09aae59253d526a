// Phones store their videos as the sensor sees them and say how to turn them. The platform's types don't know this yet.

interface VideoFrame {
  /** Degrees clockwise, in quarters, by which the stored picture is turned to be seen. Display sizes are those afterwards. */
  readonly rotation?: number
}

interface VideoFrameBufferInit {
  rotation?: number
}

interface VideoDecoderConfig {
  rotation?: number
}
