/*
 * Picks the small icon for an event's type: a note gets a filled amber pin, other types are looked
 * up in a table, and a type that the table lacks falls back to the click cursor.
 */
import {
  ArrowsDownUpIcon, ClipboardTextIcon, CompassIcon, CopyIcon, CursorClickIcon, HandPointingIcon, HourglassIcon, KeyboardIcon, MapPinIcon,
  SparkleIcon, TextTIcon, type Icon,
} from '@phosphor-icons/react'

const icons: Readonly<Record<string, Icon>> = {
  navigate: CompassIcon, idle: HourglassIcon, input: KeyboardIcon, keydown: KeyboardIcon, select: TextTIcon, page: TextTIcon,
  scroll: ArrowsDownUpIcon, copy: CopyIcon, paste: ClipboardTextIcon, mutate: SparkleIcon, hover: HandPointingIcon,
}

/** Marked spots stand out: the user wants them explained. */
export function EventTypeIcon({ type }: { type: string }) {
  if (type === 'note') return <MapPinIcon size={14} weight="fill" className="shrink-0 text-amber-500" />
  // Object.hasOwn keeps inherited names out: a type of "constructor" would otherwise find a
  // built-in function and be rendered as a component.
  const Icon = (Object.hasOwn(icons, type) && icons[type]) || CursorClickIcon
  return <Icon size={14} className="shrink-0 text-faint-foreground" />
}
