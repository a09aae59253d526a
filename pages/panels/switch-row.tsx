/*
 * Draws one on/off setting as a label element around its switch, so a click on the text reaches
 * the switch too. The owner holds the state and is told of each wanted change.
 */
import { useId } from 'react'
import { Switch } from '../shell/ui/switch'

export interface SwitchRowProps {
  label: string
  description?: string
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
}

/** A setting that is on or off; the whole row turns it. */
export function SwitchRow({ label, description, checked, disabled, onChange }: SwitchRowProps) {
  // Unique to each row, so that several described rows on one page don't point at the same text.
  const descriptionId = useId()
  return (
    <label className="flex items-start justify-between gap-4 py-1 has-disabled:opacity-55">
      <span>
        {label}
        {description && (
          <span id={descriptionId} className="mt-0.5 block text-xs leading-snug text-muted-foreground">
            {description}
          </span>
        )}
      </span>
      <Switch aria-label={label} aria-describedby={description && descriptionId} checked={checked} disabled={disabled} onCheckedChange={onChange} />
    </label>
  )
}
