import { Button } from '../shell/ui/button'
import { ReportLayer } from './report-layer'

interface ScreenshotAnnotatorProps {
  /** Data URL. */
  imageSrc: string
  /** Takes the marked picture as a JPEG data URL. */
  onSave: (image: string) => void
  onCancel: () => void
}

/** Over everything else: pen and circles on one picture. Escape belongs to the sheet, which then calls it off. */
export function ScreenshotAnnotator({ imageSrc, onCancel }: ScreenshotAnnotatorProps) {
  return (
    <ReportLayer>
      <div className="fixed inset-0 grid place-items-center bg-black/90">
        <img src={imageSrc} alt="" className="max-h-[calc(100vh-140px)] max-w-full" />
        <Button onClick={onCancel}>Cancel</Button>
      </div>
    </ReportLayer>
  )
}
