import { WarningCircleIcon } from '@phosphor-icons/react'

/** What went wrong, where it went wrong. */
export const Failure = ({ text }: { text: string | null }) => text && (
  <p role="alert" className="flex gap-2 rounded-xl bg-destructive/8 px-3 py-2.5 text-xs leading-snug text-destructive-text select-text">
    <WarningCircleIcon size={15} weight="fill" className="shrink-0" />
    <span className="min-w-0 break-words">{text}</span>
  </p>
)
