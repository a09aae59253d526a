/*
 * Shows the chosen camera's picture, mirrored, in a rounded frame that the pointer can drag about.
 * One ref ties the frame to the drag, another the video to the preview.
 */
import { useEffect, useRef } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import { pageObjects } from '../../shell/page-objects'
import { useCameraPreview } from './use-camera-preview'
import { useDragWithinWindow } from './use-drag-within-window'

/** The camera as the user sees himself while recording; moved by dragging it. */
export function FloatingCamera({ deviceId }: { deviceId: string | undefined }) {
  const t = useScopedTranslator('launch')
  const frame = useRef<HTMLDivElement>(null)
  const startDrag = useDragWithinWindow(frame)
  const previewRef = useCameraPreview(deviceId)

  // Bound to mounting alone: another deviceId leaves the flag as it is, and whatever takes the
  // frame away also tells the host that no preview shows.
  useEffect(() => {
    pageObjects.appApi?.hudOverlaySetWebcamPreviewVisible(true)
    return () => pageObjects.appApi?.hudOverlaySetWebcamPreviewVisible(false)
  }, [])

  return (
    <div
      ref={frame}
      data-hud-piece
      title={t('recording.webcam')}
      onPointerDown={startDrag}
      className="fixed right-8 bottom-30 size-72 animate-fade-in cursor-grab overflow-hidden rounded-[40px] bg-muted shadow-high active:cursor-grabbing"
    >
      <video ref={previewRef} muted autoPlay playsInline className="size-full -scale-x-100 object-cover" />
    </div>
  )
}
