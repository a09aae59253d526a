import { paintProjectPicture, projectPictureSize } from '../../export/project-picture'
import type { VideoPlaybackHandle } from '../../render/preview/video-playback'
import { editedScene, frameRatio, telemetryInputs, telemetryOf } from './edited-scene'
import type { Transport } from '../transport/transport'
import type { EditorSession } from '../session/editor-session'

const { width: WIDTH, height: HEIGHT } = projectPictureSize
const MARGIN_COLOUR = '#111113'

interface Picture {
  image: CanvasImageSource
  width: number
  height: number
}

/** The frame under the playhead as it will look in the video, small, as a PNG data URL. Nothing when there is none. */
export async function takeProjectPicture(session: EditorSession, { preview }: Transport): Promise<string | undefined> {
  if (!preview?.video?.videoWidth) return undefined
  return inFrame((await finishedFrame(session, preview)) ?? plainFrame(preview.video))
}

/** Has the proportions of the finished video. */
async function finishedFrame(session: EditorSession, preview: VideoPlaybackHandle): Promise<Picture | null> {
  const { state } = session
  const { document, videoSize } = state
  const ratio = frameRatio(document, videoSize)
  const size = { width: Math.round(Math.min(WIDTH, HEIGHT * ratio)), height: Math.round(Math.min(HEIGHT, WIDTH / ratio)) }
  // A transition at the playhead would hide the recording: the film's first picture is black where it begins with a fade.
  const scene = editedScene({ ...document, clipTransitions: [] }, state, telemetryOf(telemetryInputs(state)))
  const image = await paintProjectPicture(scene, preview, size)
  return image && { image, ...size }
}

const plainFrame = (video: HTMLVideoElement): Picture => ({ image: video, width: video.videoWidth, height: video.videoHeight })

/** Whole and in the middle; a narrow video gets margins. */
function inFrame({ image, width, height }: Picture): string | undefined {
  const canvas = document.createElement('canvas')
  canvas.width = WIDTH
  canvas.height = HEIGHT
  const context = canvas.getContext('2d')
  if (!context) return undefined
  context.imageSmoothingQuality = 'high'
  context.fillStyle = MARGIN_COLOUR
  context.fillRect(0, 0, WIDTH, HEIGHT)
  const scale = Math.min(WIDTH / width, HEIGHT / height)
  const [drawnWidth, drawnHeight] = [Math.round(width * scale), Math.round(height * scale)]
  context.drawImage(image, Math.round((WIDTH - drawnWidth) / 2), Math.round((HEIGHT - drawnHeight) / 2), drawnWidth, drawnHeight)
  return canvas.toDataURL('image/png')
}
