import { CheckCircleIcon, InfoIcon, WarningCircleIcon, WarningIcon } from '@phosphor-icons/react'
import { toast, Toaster as ToastList, type ToasterProps } from 'sonner'
import { useTheme } from '../theme'

const icons: ToasterProps['icons'] = {
  success: <CheckCircleIcon size={18} weight="fill" className="text-success" />,
  info: <InfoIcon size={18} weight="fill" className="text-accent-text" />,
  warning: <WarningIcon size={18} weight="fill" className="text-warning" />,
  error: <WarningCircleIcon size={18} weight="fill" className="text-destructive" />,
}

/** Errors are read, and buttons reached, in peace. The library knows one time for all kinds. */
const READING_MS = 10_000
for (const kind of ['success', 'info', 'warning', 'error'] as const) {
  const raise = toast[kind]
  toast[kind] = (title, options) =>
    raise(title, kind === 'error' || options?.action ? { duration: READING_MS, closeButton: options?.dismissible !== false, ...options } : options)
}

/** The list of toasts of a window; one a page. Raise them with `toast` of sonner. */
export function Toaster({ toastOptions, ...rest }: ToasterProps) {
  const { theme } = useTheme()
  return (
    <ToastList
      theme={theme}
      // Also while a dialog takes the pointer from the rest of the page.
      className="pointer-events-auto"
      duration={3000}
      icons={icons}
      gap={8}
      toastOptions={{
        unstyled: true,
        ...toastOptions,
        classNames: {
          toast:
            'flex w-(--width) items-start gap-2.5 rounded-xl border bg-popover px-3.5 py-3 font-sans text-[13px] leading-snug text-popover-foreground shadow-high',
          content: 'min-w-0 flex-1',
          icon: 'flex h-[1.4em] shrink-0 items-center',
          title: 'font-medium',
          description: 'mt-0.5 text-muted-foreground',
          closeButton: 'order-last -mr-1 grid size-5 shrink-0 place-items-center rounded-md bg-transparent! text-muted-foreground! hover:bg-muted! hover:text-foreground!',
          actionButton: 'shrink-0 self-center rounded-md bg-accent px-2.5 py-1 text-xs font-medium text-accent-foreground hover:bg-accent-hover',
          cancelButton: 'shrink-0 self-center rounded-md bg-muted px-2.5 py-1 text-xs font-medium hover:bg-border',
          ...toastOptions?.classNames,
        },
      }}
      {...rest}
    />
  )
}
