/*
 * Answers each request of the page with exactly one reply, either what was missing or an error. A
 * request with a size sets up the painter and has to come first; the others paint, capture the
 * result and write it to the track.
 */
import { errorText } from '../../../bridge/error-text'
import { PlanesPainter } from '../processor/planes-painter'
import type { PaintedFrame, TrackReply, TrackRequest } from './scene-track-protocol'

const port = self as unknown as {
  onmessage: ((event: MessageEvent<TrackRequest>) => void) | null
  postMessage(reply: TrackReply): void
}

let painter: PlanesPainter | null = null
let track: WritableStreamDefaultWriter<VideoFrame> | null = null

port.onmessage = ({ data }) => {
  answer(data).then((missing) => port.postMessage({ missing }), (error) => port.postMessage({ error: errorText(error) }))
}

async function answer(request: TrackRequest): Promise<string[]> {
  if ('size' in request) {
    // The stream comes with the first request only, and its writer outlasts every later painter.
    track ??= request.writable!.getWriter()
    painter = await PlanesPainter.create(request.size, request.colorSpace)
    return []
  }
  const missing = request.paint ? await paint(request.paint) : []
  // When something is missing nothing is written, so the track keeps its last picture. Without a
  // new painting, the one before is captured again under another time.
  if (missing.length === 0) await track!.write(painter!.capture(request.timestampUs, 0))
  return missing
}

async function paint({ prepared, pictures: { recording, wallpaper } }: PaintedFrame): Promise<string[]> {
  try {
    return await painter!.paint(prepared, { recording, films: { wallpaper } })
  } finally {
    // These are the worker's own clones, and they hold their memory until closed, even when
    // painting fails.
    recording.close()
    wallpaper?.close()
  }
}
