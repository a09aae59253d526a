/** The page side of the scene pictures: draws frames of a project as the application does, without the application. */
import { createRoot, type Root } from 'react-dom/client'
import './page.css'
import type { AvatarOverlay } from '../../../pages/model/bubble'
import type { CursorTelemetrySample } from '../../../pages/model/cursor'
import { normalizeEditorState } from '../../../pages/model/normalize-editor-state'
import { ForwardFrameSource } from '../../../pages/media/forward-frame-source'
import { paintProjectPicture } from '../../../pages/export/project-picture'
import { VideoExporter } from '../../../pages/export/video-exporter'
import { extensionHost } from '../../../pages/extensions/extension-host'
import { VideoPlayback, type VideoPlaybackHandle, type VideoPlaybackProps } from '../../../pages/render/preview/video-playback'
import { ModernFrameRenderer } from '../../../pages/export/modern-frame-renderer'
import { PagePictures } from '../../../pages/export/page-pictures'
import type { RenderBackend } from '../../../pages/render/graphics-card/renderer-start'
import { destroyQuietly, startRenderer } from '../../../pages/render/graphics-card/renderer-start'
import type { Size } from '../../../pages/render/scene/layout'
import { sceneProjectOf } from '../../../pages/render/scene/project'
import type { SceneFrame } from '../../../pages/render/scene/scene'
import { numberSquares } from './number-squares'
import { silentFilm } from '../../../pages/export/silent-film'

/** More between two frames counts as a jump. */
const LONGEST_STEP_MS = 1000

export interface StillRequest {
  videoUrl: string
  /** An editor's state, or the parts of it that differ from the defaults. */
  state: unknown
  cursorTelemetry: CursorTelemetrySample[]
  avatar?: AvatarOverlay
  width: number
  height: number
  /** Source times to draw, in milliseconds. */
  timesMs: number[]
  /** Draws with these alone. */
  backends?: RenderBackend[]
}

/** Frames of the export, as it draws them, with every pixel's own colour. */
async function renderStills(request: StillRequest): Promise<string[]> {
  const { width, height, backends } = request
  if (backends) destroyQuietly((await startRenderer(backends, { width, height }, 'Nothing draws here.')).renderer)
  const frames = new ForwardFrameSource()
  const project = sceneProjectOf(normalizeEditorState(request.state), request)
  const renderer = new ModernFrameRenderer({ width, height, project, preferredRenderBackend: backends?.[0], isPicture: true })
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  try {
    await renderer.initialize(await frames.initialize(request.videoUrl))
    const pictures: string[] = []
    let drawnMs = -1
    for (const timeMs of [...request.timesMs].sort((a, b) => a - b)) {
      // On its way there, as camera and cursor go on from where they were.
      do {
        drawnMs = Math.min(drawnMs + LONGEST_STEP_MS, timeMs)
        const picture = await frames.getFrameAtTime(drawnMs / 1000)
        if (!picture) throw new Error(`The recording has no picture at ${drawnMs} ms`)
        await renderer.renderFrame(picture, { sourceMs: drawnMs, outputMs: drawnMs })
        picture.close()
      } while (drawnMs < timeMs)
      const drawn = renderer.capture(0, 0)
      canvas.getContext('2d')!.drawImage(drawn, 0, 0)
      drawn.close()
      pictures.push(canvas.toDataURL('image/png'))
    }
    return pictures
  } finally {
    renderer.destroy()
    await frames.destroy()
  }
}

/** Frames of the finished MP4, as a player shows them. */
async function renderFilm(request: StillRequest): Promise<string[]> {
  const { width, height, videoUrl } = request
  const project = sceneProjectOf(normalizeEditorState(request.state), request)
  const { blob, error } = await new VideoExporter({
    videoUrl, width, height, frameRate: 30, bitrate: 20_000_000, backendPreference: 'webcodecs',
    trimRegions: [{ startMs: Math.max(...request.timesMs) + 100, endMs: Infinity }],
    createPictures: () => new PagePictures(new ModernFrameRenderer({ width, height, project })),
    createAudio: () => silentFilm,
  }).export()
  if (!blob) throw new Error(error)
  const film = URL.createObjectURL(blob)
  const frames = new ForwardFrameSource()
  try {
    await frames.initialize(film)
    const pictures: string[] = []
    for (const timeMs of request.timesMs) {
      const picture = (await frames.getFrameAtTime(timeMs / 1000))!
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      canvas.getContext('2d')!.drawImage(picture, 0, 0)
      picture.close()
      pictures.push(canvas.toDataURL('image/png'))
    }
    return pictures
  } finally {
    await frames.destroy()
    URL.revokeObjectURL(film)
  }
}

export interface PreviewRequest {
  videoUrl: string
  state: unknown
  cursorTelemetry: CursorTelemetrySample[]
  avatar?: AvatarOverlay
  width: number
  props?: Partial<Omit<VideoPlaybackProps, 'project' | 'videoPath' | 'ref'>>
  /** Reads the numbers off a test video's pictures. */
  readNumbers?: boolean
}

/** What the mounted preview has told, newest last. */
interface PreviewLog {
  times: number[]
  playing: boolean[]
  errors: string[]
  ready: boolean
  durationSec: number
  focus: { id: string; cx: number; cy: number } | null
  /** Every drawn frame, with the number that its picture carries. */
  frames: { timeMs: number; number: number; scale: number; atMs: number }[]
}

const reader = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!

/** The number in a drawn picture of a test video. */
function readNumber({ layout, camera }: SceneFrame): number {
  const shown = window.scenePictures.preview!.picture!
  // A video plays on while its squares are read, and the bits of two numbers would make a third.
  const picture = new VideoFrame(shown, { timestamp: 0 })
  const { maskRect, stageSize } = layout
  const pixels = picture.displayWidth / stageSize.width
  const number = numberSquares().reduce((number, { x, y }, bit) => {
    const at = (place: number, start: number, length: number, shift: number) => ((start + place * length) * camera.scale + shift) * pixels
    reader.drawImage(picture, -at(x, maskRect.x, maskRect.width, camera.x), -at(y, maskRect.y, maskRect.height, camera.y))
    return number + (reader.getImageData(0, 0, 1, 1).data[0]! > 128 ? 2 ** bit : 0)
  }, 0)
  picture.close()
  return number
}

let root: Root | null = null
let mounts = 0

/** Shows the live preview; the handle and the log then stand in `scenePictures`. */
function mountPreview(request: PreviewRequest): void {
  const log: PreviewLog = { times: [], playing: [], errors: [], ready: false, durationSec: 0, focus: null, frames: [] }
  const state = normalizeEditorState(request.state)
  const project = sceneProjectOf(state, request)
  window.scenePictures.log = log
  window.scenePictures.projectPicture = async (size) =>
    (await paintProjectPicture(project, window.scenePictures.preview!, size))?.toDataURL('image/png') ?? ''
  document.getElementById('preview')!.style.width = `${request.width}px`
  root ??= createRoot(document.getElementById('preview')!)
  root.render(
    <VideoPlayback
      key={mounts++}
      ref={(handle) => {
        window.scenePictures.preview = handle
      }}
      videoPath={request.videoUrl}
      project={project}
      aspectRatio={state.aspectRatio}
      onTimeUpdate={(seconds) => log.times.push(seconds)}
      onPlayStateChange={(playing) => log.playing.push(playing)}
      onPreviewReadyChange={(ready) => (log.ready = ready)}
      onDurationChange={(seconds) => (log.durationSec = seconds)}
      onZoomFocusChange={(id, focus) => (log.focus = { id, ...focus })}
      onError={(message) => log.errors.push(message)}
      onFrame={(frame) =>
        log.frames.push({
          timeMs: frame.timeMs,
          scale: frame.camera.scale,
          number: request.readNumbers ? readNumber(frame) : -1,
          atMs: performance.now(),
        })
      }
      {...request.props}
    />,
  )
}

/** Lets an extension bring a frame of one colour, its screen a tenth smaller on every side. */
function contributeFrame(id: string, color: string): void {
  extensionHost.frames.splice(0, Infinity, {
    id,
    extensionId: 'frames',
    label: id,
    filePath: '',
    thumbnailPath: '',
    screenInsets: { top: 0.1, right: 0.1, bottom: 0.1, left: 0.1 },
    draw(context, width, height) {
      context.fillStyle = color
      context.fillRect(0, 0, width, height)
      context.clearRect(width * 0.1, height * 0.1, width * 0.8, height * 0.8)
    },
  })
}

declare global {
  interface Window {
    scenePictures: {
      contributeFrame: typeof contributeFrame
      renderStills: typeof renderStills
      renderFilm: typeof renderFilm
      mountPreview: typeof mountPreview
      /** The picture that the mounted preview's project would be stored with. */
      projectPicture?: (size: Size) => Promise<string>
      preview?: VideoPlaybackHandle | null
      log?: PreviewLog
    }
  }
}

window.scenePictures = { renderStills, renderFilm, mountPreview, contributeFrame }
document.body.dataset.ready = 'true'
