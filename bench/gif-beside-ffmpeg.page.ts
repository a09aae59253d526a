// The page's side of gif-beside-ffmpeg.ts.

import { GifExporter } from '../pages/export/gif-exporter'
import { SegmentedPictures } from '../pages/export/segments/segmented-pictures'
import { silentFilm } from '../pages/export/silent-film'
import { VideoExporter } from '../pages/export/video-exporter'
import { normalizeEditorState } from '../pages/model/normalize-editor-state'
import { sceneProjectOf } from '../pages/render/scene/project'

/**
 * Plain values only, since `gif-beside-ffmpeg.ts` hands this object from Node to the page.
 */
export interface Film {
  format: 'mp4' | 'gif'
  videoUrl: string
  width: number
  height: number
  frameRate: number
  state: object
  cursorTelemetry: object[]
}

/** The finished file as a data URL, and the seconds that it took. */
export async function makeFilm({ format, state, cursorTelemetry, ...film }: Film): Promise<{ seconds: number; file: string }> {
  // `state` may be partial, as normalising comes first: the benchmark passes just the cursor and
  // the zooms, or a bare look.
  const project = sceneProjectOf(normalizeEditorState(state), { cursorTelemetry: cursorTelemetry as never })
  // The size goes to the exporter and to the pictures from the same `film`, so the two cannot
  // differ.
  const config = { ...film, createPictures: () => new SegmentedPictures({ ...film, project }) }
  const startedMs = performance.now()
  // The MP4 is also what FFmpeg's GIF is made from and what both errors are measured against, so
  // its bit rate affects those figures too.
  const exporter = format === 'gif'
    ? new GifExporter({ ...config, loop: true })
    : new VideoExporter({ ...config, bitrate: 30_000_000, backendPreference: 'webcodecs', createAudio: () => silentFilm })
  const { blob, error } = await exporter.export()
  // Taken before the file is turned into text, which is only needed to hand it over.
  const seconds = (performance.now() - startedMs) / 1000
  if (!blob) throw new Error(error)
  // A Blob cannot be returned from the page to Node, but a string can. The caller decodes what
  // follows the first comma as base64.
  const file = await new Promise<string>((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.readAsDataURL(blob)
  })
  return { seconds, file }
}
