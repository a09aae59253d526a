/*
 * Paints key frames of the recording onto one canvas behind the clips. The hook opens a FilmFrames
 * once the preview is ready, and the effect then walks the clip segments tile by tile, turning a
 * tile's place into a source time and asking for the picture there. Both run in the background,
 * and their cleanups set a flag that has to be checked after an await.
 */
import { useEffect, useRef, useState } from 'react'
import type { ClipRegion } from '../../model/clip'
import { clipSourceTimeAt } from '../../model/clip-edits'
import { mapClipSegments } from '../../model/clip-map'
import { useEditor, useSession } from '../editor'
import { FilmFrames } from './film-frames'

/**
 * These mirror the clip blocks laid over the canvas: h-8, rounded-md and px-px. Change them
 * together, or pictures stick out of their blocks.
 */
const HEIGHT = 32
const CORNER = 6
const GAP = 1
/** The preview comes first: its opening and its playing aren't held up. */
const PATIENCE_MS = 400

const patience = () => new Promise((done) => setTimeout(done, PATIENCE_MS))

/** Pictures of the recording along its clips. */
export function Filmstrip({ clips, endMs, width }: { clips: readonly ClipRegion[]; endMs: number; width: number }) {
  const { transport } = useEditor()
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const frames = useFilmFrames()
  const videoSize = useSession((state) => state.videoSize)
  const ratio = videoSize ? videoSize.width / videoSize.height : 16 / 9

  useEffect(() => {
    if (!frames || !(endMs > 0) || !(width > 0)) return
    let isCurrent = true
    const canvas = canvasRef.current!
    const context = canvas.getContext('2d')!
    const scale = devicePixelRatio
    // Setting the size also clears the canvas, so a new run starts blank.
    canvas.width = Math.round(width * scale)
    canvas.height = HEIGHT * scale

    const draw = async () => {
      const tile = HEIGHT * ratio
      for (const segment of mapClipSegments(clips)) {
        const left = (segment.timelineStartMs / endMs) * width + GAP
        const right = (segment.timelineEndMs / endMs) * width - GAP
        for (let x = left; x < right; x += tile) {
          // Checked before a tile, so playing pauses the painting midway; cleanup ends the wait
          // too.
          while (isCurrent && transport.store.getState().isPlaying) await patience()
          // The middle is held to the clip's right edge, so a cut-off last tile doesn't ask for a
          // time beyond its clip.
          const middleMs = (Math.min(x + tile / 2, right) / width) * endMs
          const picture = await frames.at(clipSourceTimeAt(segment, middleMs) / 1000)
          // A later run may own the canvas by now.
          if (!isCurrent) return
          if (!picture) continue
          context.save()
          context.scale(scale, scale)
          context.beginPath()
          context.roundRect(left, 0, Math.max(0, right - left), HEIGHT, CORNER)
          context.clip()
          context.drawImage(picture, x, 0, tile, HEIGHT)
          context.restore()
        }
      }
    }
    // Without pictures the clips are plain.
    draw().catch(() => {})
    return () => {
      isCurrent = false
    }
  }, [frames, clips, endMs, width, ratio, transport])

  return <canvas ref={canvasRef} aria-hidden className="pointer-events-none absolute inset-0 size-full opacity-70" />
}

function useFilmFrames(): FilmFrames | null {
  const videoUrl = useSession((state) => state.videoUrl)
  const isReady = useSession((state) => state.isPreviewReady)
  const [opened, setOpened] = useState<{ url: string; frames: FilmFrames } | null>(null)

  useEffect(() => {
    if (!videoUrl || !isReady) return
    let isCurrent = true
    let frames: FilmFrames | null = null
    const open = async () => {
      await patience()
      if (!isCurrent) return
      frames = await FilmFrames.open(videoUrl, HEIGHT * devicePixelRatio)
      // If cleanup ran during the opening, it had no frames to dispose of, so they are released
      // here.
      if (isCurrent && frames) setOpened({ url: videoUrl, frames })
      else frames?.dispose()
    }
    open().catch(() => {})
    return () => {
      isCurrent = false
      frames?.dispose()
      setOpened(null)
    }
  }, [videoUrl, isReady])

  // After a change of video, the old frames are withheld even before the state is reset.
  return opened?.url === videoUrl ? opened.frames : null
}
