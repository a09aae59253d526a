/*
 * Opens a popover in which a colour is chosen by swatch or typed as a hex code. The parent owns
 * the colour; only the unfinished text is kept here, as a draft that hides the real value in the
 * field. Opening or closing drops the draft, and so does leaving the field, which brings the real
 * colour back after an incomplete entry.
 */
import { Popover } from 'radix-ui'
import { useState, type ReactNode } from 'react'
import { hasLeft } from '../shell/has-left'
import { useScopedTranslator } from '../shell/i18n'
import { Input } from '../shell/ui/fields'
import { PopoverContent } from '../shell/ui/popover'
import { isHexColor } from './backgrounds'
import { ChoiceGrid } from './choice-grid'
import { Tile } from './color-swatches'

export interface ColorPopoverProps {
  label: string
  /** Where the picker begins. */
  color: string
  swatches: readonly string[]
  onChange: (color: string) => void
  /** What opens it: one button. */
  trigger: ReactNode
  /** Below the swatches. */
  children?: ReactNode
}

/** Any colour, by a swatch or by its hex code. */
export function ColorPopover({ label, color, swatches, onChange, trigger, children }: ColorPopoverProps) {
  const t = useScopedTranslator('editor')
  /** What is being typed, until it is a colour. */
  const [draft, setDraft] = useState<string | null>(null)
  // Compared with the swatches as they stand, so those must be written in upper case to show as
  // chosen.
  const chosen = color.toUpperCase()
  return (
    <Popover.Root onOpenChange={() => setDraft(null)}>
      <Popover.Trigger asChild>{trigger}</Popover.Trigger>
      <PopoverContent aria-label={label} align="start" className="grid w-64 gap-3 p-3">
        <div className="grid h-20 place-items-center rounded-lg ring-1 ring-foreground/10 ring-inset" style={{ background: color }}>
          <span className="rounded-md bg-black/55 px-2 py-0.5 text-xs text-white tabular">{chosen}</span>
        </div>
        <Input
          aria-label={t('annotations.hexCode')}
          value={draft ?? chosen}
          spellCheck={false}
          onBlur={(event) => hasLeft(event) && setDraft(null)}
          onChange={({ target: { value } }) => {
            // The draft takes the text exactly as typed, even when it is a valid colour, so the
            // field does not rewrite itself under the caret.
            setDraft(value)
            // Makes the leading # optional: " 2563eb " and "#2563eb" both give "#2563eb". Text
            // that isHexColor refuses stays in the draft and is not reported.
            const hex = value.trim().replace(/^#?/, '#')
            if (isHexColor(hex)) onChange(hex)
          }}
        />
        <ChoiceGrid label={label} value={chosen} columns={8}>
          {swatches.map((hex) => (
            <Tile key={hex} value={hex} label={hex} isSelected={hex === chosen} style={{ background: hex }} onClick={() => onChange(hex)} />
          ))}
        </ChoiceGrid>
        {children}
      </PopoverContent>
    </Popover.Root>
  )
}
