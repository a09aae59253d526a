// The steps that the browser extension captures while recording, so that the user sees what the script will be made of.

import {
  ArrowsDownUpIcon, BookOpenTextIcon, ClipboardTextIcon, ClockIcon, CompassIcon, CopyIcon, CursorClickIcon, HandPointingIcon, KeyboardIcon, NoteIcon,
  type Icon,
} from '@phosphor-icons/react'
import { useEffect, useRef, useState } from 'react'
import { minutesAndSeconds } from '../../model/wording'
import type { CapturedEvent } from '../../../bridge/records'
import { pageObjects } from '../../shell/page-objects'
import { classes } from '../../shell/ui/classes'
import { useHudPlace } from './hud-place'

/**
 * The panel holds at most 40 events: when a 41st arrives the oldest is dropped, and the count in
 * the header, being the length of the same list, stays at 40.
 */
const keptEvents = 40

/**
 * How one type of event is shown: a fixed label and icon, and a function that works the changing
 * text out of the event itself.
 */
interface Kind { label: string; icon: Icon; detail: (event: CapturedEvent) => string }

/**
 * Missing text gives an empty pair of quotes. Longer text is cut to 50 characters without an
 * ellipsis, and the quotes are added after the cut, so the result has at most 52.
 */
const quoted = (text: string | undefined) => `"${(text ?? '').slice(0, 50)}"`
/**
 * Stands apart from the table because describeLiveEvent also falls back to it for a type the table
 * lacks. An empty label counts as none and reads "element".
 */
const click: Kind = { label: 'Click', icon: CursorClickIcon, detail: ({ label }) => label || 'element' }

/**
 * Keyed by event.type. Each detail must cope with fields that are absent, since one event type
 * carries what another lacks: an idle event of 2600 ms reads "3s", and one without a duration
 * "0s".
 */
const kinds: Record<string, Kind> = {
  navigate: { label: 'Navigate', icon: CompassIcon, detail: ({ label, url }) => label || url || '' },
  idle: { label: 'Idle', icon: ClockIcon, detail: ({ durationMs = 0 }) => `${Math.round(durationMs / 1000)}s` },
  input: { label: 'Typed', icon: KeyboardIcon, detail: ({ preview, label, tag }) => (preview ? `"${preview}"` : label || tag || 'field') },
  select: { label: 'Selected', icon: BookOpenTextIcon, detail: ({ label }) => quoted(label) },
  keydown: { label: 'Key', icon: KeyboardIcon, detail: ({ label }) => label ?? '' },
  scroll: { label: 'Scroll', icon: ArrowsDownUpIcon, detail: () => '' },
  copy: { label: 'Copy', icon: CopyIcon, detail: ({ label }) => (label ? quoted(label) : '') },
  paste: { label: 'Paste', icon: ClipboardTextIcon, detail: () => '' },
  note: { label: 'Explain', icon: NoteIcon, detail: ({ label }) => label || 'this' },
  hover: { label: 'Hovered', icon: HandPointingIcon, detail: ({ label }) => label || 'element' },
  page: { label: 'Page read', icon: BookOpenTextIcon, detail: ({ label }) => label || 'this screen' },
}

/**
 * Looks only at the table's own keys: with a plain lookup, a type such as "toString" would find an
 * inherited function instead of a Kind, and calling its detail would throw.
 */
const describeLiveEvent = (event: CapturedEvent) => {
  const { label, icon, detail } = Object.hasOwn(kinds, event.type) ? kinds[event.type] : click
  return { label, icon, detail: detail(event) }
}

/**
 * Takes milliseconds, while minutesAndSeconds is handed seconds: 65000 goes in as 65.
 */
export const formatElapsedClock = (elapsedMs: number) => minutesAndSeconds(elapsedMs / 1000)

/** Only with the extension: else the bar stays a bar. */
export function LiveEventsPanel() {
  const { cut } = useHudPlace()
  const [events, setEvents] = useState<CapturedEvent[]>([])
  const [connected, setConnected] = useState(false)
  const list = useRef<HTMLOListElement>(null)

  // What onLiveEvent returns becomes the effect's cleanup; without the bridge it is undefined,
  // which React accepts. The update is a function because the effect runs only on mounting and
  // would otherwise keep adding to the first, empty list.
  useEffect(() => pageObjects.wrenlow?.onLiveEvent((event) => {
    setEvents((earlier) => [...earlier, event].slice(-keptEvents))
  }), [])
  // Asked once, on mounting. A failed request is swallowed and leaves connected false, so the
  // panel then waits for a first event before it appears.
  useEffect(() => {
    pageObjects.appApi?.connectedExtensions().then((extensions) => setConnected(extensions.length > 0), () => {})
  }, [])
  // Runs after each change of the list, when the new row is already laid out, so scrollHeight
  // includes it. The ref is null while the panel renders nothing.
  useEffect(() => {
    // Newer engines answer with a promise, which is no way to end an effect.
    list.current?.scrollTo({ top: list.current.scrollHeight })
  }, [events])

  // Either sign is enough: a connected extension shows the hint before anything has happened, and
  // an event shows the panel even if no connection was reported. It has to stand below the hooks,
  // which must run on every render.
  if (!connected && !events.length) return null
  return (
    <section data-hud-piece className={classes('w-[340px] rounded-2xl border bg-popover p-1.5', !cut && 'shadow-high')}>
      <header className="flex items-center gap-2 px-2.5 py-1.5">
        <span className="size-2 animate-blink rounded-full bg-record" />
        <h2 className="flex-1 font-medium">Capturing events</h2>
        <span className="text-[11px] text-muted-foreground tabular">{events.length}</span>
      </header>
      {!events.length && <p className="px-2.5 pb-2 text-muted-foreground">Interact with the page — events appear here live.</p>}
      <ol ref={list} className="max-h-[220px] overflow-y-auto">
        {events.map((event, place) => {
          // The icon is renamed with a capital because JSX takes a lowercase tag for an HTML
          // element.
          const { label, icon: KindIcon, detail } = describeLiveEvent(event)
          const note = event.type === 'note'
          return (
            <li key={`${event.t}-${place}`} className="flex items-center gap-2 px-2.5 py-1">
              <KindIcon size={14} weight={note ? 'fill' : 'regular'} className={note ? 'shrink-0 text-warning' : 'shrink-0 opacity-70'} />
              <span className="w-[52px] shrink-0 truncate text-[9px] font-semibold text-faint-foreground uppercase">{label}</span>
              <span className="min-w-0 flex-1 truncate">{detail}</span>
              <time className="text-[11px] text-faint-foreground tabular">{formatElapsedClock(event.t)}</time>
            </li>
          )
        })}
      </ol>
    </section>
  )
}
