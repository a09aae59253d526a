/*
 * Lets the user choose a picture file and stores it in the annotation as a data URL. The visible
 * button clicks a hidden file input, whose change event starts upload. That checks the type, reads
 * the file and tries to decode it, and only then edits the document; a failure on the way shows an
 * error and leaves the document as it was.
 */
import { UploadSimpleIcon } from '@phosphor-icons/react'
import { useRef } from 'react'
import { toast } from 'sonner'
import { setAnnotationContent } from '../model/annotation-edits'
import { loadAnnotationImage } from '../render/overlays/annotation-image'
import { useScopedTranslator } from '../shell/i18n'
import { readAsDataUrl } from '../shell/read-as-data-url'
import { Button } from '../shell/ui/button'
import type { AnnotationSettingsProps } from './annotation-settings'

const pictureTypes = ['image/jpeg', 'image/jpg', 'image/png', 'image/gif', 'image/webp']

export function AnnotationImageSettings({ annotation: { id, content }, onEdit }: AnnotationSettingsProps) {
  const t = useScopedTranslator('editor')
  const chooserRef = useRef<HTMLInputElement>(null)

  const upload = async (file: File) => {
    if (!pictureTypes.includes(file.type)) {
      toast.error(t('annotations.imageUploadError'), { description: t('annotations.imageUploadErrorDescription') })
      return
    }
    // A failed read is caught here instead of thrown, so the next check reports it together with a
    // picture that cannot be decoded.
    const url = await readAsDataUrl(file).catch(() => '')
    // One that nobody can decode would be an empty box in the video.
    if (!url || !(await loadAnnotationImage(url))) {
      toast.error(t('annotations.imageUploadFailed'), { description: t('annotations.imageUploadFailedDescription') })
      return
    }
    // Reading and decoding take time, so the annotation is looked up again in the document as it
    // is when the edit runs. If it has been deleted, the document is handed back unchanged.
    onEdit((document) => {
      // It may have become a text meanwhile.
      const isImage = document.annotationRegions.some((annotation) => annotation.id === id && annotation.type === 'image')
      return isImage ? setAnnotationContent(document, id, url) : { document }
    })
    toast.success(t('annotations.imageUploadSuccess'))
  }

  return (
    <>
      <input
        ref={chooserRef}
        type="file"
        hidden
        accept=".jpg,.jpeg,.png,.gif,.webp,image/*"
        onChange={({ target }) => {
          const file = target.files?.[0]
          // The same file can be chosen again.
          target.value = ''
          if (file) void upload(file)
        }}
      />
      <Button variant="outline" className="w-full shadow-none" onClick={() => chooserRef.current!.click()}>
        <UploadSimpleIcon size={16} />
        {t('annotations.uploadImage')}
      </Button>
      {content.startsWith('data:image') && (
        <img src={content} alt="Uploaded annotation" className="max-h-44 w-full rounded-lg bg-[conic-gradient(#0001_25%,#0000_0_50%,#0001_0_75%,#0000_0)] bg-size-[16px_16px] object-contain ring-1 ring-foreground/10" />
      )}
      <p className="text-xs text-muted-foreground">{t('annotations.supportedFormats')}</p>
    </>
  )
}
