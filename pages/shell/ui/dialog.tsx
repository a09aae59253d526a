/*
 * Styled parts for a Radix dialog: the content with its overlay and close button, and the header,
 * footer, title and description to put inside. The content also remembers where the focus was and
 * returns it on closing. Opening and closing are left to the Dialog.Root that must surround it.
 */
import { XIcon } from '@phosphor-icons/react'
import { Dialog } from 'radix-ui'
import { useRef, type ComponentProps } from 'react'
import { stayForToasts } from './beside-toasts'
import { classes } from './classes'

/**
 * The remaining props are spread last, so a caller's own onInteractOutside, onOpenAutoFocus or
 * onCloseAutoFocus replaces the one here instead of adding to it.
 */
export function DialogContent({ className, children, ...rest }: ComponentProps<typeof Dialog.Content>) {
  // The keyboard goes back to where it was, also when no trigger has opened the dialog.
  const focusedBefore = useRef<Element | null>(null)
  // Overlay and content share one z-index; the content lies on top because it comes later.
  return (
    <Dialog.Portal>
      <Dialog.Overlay className="fixed inset-0 z-[10000] bg-overlay data-[state=closed]:animate-fade-out data-[state=open]:animate-fade-in" />
      <Dialog.Content
        className={classes(
          'fixed top-1/2 left-1/2 z-[10000] grid max-h-[calc(100vh-2rem)] w-[calc(100vw-2rem)] max-w-lg -translate-1/2 gap-4 overflow-y-auto',
          'rounded-2xl border bg-popover p-6 text-popover-foreground shadow-high outline-none [--from-y:10px]',
          'data-[state=closed]:animate-vanish data-[state=open]:animate-appear',
          className,
        )}
        onInteractOutside={stayForToasts}
        onOpenAutoFocus={() => {
          // Radix calls this before it moves the focus inside, so the active element is still the
          // one outside. The event isn't prevented, and the focus then moves as usual.
          focusedBefore.current = document.activeElement
        }}
        onCloseAutoFocus={(event) => {
          // Keeps Radix from moving the focus to the trigger itself.
          event.preventDefault()
          // The check also covers null and elements that aren't HTML.
          if (focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus()
        }}
        {...rest}
      >
        {children}
        <Dialog.Close className="absolute top-4 right-4 grid size-7 place-items-center rounded-md text-muted-foreground transition-colors hover:bg-muted hover:text-foreground disabled:pointer-events-none">
          <XIcon size={16} />
          <span className="sr-only">Close</span>
        </Dialog.Close>
      </Dialog.Content>
    </Dialog.Portal>
  )
}
DialogContent.displayName = Dialog.Content.displayName

/**
 * From the small breakpoint on the text is aligned left, and the padding keeps it clear of the
 * close button.
 */
export function DialogHeader({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={classes('flex flex-col gap-1.5 text-center sm:pr-8 sm:text-left', className)} {...rest} />
}
DialogHeader.displayName = 'DialogHeader'

/**
 * The last child is on top in a narrow window and at the right in a wider one, so the main action
 * belongs last.
 */
export function DialogFooter({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={classes('flex flex-col-reverse gap-2 sm:flex-row sm:justify-end', className)} {...rest} />
}
DialogFooter.displayName = 'DialogFooter'

/**
 * Radix names the dialog for screen readers by this title, so it has to stand inside the content.
 */
export function DialogTitle({ className, ...rest }: ComponentProps<typeof Dialog.Title>) {
  return <Dialog.Title className={classes('text-lg leading-tight font-semibold tracking-tight', className)} {...rest} />
}
DialogTitle.displayName = Dialog.Title.displayName

/**
 * Radix links this text to the dialog as its accessible description.
 */
export function DialogDescription({ className, ...rest }: ComponentProps<typeof Dialog.Description>) {
  return <Dialog.Description className={classes('text-[13px] leading-relaxed text-muted-foreground', className)} {...rest} />
}
DialogDescription.displayName = Dialog.Description.displayName
