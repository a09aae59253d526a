/*
 * Offers the fixed places of a bubble as a grid of buttons and marks the one equal to `value`; a
 * position that is not among them marks none.
 */
import { bubblePlaces, type BubblePosition } from '../model/bubble'
import { Tip } from '../shell/ui/tip'

/**
 * Paired with `bubblePlaces` by index, so both must keep the same order, row by row.
 */
const glyphs = ['↖', '↑', '↗', '←', '•', '→', '↙', '↓', '↘']

/** Where on the frame a bubble lies; none of the places for one that was dragged. */
export const PositionGrid = ({ value, onChange }: { value: BubblePosition; onChange: (position: BubblePosition) => void }) => (
  <div className="grid grid-cols-3 gap-1.5">
    {bubblePlaces.map((place, index) => {
      // Replaces the first hyphen, turning `top-left` into "top left".
      const name = place.replace('-', ' ')
      return (
        <Tip key={place} text={name}>
          <button
            type="button"
            aria-label={name}
            aria-pressed={value === place}
            className="h-9 rounded-lg bg-muted text-muted-foreground transition-colors hover:text-foreground aria-pressed:bg-accent aria-pressed:text-accent-foreground"
            onClick={() => onChange(place)}
          >
            {glyphs[index]}
          </button>
        </Tip>
      )
    })}
  </div>
)
