/*
 * Edits a text annotation: its words, font, size, emphasis, alignment and colours. The words go
 * through setAnnotationContent, while everything about their look goes through change as a partial
 * style. Writing can also ask for the keyboard from outside: an effect checks after each render
 * whether this annotation is meant, focuses the field and reports back through onBegin. The list
 * of custom fonts is the only state kept here, and it is read again after a font is added.
 */
import {
  TextAlignCenterIcon, TextAlignLeftIcon, TextAlignRightIcon, TextBIcon, TextItalicIcon, TextUnderlineIcon,
} from '@phosphor-icons/react'
import { useEffect, useId, useRef, useState } from 'react'
import type { AnnotationStyle } from '../model/annotation'
import { setAnnotationContent, setAnnotationStyle } from '../model/annotation-edits'
import { readCustomFonts } from '../shell/custom-fonts'
import { useScopedTranslator } from '../shell/i18n'
import { Button } from '../shell/ui/button'
import { Label, Textarea } from '../shell/ui/fields'
import { Select } from '../shell/ui/select'
import { Tip } from '../shell/ui/tip'
import { AddFontDialog } from './add-font-dialog'
import { annotationFontSizes, annotationFontStacks, annotationSwatchColors, type AnnotationSettingsProps } from './annotation-settings'
import { ChoiceGrid, PictureChoice } from './choice-grid'
import { ColorPopover } from './color-popover'
import { ColorButton } from './color-button'

/**
 * Each entry holds the stored textAlign value, the name of its translation and its icon.
 */
const alignments = [['left', 'alignLeft', TextAlignLeftIcon], ['center', 'alignCenter', TextAlignCenterIcon], ['right', 'alignRight', TextAlignRightIcon]] as const

const captionLook = 'text-xs font-medium text-muted-foreground'

export function AnnotationTextSettings({ annotation, onEdit, writing }: AnnotationSettingsProps) {
  const t = useScopedTranslator('editor')
  const textId = useId()
  // The function itself is passed, not its result, so React calls it for the first render only.
  const [customFonts, setCustomFonts] = useState(readCustomFonts)
  // The words may be in either of two fields: the textarea shows textContent and turns to content
  // when that is empty.
  const { id, content, textContent, style } = annotation
  const field = useRef<HTMLTextAreaElement>(null)
  // There is no dependency list on purpose: the request may arrive while this panel is already
  // open, so every render has to look. The check below and the call of onBegin keep the field from
  // being focused again and again.
  useEffect(() => {
    const { text, onBegin } = writing
    // With no request, the id is undefined and differs from this one, so that case leaves here
    // too. A text that was merely clicked does not take the keyboard yet.
    if (text?.id !== id || text.isOnlyClicked) return
    // Without preventScroll the browser would scroll the panel to bring the field into view.
    field.current!.focus({ preventScroll: true })
    // Selecting everything makes the typed letters replace the old words: with 'Title' in the
    // field and 'a' typed, 'a' is left. The insertion fires an input event, so it reaches the
    // document through onChange like ordinary typing.
    field.current!.select()
    // Reported only once the field has the focus. The text was taken out of writing beforehand, so
    // the microtask below still has its letters if the request is dropped now.
    onBegin()
    // As if it had been typed here, so that Ctrl+Z in the field leads back to the former words. React takes no input in the middle of an effect.
    if (text.typed) queueMicrotask(() => document.execCommand('insertText', false, text.typed))
  })
  // Only the changed keys are handed on; this component does not merge them with the rest of the
  // style.
  const change = (part: Partial<AnnotationStyle>) => onEdit((document) => setAnnotationStyle(document, id, part))
  // 'transparent' stands for no background. The picker then starts at black, while its button says
  // that there is none.
  const hasBackground = style.backgroundColor !== 'transparent'
  // Each entry holds a translation name, an icon, whether it is on, and the style that a click
  // applies, which is the opposite of the present one: while fontWeight is 'bold', the click sends
  // 'normal'.
  const toggles = [
    ['toggleBold', TextBIcon, style.fontWeight === 'bold', { fontWeight: style.fontWeight === 'bold' ? 'normal' : 'bold' }],
    ['toggleItalic', TextItalicIcon, style.fontStyle === 'italic', { fontStyle: style.fontStyle === 'italic' ? 'normal' : 'italic' }],
    ['toggleUnderline', TextUnderlineIcon, style.textDecoration === 'underline', { textDecoration: style.textDecoration === 'underline' ? 'none' : 'underline' }],
  ] as const

  // Escape leaves the field, except during composition with an input method, where the key belongs
  // to that. Custom font names go through CSS.escape because they may hold spaces or other
  // characters that CSS would misread, and only the first of them carries the heading. The size
  // list works with strings, so '24' is parsed back to 24 before it is stored.
  return (
    <>
      <div className="grid gap-1.5">
        <Label htmlFor={textId} className={captionLook}>{t('annotations.textContent')}</Label>
        <Textarea
          id={textId}
          ref={field}
          data-note-text
          rows={5}
          dir="auto"
          value={textContent || content}
          placeholder={t('annotations.textPlaceholder')}
          onChange={({ target: { value } }) => onEdit((document) => setAnnotationContent(document, id, value))}
          onKeyDown={({ key, nativeEvent, currentTarget }) => key === 'Escape' && !nativeEvent.isComposing && currentTarget.blur()}
        />
      </div>
      <div className="grid grid-cols-[1fr_6rem] gap-x-2 gap-y-1.5">
        <span className={captionLook}>{t('annotations.fontStyle')}</span>
        <span className={captionLook}>{t('annotations.size')}</span>
        <Select
          label={t('annotations.fontStyle')}
          value={style.fontFamily}
          placeholder={t('annotations.selectStyle')}
          options={[
            ...annotationFontStacks.map(([name, value]) => ({ value: value as string, label: t(`fontStyles.${name}`), style: { fontFamily: value } })),
            ...customFonts.map(({ name, fontFamily }, index) => ({
              value: fontFamily,
              label: name,
              style: { fontFamily: `${CSS.escape(fontFamily)}, sans-serif` },
              heading: index === 0 ? t('annotations.customFonts') : undefined,
            })),
          ]}
          onChange={(fontFamily) => change({ fontFamily })}
        />
        <Select
          label={t('annotations.size')}
          value={String(style.fontSize)}
          placeholder={`${style.fontSize}px`}
          options={annotationFontSizes.map((size) => ({ value: String(size), label: `${size}px` }))}
          onChange={(size) => change({ fontSize: Number.parseInt(size, 10) })}
        />
      </div>
      <AddFontDialog
        onFontAdded={({ fontFamily }) => {
          // The list is read again first, so that the new font is among the options when it
          // becomes the chosen one.
          setCustomFonts(readCustomFonts())
          // Adding a font also applies it to this annotation.
          change({ fontFamily })
        }}
      />
      <div className="grid grid-cols-2 gap-3">
        <div className="grid grid-cols-3 gap-1.5">
          {toggles.map(([name, Icon, isOn, part]) => (
            <Tip key={name} text={t(`annotations.${name}`)}>
              <Button
                variant="ghost"
                aria-label={t(`annotations.${name}`)}
                aria-pressed={isOn}
                className="h-8 bg-muted px-0 aria-pressed:bg-accent aria-pressed:text-accent-foreground"
                onClick={() => change(part)}
              >
                <Icon size={16} weight="bold" />
              </Button>
            </Tip>
          ))}
        </div>
        <ChoiceGrid label={t('annotations.alignment')} columns={3} value={style.textAlign}>
          {alignments.map(([textAlign, name, Icon]) => (
            <Tip key={textAlign} text={t(`annotations.${name}`)}>
              <PictureChoice value={textAlign} aria-label={t(`annotations.${name}`)} className="grid h-8 place-items-center rounded-lg" onClick={() => change({ textAlign })}>
                <Icon size={16} />
              </PictureChoice>
            </Tip>
          ))}
        </ChoiceGrid>
      </div>
      <ColorPopover
        label={t('annotations.textColor')}
        color={style.color}
        swatches={annotationSwatchColors}
        onChange={(color) => change({ color })}
        trigger={<ColorButton label={t('annotations.textColor')} color={style.color} text={style.color} />}
      />
      <ColorPopover
        label={t('annotations.background')}
        color={hasBackground ? style.backgroundColor : '#000000'}
        swatches={annotationSwatchColors}
        onChange={(backgroundColor) => change({ backgroundColor })}
        trigger={<ColorButton label={t('annotations.background')} color={style.backgroundColor} text={hasBackground ? t('annotations.color') : t('annotations.none')} />}
      >
        <Button variant="outline" size="sm" className="shadow-none" onClick={() => change({ backgroundColor: 'transparent' })}>
          {t('annotations.clearBackground')}
        </Button>
      </ColorPopover>
    </>
  )
}
