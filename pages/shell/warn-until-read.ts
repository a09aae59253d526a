import { toast } from 'sonner'

/** For whoever is not looking now: the warning stays until it has been read. */
export const warnUntilRead = (text: string, id?: string) =>
  void toast.warning(text, { id, duration: Infinity, action: { label: 'OK', onClick: () => {} } })
