/*
 * Turns a connected browser's profile into a label, the label into at most two initials, and those
 * into a round badge. The placeholder labels must stay in the shared list, since the initials
 * recognise them by exact text.
 */
import type { ConnectedBrowserExtension } from '../../bridge/records'
import { classes } from '../shell/ui/classes'

const profileBadgeColors = ['#2563eb', '#7c3aed', '#059669', '#d97706', '#e11d48', '#0891b2']
const unnamed = ['Unknown profile', 'Not signed in']

/** Whose browser profile it is. */
export function profileLabel({ profileEmail, tester }: ConnectedBrowserExtension): string {
  // A null email reads "Unknown profile"; any other empty one reads "Not signed in".
  return profileEmail || tester || unnamed[profileEmail === null ? 0 : 1]
}

export function profileInitials(label: string): string {
  if (unnamed.includes(label)) return '?'
  const letters = label.split(/[\s@.]+/).filter(Boolean).slice(0, 2).map(([letter]) => letter.toUpperCase())
  return letters.join('') || '?'
}

/** The same person keeps the colour of its place in the list. */
export function ProfileInitialsBadge({ name, index, size = 24 }: { name: string; index: number; size?: number }) {
  const initials = profileInitials(name)
  const known = initials !== '?'
  return (
    <span
      aria-hidden
      className={classes('grid shrink-0 place-items-center rounded-full font-semibold', known ? 'text-white' : 'bg-border text-muted-foreground')}
      style={{ width: size, height: size, fontSize: Math.round(size * 0.38), background: known ? profileBadgeColors[index % 6] : undefined }}
    >
      {initials}
    </span>
  )
}
