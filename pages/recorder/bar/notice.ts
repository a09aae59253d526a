import { toast } from 'sonner'

/** Tells what the user must know; stays, and settles, when it has been read. */
export const showNotice = (text: string) => new Promise<void>((resolve) => {
  toast.warning(text, { duration: Infinity, dismissible: false, action: { label: 'OK', onClick: () => resolve() } })
})
