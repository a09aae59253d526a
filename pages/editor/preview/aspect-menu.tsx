/*
 * A toolbar button that shows the current aspect ratio and opens a menu of presets to choose
 * another. The ratio is read from the session's document, and a choice goes back through
 * `session.change`, so the menu keeps no state of its own. The button and the menu rows draw their
 * icon with the same `Shape`, which turns a ratio into a tiny outlined frame.
 */
import { CaretDownIcon, CheckIcon } from '@phosphor-icons/react'
import { DropdownMenu, Toolbar } from 'radix-ui'
import { aspectRatioLabel, aspectRatioPresets, aspectRatioToNumber, type AspectRatio } from '../../model/framing'
import { Button } from '../../shell/ui/button'
import { Tip } from '../../shell/ui/tip'
import { useEditor, useSession } from '../editor'

/** The shape of the finished picture. */
export function AspectMenu() {
  const { session } = useEditor()
  const aspectRatio = useSession((state) => state.document.aspectRatio)
  // The nested `asChild` layers merge into one button, so `Tip` has to pass on the props and ref
  // it receives for the menu to open. The cast to `AspectRatio` holds because the rows take their
  // values from `aspectRatioPresets`.
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger asChild>
        <Tip text="Aspect ratio">
          <Toolbar.Button asChild>
            <Button variant="ghost" size="sm" aria-label={`Aspect ratio: ${aspectRatioLabel(aspectRatio)}`} className="data-[state=open]:bg-muted">
              <Shape of={aspectRatio} />
              {aspectRatioLabel(aspectRatio)}
              <CaretDownIcon size={11} weight="bold" className="text-faint-foreground" />
            </Button>
          </Toolbar.Button>
        </Tip>
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          sideOffset={6}
          className="z-50 w-44 rounded-xl border bg-popover p-1 text-popover-foreground shadow-high [--from-y:-6px] data-[state=closed]:animate-vanish data-[state=open]:animate-appear"
        >
          <DropdownMenu.RadioGroup value={aspectRatio} onValueChange={(value) => session.change({ aspectRatio: value as AspectRatio })}>
            {aspectRatioPresets.map((preset) => (
              <DropdownMenu.RadioItem
                key={preset}
                value={preset}
                className="flex h-8 items-center gap-2.5 rounded-lg px-2.5 -outline-offset-2 data-highlighted:bg-muted"
              >
                <span className="grid w-5 place-items-center text-muted-foreground"><Shape of={preset} /></span>
                <span className="flex-1">{aspectRatioLabel(preset)}</span>
                <DropdownMenu.ItemIndicator><CheckIcon size={14} weight="bold" className="text-accent-text" /></DropdownMenu.ItemIndicator>
              </DropdownMenu.RadioItem>
            ))}
          </DropdownMenu.RadioGroup>
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  )
}

/**
 * In CSS pixels; the rows reserve a slightly wider column, so labels line up whatever the shape.
 */
const LONG_SIDE = 15

/** A small frame of these proportions. */
function Shape({ of: aspect }: { of: string }) {
  const ratio = aspectRatioToNumber(aspect)
  // The longer side is fixed and the shorter one follows: 16:9 gives 15 by about 8.4, 9:16 gives
  // about 8.4 by 15, and a square takes the second branch with 15 by 15.
  const [width, height] = ratio > 1 ? [LONG_SIDE, LONG_SIDE / ratio] : [LONG_SIDE * ratio, LONG_SIDE]
  return <span aria-hidden data-native={aspect === 'native'} className="rounded-[2.5px] border-[1.5px] border-current data-[native=true]:border-dashed" style={{ width, height }} />
}
