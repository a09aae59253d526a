/*
 * Gives the bar's menus their common frame and parts: the popover itself, headings, items, hints
 * and dividers. Whether a popover is open is not kept here but asked of the coordinator by id, and
 * each wish to open or close goes back to it. The place of the bar decides the side it opens to
 * and whether it may animate or cast a shadow.
 */
import { Popover } from 'radix-ui'
import { useLayoutEffect, useRef, type ComponentProps, type KeyboardEvent, type ReactNode } from 'react'
import { classes } from '../../shell/ui/classes'
import { PopoverContent } from '../../shell/ui/popover'
import { useHudPlace } from './hud-place'
import { useLaunchPopoverCoordinator, type LaunchPopoverId } from './popover-coordinator'

export interface HudPopoverProps {
  id: LaunchPopoverId
  /** An element that takes a reference and the trigger's properties. */
  trigger: ReactNode
  children: ReactNode
  disabled?: boolean
  align?: 'start' | 'center' | 'end'
  alignOffset?: number
  label: string
  className?: string
}

/** A popover of the bar; opened and closed by the coordinator. */
export function HudPopover({ id, trigger, children, disabled, align = 'center', alignOffset, label, className }: HudPopoverProps) {
  const coordinator = useLaunchPopoverCoordinator()
  const { cut, opens } = useHudPlace()
  const open = coordinator.isOpen(id)
  // A ref, so that a close handler made in an earlier render still reads the newest id and not the
  // one it was created with.
  const openId = useRef(coordinator.openId)
  useLayoutEffect(() => {
    openId.current = coordinator.openId
  })
  // disabled only keeps the popover from opening; a wish to close always goes through.
  const changeOpen = (wanted: boolean) => {
    if (!wanted) return coordinator.requestClose(id)
    if (!disabled) coordinator.requestOpen(id)
  }
  return (
    <Popover.Root open={open} onOpenChange={changeOpen}>
      <Popover.Trigger asChild>{trigger}</Popover.Trigger>
      <PopoverContent
        aria-label={label}
        data-hud-piece
        side={opens === 'up' ? 'top' : 'bottom'}
        align={align}
        alignOffset={alignOffset}
        sideOffset={16}
        collisionPadding={cut ? 0 : 10}
        usePortal={false}
        animated={!cut}
        onKeyDown={moveBetweenItems}
        // Else the next popover loses the keyboard to this one's button, and closes.
        onCloseAutoFocus={(event) => openId.current && event.preventDefault()}
        className={classes('flex max-h-[400px] w-[300px] flex-col overflow-y-auto overscroll-contain rounded-2xl p-1.5', cut && 'shadow-none', className)}
      >
        {children}
      </PopoverContent>
    </Popover.Root>
  )
}

/** The arrow keys go through the items, round and round. */
function moveBetweenItems(event: KeyboardEvent<HTMLElement>): void {
  // Other keys give undefined and keep their usual effect; only the two arrows lose theirs, which
  // would scroll the list.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step) return
  event.preventDefault()
  const items = [...event.currentTarget.querySelectorAll('button')]
  // With three buttons, down from the last gives 3 % 3 = 0, the first; up from the first gives -1,
  // which at() reads as the last. Without buttons nothing is focused.
  const next = items.indexOf(document.activeElement as HTMLButtonElement) + step
  items.at(next % items.length)?.focus()
}

export function HudHeading({ children }: { children: ReactNode }) {
  return <h2 className="px-2.5 pt-2 pb-1.5 text-[11px] font-semibold tracking-[0.06em] text-faint-foreground uppercase">{children}</h2>
}

export interface HudMenuItemProps extends ComponentProps<'button'> {
  /**
   * Left out, the item has no aria-pressed at all and reads as a plain button; false makes it a
   * choice that is not taken.
   */
  selected?: boolean
  icon: ReactNode
  aside?: ReactNode
}

/**
 * The remaining properties come after type and aria-pressed and can replace them, while className
 * is merged with the item's own.
 */
export function HudMenuItem({ selected, icon, aside, children, className, ...rest }: HudMenuItemProps) {
  return (
    <button
      type="button"
      aria-pressed={selected}
      className={classes(
        'flex h-9 w-full shrink-0 items-center gap-2.5 rounded-[10px] px-2.5 text-left transition-colors duration-100 outline-offset-[-2px] hover:bg-muted',
        selected && 'bg-accent-soft font-medium text-accent-text hover:bg-accent-soft',
        className,
      )}
      {...rest}
    >
      <span className={classes('grid size-[18px] shrink-0 place-items-center text-muted-foreground', selected && 'text-accent-text')}>{icon}</span>
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {aside}
    </button>
  )
}

export function HudHint({ children }: { children: ReactNode }) {
  return <p className="px-2.5 py-2 text-muted-foreground">{children}</p>
}

export function HudDivider() {
  return <div role="separator" className="mx-2.5 my-1.5 h-px shrink-0 bg-border" />
}
