import type { CSSProperties, ReactNode } from 'react'
import { classes } from '../shell/ui/classes'
import { Tip } from '../shell/ui/tip'

export const TileGrid = ({ columns = 8, children }: { columns?: number; children: ReactNode }) => (
  <div className="grid gap-1.5" style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}>
    {children}
  </div>
)

const tileLook = (isSelected: boolean) =>
  classes(
    'relative aspect-square w-full overflow-hidden rounded-lg ring-1 ring-foreground/10 transition-transform duration-100 ring-inset hover:scale-106',
    isSelected && 'outline-2 outline-offset-2 outline-accent-text',
  )

export interface TileProps {
  label: string
  isSelected: boolean
  style?: CSSProperties
  children?: ReactNode
  onClick: () => void
}

/** One of many things to choose by their look. */
export const Tile = ({ label, isSelected, ...rest }: TileProps) => (
  <Tip text={label}>
    <button type="button" aria-label={label} aria-pressed={isSelected} className={tileLook(isSelected)} {...rest} />
  </Tip>
)

export interface ColorSwatchesProps {
  colors: readonly string[]
  /** The current colour, or another value that is none. */
  selected: string
  /** Begins the swatches' names. */
  name: string
  /** The colour at which the picker opens. */
  pickerColor: string
  pickerLabel: string
  isPicked: boolean
  onChange: (color: string) => void
}

/** Ready colours, and a picker for any other. */
export function ColorSwatches({ colors, selected, name, pickerColor, pickerLabel, isPicked, onChange }: ColorSwatchesProps) {
  return (
    <TileGrid columns={colors.length < 9 ? colors.length + 1 : undefined}>
      {colors.map((hex) => (
        <Tile key={hex} label={`${name} ${hex}`} isSelected={selected.toUpperCase() === hex} style={{ background: hex }} onClick={() => onChange(hex)} />
      ))}
      <Tip text="Pick">
        <label
          className={classes(tileLook(isPicked), 'has-focus-visible:outline-2 has-focus-visible:outline-ring')}
          style={{ background: `linear-gradient(135deg, ${pickerColor} 58%, #ffffff 58%)` }}
        >
          <input type="color" aria-label={pickerLabel} value={pickerColor.toLowerCase()} className="absolute inset-0 size-full opacity-0" onChange={(event) => onChange(event.target.value)} />
        </label>
      </Tip>
    </TileGrid>
  )
}
