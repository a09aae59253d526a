/*
 * Draws one installed extension as a list item with its icon, name, description, permissions and
 * controls. The card keeps no state: `isOn` comes in from the parent, and toggling, uninstalling
 * and opening go back out through callbacks. The author line and the permission list take just the
 * manifest and are exported, so the detail dialog draws them the same way. A homepage becomes a
 * link only after `normalizeHttpUrl` has accepted it.
 */
import { ArrowSquareOutIcon, TrashIcon } from '@phosphor-icons/react'
import type { ExtensionManifest, InstalledExtension } from '../../../bridge/extension-records'
import { useScopedTranslator } from '../../shell/i18n'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { classes } from '../../shell/ui/classes'
import { Switch } from '../../shell/ui/switch'
import { Tip } from '../../shell/ui/tip'
import { ExtensionIcon } from './extension-icon'

export interface ExtensionCardProps {
  extension: InstalledExtension
  isOn: boolean
  /**
   * Carries no value, so whoever handles it has to work out the new state from what is running.
   */
  onToggle: () => void
  /** Absent for what is built in. */
  onUninstall?: () => void
  onOpen: () => void
}

/**
 * The name's button stretches its `after` layer over the whole `li`, which works because the `li`
 * is the nearest positioned ancestor. A control added here needs `relative` as the switch and the
 * uninstall button have it, or the stretched layer takes its clicks.
 */
export function ExtensionCard({ extension, isOn, onToggle, onUninstall, onOpen }: ExtensionCardProps) {
  const t = useScopedTranslator('extensions')
  const { manifest, status, error, path } = extension
  // A failed extension can't be switched from the card, and its error text shows only when there
  // is one.
  const hasFailed = status === 'error'
  return (
    <li
      className={classes(
        'relative flex flex-col gap-2 rounded-xl border bg-surface p-3 transition-colors hover:border-border-strong',
        isOn && 'border-accent-text/45 hover:border-accent-text/70',
        hasFailed && 'border-destructive/50 hover:border-destructive',
      )}
    >
      <div className="flex items-start gap-2.5">
        <span className={classes('grid size-9 shrink-0 place-items-center rounded-lg bg-muted text-muted-foreground', isOn && 'bg-accent-soft text-accent-text')}>
          <ExtensionIcon icon={manifest.icon} folder={path} size={22} />
        </span>
        <div className="min-w-0 flex-1">
          {/* The whole card opens what there is to know; its controls lie above. */}
          <button type="button" className="block w-full truncate text-left font-semibold after:absolute after:inset-0 after:rounded-xl" onClick={onOpen}>
            {manifest.name}
          </button>
          {manifest.author && <AuthorLine manifest={manifest} />}
        </div>
        <Switch aria-label={manifest.name} checked={isOn} disabled={hasFailed} className="relative mt-0.5" onCheckedChange={onToggle} />
      </div>
      <p className="line-clamp-3 text-xs leading-snug text-muted-foreground">{manifest.description || t('detail.noDescription')}</p>
      {hasFailed && error && <p className="text-xs leading-snug break-words text-destructive-text">{t('detail.error', undefined, { message: error })}</p>}
      <div className="flex min-h-6 items-end justify-between gap-2 empty:hidden">
        <Permissions manifest={manifest} />
        {onUninstall && (
          <Tip text={t('actions.uninstall')}>
            <Button variant="ghost" size="icon" aria-label={`${t('actions.uninstall')} ${manifest.name}`} className="relative -mr-1 -mb-1 ml-auto size-7 hover:text-destructive-text" onClick={onUninstall}>
              <TrashIcon size={14} />
            </Button>
          </Tip>
        )}
      </div>
    </li>
  )
}

/** Whoever has made it, with the way to the homepage when that is one on the web. */
export function AuthorLine({ manifest: { author = '', homepage = '' } }: { manifest: ExtensionManifest }) {
  const t = useScopedTranslator('extensions')
  const address = normalizeHttpUrl(homepage)
  // The card leaves this line out when there is no author, so the text for an unknown author is
  // seen in the detail dialog, which draws it regardless.
  const text = author ? t('detail.by', undefined, { author }) : t('detail.unknownAuthor')
  if (!address) return <p className="truncate text-xs text-muted-foreground">{text}</p>
  return (
    <a
      href={address}
      className="relative flex w-fit max-w-full items-center gap-1 text-xs text-muted-foreground underline-offset-2 hover:text-foreground hover:underline"
      onClick={(event) => {
        // Without this the page itself would follow the link; the address goes to the application
        // to be opened instead, and nothing happens when `appApi` is absent.
        event.preventDefault()
        void pageObjects.appApi?.openExternalUrl(address)
      }}
    >
      <span className="truncate">{text}</span>
      <ArrowSquareOutIcon size={11} className="shrink-0" />
    </a>
  )
}

/**
 * Gives the parsed address, or null for text that is no absolute URL or has another scheme: an
 * empty homepage doesn't parse, while a `mailto:` one parses but fails the protocol test.
 */
export function normalizeHttpUrl(text: string): string | null {
  // The check comes first because the `URL` constructor throws on text it can't parse.
  const url = URL.canParse(text) ? new URL(text) : null
  return url && /^https?:$/.test(url.protocol) ? url.href : null
}

/**
 * Draws nothing for an empty list, which lets the card's bottom row collapse when there is no
 * uninstall button either. The permission is also the React key, so repeats are dropped first: `a,
 * a, b` gives two entries.
 */
export const Permissions = ({ manifest }: { manifest: ExtensionManifest }) => (
  manifest.permissions.length > 0 && (
    <ul className="flex flex-wrap gap-1">
      {[...new Set(manifest.permissions)].map((permission) => (
        <li key={permission} className="rounded-full bg-muted px-2 py-0.5 text-[11px] font-medium text-muted-foreground">{permission}</li>
      ))}
    </ul>
  )
)
