/*
 * Offers a button that opens a dialog, where a font is added by its stylesheet's address and a
 * name to show. `AddFontDialog` holds only whether it is open, and `AddFontForm` holds the fields
 * and does the adding. A submit is checked field by field, then waits for `addCustomFont`. On
 * success the new font goes to the caller and the dialog closes, while a failure leaves it open
 * with the input kept.
 */
import { PlusIcon } from '@phosphor-icons/react'
import { Dialog } from 'radix-ui'
import { useId, useState } from 'react'
import { toast } from 'sonner'
import { errorText } from '../../bridge/error-text'
import { addCustomFont, DuplicateFontError, isWebFontImportUrl, webFontFamilyFromUrl, type CustomFont } from '../shell/custom-fonts'
import { useScopedTranslator } from '../shell/i18n'
import { Button } from '../shell/ui/button'
import { DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../shell/ui/dialog'
import { Input, Label } from '../shell/ui/fields'

export interface AddFontDialogProps {
  onFontAdded?: (font: CustomFont) => void
}

/** Adds a font of the web-font service by its stylesheet's address. */
export function AddFontDialog({ onFontAdded }: AddFontDialogProps) {
  const t = useScopedTranslator('dialogs')
  const [isOpen, setIsOpen] = useState(false)
  return (
    <Dialog.Root open={isOpen} onOpenChange={setIsOpen}>
      <Dialog.Trigger asChild>
        <Button variant="outline" className="w-full shadow-none">
          <PlusIcon size={15} />
          {t('addFont.title')}
        </Button>
      </Dialog.Trigger>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>{t('addFont.heading')}</DialogTitle>
          <DialogDescription>{t('addFont.description')}</DialogDescription>
        </DialogHeader>
        {/* Goes with the dialog, so that each opening starts empty. */}
        <AddFontForm
          onFontAdded={(font) => {
            // The caller may leave the callback out, but the form gets this wrapper in any case,
            // as closing depends on it.
            onFontAdded?.(font)
            setIsOpen(false)
          }}
        />
      </DialogContent>
    </Dialog.Root>
  )
}

/**
 * An address that is not valid yet, or names no family, gives an empty string, the same as an
 * untouched name field.
 */
const familyIn = (url: string) => (isWebFontImportUrl(url.trim()) && webFontFamilyFromUrl(url.trim())) || ''

function AddFontForm({ onFontAdded }: Required<AddFontDialogProps>) {
  const t = useScopedTranslator('dialogs')
  const [url, setUrl] = useState('')
  const [name, setName] = useState('')
  const [isAdding, setIsAdding] = useState(false)
  const urlId = useId()
  const nameId = useId()

  const takeUrl = (value: string) => {
    // `url` keeps its old value until the next render, which the next check relies on. A name
    // equal to the old address's family was filled in here and may follow the new one, while a
    // name the user typed stays.
    setUrl(value)
    // Typed by hand, the family comes letter by letter.
    if (name === '' || name === familyIn(url)) setName(familyIn(value))
  }

  const add = async () => {
    const importUrl = url.trim()
    const fontName = name.trim()
    // The checks stop at the first problem, so one message appears at a time, and an empty field
    // is not called invalid.
    if (!importUrl) return toast.error(t('addFont.enterUrl'))
    if (!isWebFontImportUrl(importUrl)) return toast.error(t('addFont.invalidUrl'))
    if (!fontName) return toast.error(t('addFont.enterName'))
    // The family comes from the address, not from the name field: the user's name is for display
    // and may differ from it.
    const fontFamily = webFontFamilyFromUrl(importUrl)
    if (!fontFamily) return toast.error(t('addFont.extractFailed'))
    // Set after the checks, so input that was turned down never locks the button.
    setIsAdding(true)
    // 'Open Sans' gives 'open-sans-' and the time in milliseconds, so a name used again later
    // still gets a new id.
    const font = { id: `${fontName.toLowerCase().replace(/\s+/g, '-')}-${Date.now()}`, name: fontName, fontFamily, importUrl }
    try {
      await addCustomFont(font)
      toast.success(t('addFont.addSuccess', undefined, { name: fontName }))
      onFontAdded(font)
    } catch (error) {
      // A duplicate is known by its class, a timeout only by the word in its text. Anything else
      // is reported as a failed load.
      const reason = error instanceof DuplicateFontError ? 'alreadyAdded' : errorText(error).includes('timeout') ? 'loadTimeout' : 'loadFailed'
      toast.error(t('addFont.addFailed'), { description: t(`addFont.${reason}`) })
    } finally {
      // Runs after a failure too, so that the user can correct the input and try again.
      setIsAdding(false)
    }
    // The checks return what `toast.error` gives, so this path returns explicitly as well. The
    // caller ignores the result.
    return undefined
  }

  return (
    <form
      className="grid gap-4"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        void add()
      }}
    >
      <div className="grid gap-1.5">
        <Label htmlFor={urlId}>{t('addFont.urlLabel')}</Label>
        <Input id={urlId} value={url} placeholder={t('addFont.urlPlaceholder')} onChange={({ target }) => takeUrl(target.value)} />
        <p className="text-xs text-muted-foreground">{t('addFont.urlHelp')}</p>
      </div>
      <div className="grid gap-1.5">
        <Label htmlFor={nameId}>{t('addFont.nameLabel')}</Label>
        <Input id={nameId} value={name} placeholder={t('addFont.namePlaceholder')} onChange={({ target }) => setName(target.value)} />
        <p className="text-xs text-muted-foreground">{t('addFont.nameHelp')}</p>
      </div>
      <DialogFooter>
        <Dialog.Close asChild>
          <Button type="button" variant="outline">{t('addFont.cancel')}</Button>
        </Dialog.Close>
        <Button type="submit" disabled={isAdding}>{isAdding ? t('addFont.adding') : t('addFont.addFont')}</Button>
      </DialogFooter>
    </form>
  )
}
