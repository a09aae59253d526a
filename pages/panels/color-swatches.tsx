/*
 * Lays out square tiles for picking by look, and builds from them a row of ready colours that ends
 * in the browser's own colour picker. A click reports through onChange, and the selection moves
 * only when the parent passes the new colour back. ColorSwatches normalises case before comparing,
 * since a colour input reports lower case.
 */
import type { CSSProperties, ReactNode } from 'react'
import { classes } from '../shell/ui/classes'
import { Tip } from '../shell/ui/tip'
import { ChoiceGrid, ChoiceItem } from './choice-grid'

/**
 * Shared by the tiles and the picker's label, which is no ChoiceItem and so needs the same look by
 * hand.
 */
const tileLook = 'relative aspect-square w-full overflow-hidden rounded-lg ring-1 ring-foreground/10 transition-transform duration-100 ring-inset hover:scale-106 focus-visible:outline-4 focus-visible:outline-offset-1'
const chosenLook = 'outline-2 outline-offset-2 outline-accent-text'

export interface TileProps {
  value: string
  label: string
  /**
   * Draws the outline only. The checked state that assistive technology hears comes from the
   * grid's value matching this tile's, so the two must agree.
   */
  isSelected: boolean
  style?: CSSProperties
  children?: ReactNode
  onClick: () => void
}

/** One of many things to choose by their look. */
export const Tile = ({ label, isSelected, ...rest }: TileProps) => (
  <Tip text={label}>
    <ChoiceItem aria-label={label} className={classes(tileLook, isSelected && chosenLook)} {...rest} />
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
  // "#2563eb" from the picker becomes "#2563EB" and matches its swatch. The entries of colors must
  // therefore be in upper case themselves.
  const chosen = selected.toUpperCase()
  // Up to eight colours share one row with the picker: 8 colours give 9 columns. From nine on, the
  // grid keeps 8 columns and wraps, so 9 colours and the picker fill one row and two places of the
  // next. The input lies invisible over its whole label, so a click anywhere on the tile opens the
  // picker.
  return (
    <ChoiceGrid label={name} value={chosen} columns={colors.length < 9 ? colors.length + 1 : 8}>
      {colors.map((hex) => (
        <Tile key={hex} value={hex} label={`${name} ${hex}`} isSelected={chosen === hex} style={{ background: hex }} onClick={() => onChange(hex)} />
      ))}
      <Tip text="Pick">
        <label
          className={classes(tileLook, isPicked && chosenLook, 'has-focus-visible:outline-4 has-focus-visible:outline-offset-1 has-focus-visible:outline-ring')}
          style={{ background: `linear-gradient(135deg, ${pickerColor} 58%, #ffffff 58%)` }}
        >
          <input type="color" aria-label={pickerLabel} value={pickerColor.toLowerCase()} className="absolute inset-0 size-full opacity-0" onChange={(event) => onChange(event.target.value)} />
        </label>
      </Tip>
    </ChoiceGrid>
  )
}
