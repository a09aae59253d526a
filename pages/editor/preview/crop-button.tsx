/*
 * A toolbar button with a dialog around the crop editor. Changes go into the session's document
 * while the dialog is open, so cancelling has to put back the crop remembered at opening, whereas
 * "Done" just forgets it. Whether the dialog is open isn't stored but follows from comparing the
 * opening it began in with the session's current one.
 */
import { CropIcon } from '@phosphor-icons/react'
import { Dialog, Toolbar } from 'radix-ui'
import { useState } from 'react'
import { isCropped } from '../../model/crop-edits'
import type { CropRegion } from '../../model/framing'
import { useI18n } from '../../shell/i18n'
import { Button } from '../../shell/ui/button'
import { DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../shell/ui/dialog'
import { useEditor, useSession } from '../editor'
import { CropEditor } from './crop-editor'

/** Opens the recording's whole picture for cropping. The preview follows; only "Done" keeps the crop. */
export function CropButton() {
  const { session, transport } = useEditor()
  const { t } = useI18n()
  const cropRegion = useSession((state) => state.document.cropRegion)
  const openings = useSession((state) => state.openings)
  // Null while closed. The crop is the one to return to, taken before the editor changes anything.
  const [begun, setBegun] = useState<{ openings: number; crop: CropRegion } | null>(null)
  // Another recording closes it, and keeps its own crop.
  const isOpen = begun?.openings === openings
  // Without a video the dialog still opens, but with no editor in it.
  const video = transport.preview?.video

  const open = () => setBegun({ openings, crop: cropRegion })
  // Reached through Escape, a press outside and the like. "Done" doesn't pass here, since Radix
  // doesn't call `onOpenChange` when the `open` prop itself changes. The check keeps a crop begun
  // in opening 3 from being written into the recording of opening 4.
  const cancel = () => {
    if (isOpen) session.change({ cropRegion: begun.crop })
    setBegun(null)
  }
  return (
    <Dialog.Root open={isOpen} onOpenChange={(opens) => (opens ? open() : cancel())}>
      <Dialog.Trigger asChild>
        <Toolbar.Button asChild>
          <Button variant="ghost" size="sm">
            <span className="relative">
              <CropIcon size={16} />
              {isCropped(cropRegion) && <span data-testid="crop-dot" className="absolute -top-0.5 -right-0.5 size-1.5 rounded-full bg-accent ring-2 ring-background" />}
            </span>
            {t('settings.crop.title')}
          </Button>
        </Toolbar.Button>
      </Dialog.Trigger>
      <DialogContent className="max-w-[clamp(36rem,calc((100vh-17rem)*16/9+3rem),64rem)]">
        <DialogHeader>
          <DialogTitle>{t('settings.crop.title')}</DialogTitle>
          <DialogDescription>{t('settings.crop.instruction')}</DialogDescription>
        </DialogHeader>
        {video && <CropEditor video={video} cropRegion={cropRegion} onChange={(crop) => session.change({ cropRegion: crop })} />}
        <DialogFooter>
          <Button onClick={() => setBegun(null)}>{t('common.actions.done')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog.Root>
  )
}
