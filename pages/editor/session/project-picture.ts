/*
 * Composes the edited scene at the playhead into a small still, with fallbacks that need less and
 * less to work. A composed frame comes first, then whatever the preview canvas shows, then the
 * bare video frame. Each goes through the same fitting step onto one canvas, and without a drawn
 * image the caller gets undefined.
 */
import { FrameCompositor } from '../../render/paint/frame-compositor'
import { editedScene, frameRatio, telemetryInputs, telemetryOf } from '../preview/edited-scene'
import type { Transport } from '../transport/transport'
import type { EditorSession } from './editor-session'

const WIDTH = 320
const HEIGHT = 180
const MARGIN_COLOUR = '#111113'
/** Camera and cursor carry their movement along; this much of it leads up to the picture. */
const LEAD_MS = 2000
const STEP_MS = 1000 / 30

/** The frame under the playhead as it will look in the video, small, as a PNG data URL. Nothing when there is none. */
export async function takeProjectPicture(session: EditorSession, { preview, store }: Transport): Promise<string | undefined> {
  if (!preview) return undefined
  const canvas = document.createElement('canvas')
  canvas.width = WIDTH
  canvas.height = HEIGHT
  const context = canvas.getContext('2d')
  if (!context) return undefined
  context.imageSmoothingQuality = 'high'
  context.fillStyle = MARGIN_COLOUR
  context.fillRect(0, 0, WIDTH, HEIGHT)

  const { video } = preview
  // A failed composition counts as not drawn. It touches this canvas only in its last step, so the
  // fallback starts on clean margins.
  const drawn =
    (video?.videoWidth && (await drawComposed(context, video, session, store.getState().sourceMs).catch(() => false))) ||
    drawFitted(context, preview.canvas, preview.canvas) ||
    drawFitted(context, video, video && { width: video.videoWidth, height: video.videoHeight })
  return drawn ? canvas.toDataURL('image/png') : undefined
}

async function drawComposed(context: CanvasRenderingContext2D, video: HTMLVideoElement, session: EditorSession, timeMs: number): Promise<boolean> {
  // VideoFrame counts in microseconds, so 1500 ms becomes 1500000.
  const picture = new VideoFrame(video, { timestamp: Math.max(0, Math.round(timeMs * 1000)) })
  try {
    const size = { width: video.videoWidth, height: video.videoHeight }
    const { document, showCursorOverride } = session.state
    const ratio = frameRatio(document, size)
    // The largest size of the scene's ratio that fits: a ratio of 1 gives 180 by 180, 16:9 gives
    // 320 by 180.
    const canvas = { width: Math.round(Math.min(WIDTH, HEIGHT * ratio)), height: Math.round(Math.min(HEIGHT, WIDTH / ratio)) }
    const project = editedScene(document, showCursorOverride, telemetryOf(telemetryInputs(session.state)))
    const compositor = await FrameCompositor.create({ project, canvas, video: size })
    try {
      // Runs up to about 60 steps without rendering; near the start there are fewer, as time never
      // goes below 0.
      for (let time = Math.max(0, timeMs - LEAD_MS); time < timeMs; time += STEP_MS) compositor.advance({ timeMs: time })
      await compositor.render(picture, { timeMs })
      return drawFitted(context, compositor.canvas, canvas)
    } finally {
      compositor.destroy()
    }
  } finally {
    // A VideoFrame holds its media memory until closed, so this runs on failure too.
    picture.close()
  }
}

/**
 * Centres the image without cropping: 1080 by 1920 scales by 0.09375 to 101 by 180, drawn from x
 * 110. Empty sizes answer false, which also avoids dividing by zero.
 */
function drawFitted(context: CanvasRenderingContext2D, image: CanvasImageSource | null, size: { width: number; height: number } | null): boolean {
  if (!image || !size || !(size.width > 0 && size.height > 0)) return false
  const scale = Math.min(WIDTH / size.width, HEIGHT / size.height)
  const width = Math.round(size.width * scale)
  const height = Math.round(size.height * scale)
  context.drawImage(image, Math.round((WIDTH - width) / 2), Math.round((HEIGHT - height) / 2), width, height)
  return true
}
