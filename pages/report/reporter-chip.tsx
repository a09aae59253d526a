/*
 * Shows a reporter as a small round avatar with a label, and more detail in the tooltip. The
 * avatar is the picture if there is one that loads, otherwise the initials, otherwise an icon.
 */
import { UserIcon } from '@phosphor-icons/react'
import { useState } from 'react'
import { classes } from '../shell/ui/classes'
import type { ReporterIdentity } from './report-options'
import type { WidgetTheme } from './widget-theme'

/** The first letters of the first two words; empty without a name. */
export const initialsOf = (name: string | null | undefined) =>
  (name ?? '').trim().split(/\s+/).slice(0, 2).map((word) => [...word][0] ?? '').join('').toUpperCase()

/** In whose name the report will be filed. */
export function ReporterChip({ reporter, theme }: { reporter: ReporterIdentity | null; theme: WidgetTheme }) {
  // A name of blanks becomes empty and counts as none. From ' ada king lee' the initials are 'AK'.
  const name = reporter?.name?.trim()
  const avatarUrl = reporter?.avatarUrl
  // Keeps the address that failed instead of a flag, so a new address is tried at once.
  const [failedUrl, setFailedUrl] = useState<string | null>(null)
  const hasPicture = avatarUrl && avatarUrl !== failedUrl
  // A role is shown even without a name, as in 'Anonymous · Tester'; empty parts leave no
  // separator behind.
  const label = [name || 'Anonymous', reporter?.role].filter(Boolean).join(' · ')
  const tip = name
    ? [name, reporter?.email, reporter?.role].filter(Boolean).join(' · ')
    : "No reporter identity was passed to Wrenlow — this report won't be attributed to anyone"
  return (
    <span title={tip} className="flex min-w-0 items-center gap-2">
      <span
        aria-hidden
        className={classes('grid size-5 shrink-0 place-items-center overflow-hidden rounded-full text-[10px] font-semibold', !name && 'border')}
        style={name ? { background: theme.accent, color: theme.accentText } : { background: theme.inputBg, color: theme.textMuted, borderColor: theme.inputBorder }}
      >
        {hasPicture
          ? <img src={avatarUrl} alt="" className="size-full object-cover" onError={() => setFailedUrl(avatarUrl)} />
          : initialsOf(name) || <UserIcon size={12} />}
      </span>
      <span className="truncate">{label}</span>
    </span>
  )
}
