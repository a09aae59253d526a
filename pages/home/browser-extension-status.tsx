/*
 * Draws a button that tells which browser profiles have the extension connected, and a panel with
 * the details. The list is sorted once, and the badge on the button, the rows and their badge
 * numbers all follow that order, so a profile has the same number in both places. Without
 * connections the button says “Off” and the panel gives the failure or a way to connect.
 * Connections and checking come in as props, and a new check is asked of the parent, while the
 * setup card at the end looks after its own state.
 */
import { ArrowsClockwiseIcon, PuzzlePieceIcon } from '@phosphor-icons/react'
import type { ConnectedBrowserExtension } from '../../bridge/records'
import { Button } from '../shell/ui/button'
import { classes } from '../shell/ui/classes'
import { HoverPopover } from './hover-popover'
import { ProfileInitialsBadge, profileLabel } from './profile-badge'
import { BrowserExtensionSetup } from './browser-extension-setup'

/**
 * Typed over all kinds, so that a kind added to the record doesn't compile until it has a label
 * here.
 */
const installKindLabels: Record<ConnectedBrowserExtension['kind'], string> = {
  store: 'Web Store', downloads: 'Downloaded copy', dev: 'Dev build', unpacked: 'Unpacked',
}

export interface BrowserExtensionStatusProps {
  list: ConnectedBrowserExtension[]
  /** Why no extension can connect. */
  failure: string | null
  onRefresh: () => void
  refreshing: boolean
}

/**
 * The extension's id separates profiles with the same address, so their order doesn't hang on who
 * connected first.
 */
const sortKey = ({ profileEmail, extensionId }: ConnectedBrowserExtension) => (profileEmail ?? '~') + extensionId

/**
 * Parts that are missing drop out before the joining, so no stray dots remain. The tester is named
 * only beside an address, as the label already shows the tester when the address is null. A build
 * `20260301-abcdef` is cut to ten characters, `20260301-a`.
 */
function detailsOf({ profileEmail, tester, kind, buildId }: ConnectedBrowserExtension): string {
  return [profileEmail && tester && `tester ${tester}`, installKindLabels[kind], buildId && `built ${buildId.slice(0, 10)}`].filter(Boolean).join(' · ')
}

export function BrowserExtensionStatusItem({ list, failure, onRefresh, refreshing }: BrowserExtensionStatusProps) {
  // Sorts a copy, since the list belongs to the parent.
  const sorted = list.toSorted((one, other) => sortKey(one).localeCompare(sortKey(other)))
  // The first profile with an address stands on the button. If places 0 and 1 have none and place
  // 2 has one, this gives 2; if nobody has one, -1 becomes 0 and the first profile stands in.
  const primary = Math.max(0, sorted.findIndex(({ profileEmail }) => profileEmail))
  // Also names the button for screen readers, where an empty list reads “0 profiles connected”.
  const connected = `${sorted.length} profile${sorted.length === 1 ? '' : 's'} connected`
  return (
    <HoverPopover
      label={`Chrome extension: ${connected}`}
      trigger={(
        <>
          <PuzzlePieceIcon size={18} />
          {sorted.length === 0 && <span className="text-xs font-medium text-warning">Off</span>}
          {sorted.length > 0 && (
            <span className="relative">
              <ProfileInitialsBadge name={profileLabel(sorted[primary])} index={primary} size={22} />
              {sorted.length > 1 && (
                <span className="absolute -top-1 -right-1.5 grid h-3.5 min-w-3.5 place-items-center rounded-full bg-white px-0.5 text-[9px] font-bold text-black shadow-low">
                  {sorted.length}
                </span>
              )}
            </span>
          )}
        </>
      )}
    >
      <header className="flex items-center gap-2">
        <h2 className="flex-1 font-semibold">Chrome extension</h2>
        <span className="text-xs text-muted-foreground">{refreshing ? 'checking…' : sorted.length ? connected : 'not connected'}</span>
        <Button
          variant="ghost" size="icon" className="-my-1 size-7" title="Check again" aria-label="Check extension connection again"
          disabled={refreshing} onClick={onRefresh}
        >
          <ArrowsClockwiseIcon size={15} className={classes(refreshing && 'animate-spin')} />
        </Button>
      </header>

      {sorted.length === 0 && (
        <p className={classes('mt-1.5 text-xs leading-relaxed', failure ? 'text-warning' : 'text-muted-foreground')}>
          {failure ?? 'Open Chrome with the Wrenlow extension and load any page, then press refresh.'}
        </p>
      )}
      {sorted.length > 0 && (
        <ul className="mt-2.5 flex flex-col gap-2">
          {sorted.map((extension, place) => (
            <li key={`${sortKey(extension)} ${place}`} className="flex items-center gap-2.5">
              <ProfileInitialsBadge name={profileLabel(extension)} index={place} size={26} />
              <div className="min-w-0 leading-tight">
                <p className="truncate">{profileLabel(extension)}</p>
                <p className="mt-0.5 truncate text-[11px] text-muted-foreground">{detailsOf(extension)}</p>
              </div>
            </li>
          ))}
        </ul>
      )}
      <Hint list={sorted} />
      <BrowserExtensionSetup variant="card" />
    </HoverPopover>
  )
}

/**
 * Both sentences may appear together. An empty address doesn't count as silent: such a profile has
 * answered that nobody is signed in, while null means that the address is unknown.
 */
function Hint({ list }: { list: ConnectedBrowserExtension[] }) {
  const several = list.length > 1
  const silent = list.some(({ profileEmail }) => profileEmail === null)
  if (!several && !silent) return null
  return (
    <p className="mt-2.5 text-xs leading-relaxed text-muted-foreground">
      {several && 'All of them capture during a recording. '}
      {silent && 'To see a profile’s e-mail, press the extension’s reload button on the browser’s extensions page.'}
    </p>
  )
}
