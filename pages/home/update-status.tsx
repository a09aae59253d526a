// The version in Home's header with its panel, and the pill beside the buttons that tells of an update.

import { ArrowsClockwiseIcon, CheckCircleIcon, CheckIcon, CircleNotchIcon, DownloadSimpleIcon, WarningIcon } from '@phosphor-icons/react'
import { useCallback, useEffect, useState, type ReactNode } from 'react'
import { toast } from 'sonner'
import type { UpdateStatusSummary } from '../../bridge/update-records'
import { pageObjects } from '../shell/page-objects'
import { Button } from '../shell/ui/button'
import { classes } from '../shell/ui/classes'
import { useTesterSetupInfo } from './browser-extension-copy'
import { viewUpdate, type UpdatePillView, type UpdateView } from './update-view'
import { VersionPopover } from './version-popover'

/**
 * Statuses that move on without the user; while one of them is held, the summary is polled.
 */
const busyUpdatePhases: UpdateStatusSummary['status'][] = ['checking', 'downloading', 'installing']
const POLL_MS = 1000

/** Null for either that has nothing to show. */
export function useUpdateStatus(): { version: ReactNode; pill: ReactNode } {
  const info = useTesterSetupInfo()
  const [summary, setSummary] = useState<UpdateStatusSummary | null>(null)
  const [checking, setChecking] = useState(false)
  const [hasChecked, setHasChecked] = useState(false)
  const [acting, setActing] = useState(false)

  // A failed or missing answer leaves the last summary in place, so a passing failure does not
  // blank the header. Being stable, the callback does not make the effects below start anew at
  // each render.
  const load = useCallback(async () => {
    const answer = await pageObjects.appApi?.getUpdateStatusSummary().catch(() => null)
    if (answer) setSummary(answer)
  }, [])
  useEffect(() => {
    void load()
    // A notice of the desktop may have led on meanwhile, or a later check.
    const refresh = () => void load()
    window.addEventListener('focus', refresh)
    return () => window.removeEventListener('focus', refresh)
  }, [load])
  // Reduced to a boolean so that the timer survives a new summary of the same kind: a download
  // going from 42 to 43 percent leaves the interval running, and it is cleared once the status is
  // no longer busy.
  const isBusy = summary !== null && busyUpdatePhases.includes(summary.status)
  useEffect(() => {
    if (!isBusy) return
    const timer = setInterval(() => void load(), POLL_MS)
    return () => clearInterval(timer)
  }, [isBusy, load])

  // The order matters: the host is asked, the summary is loaded, and only then do the flags
  // change, so the panel goes from "Checking" straight to the new result without showing the old
  // one between.
  const check = async () => {
    setChecking(true)
    // Shows the check at once and drops the outcome of the last installation. The status also
    // counts as busy, so if the load below brings no answer, polling goes on until one comes. A
    // summary that is still null stays null, and the checking flag alone carries the display.
    setSummary((kept) => kept && { ...kept, status: 'checking', lastInstall: null })
    // A rejected check is swallowed here; what the user reads comes from the summary loaded next.
    await pageObjects.appApi?.checkForAppUpdates({ inline: true }).catch(() => {})
    await load()
    setChecking(false)
    setHasChecked(true)
  }
  // Serves the offer as well as a retry. The acting flag disables the buttons for the whole
  // course, including the load, so a second click cannot start the same step twice.
  const act = async () => {
    setActing(true)
    const host = pageObjects.appApi
    // Only "ready" leads to the installation; every other status that offers this action goes
    // through the download call. A rejection becomes null and so raises no toast.
    const answer = await (summary?.status === 'ready' ? host?.installDownloadedUpdate() : host?.downloadAvailableUpdate(true))?.catch(() => null)
    if (answer?.success === false && answer.message) toast.error("Couldn't start the update", { description: answer.message })
    await load()
    setActing(false)
  }

  // Stands below all hooks, because React needs them called in the same order at every render,
  // with or without the info.
  if (!info) return { version: null, pill: null }
  const view = viewUpdate(summary, { checking, hasChecked, acting })
  // Typed over the view's actions, so a new action without a handler fails to compile. Panel
  // button and pill both look up the same entry and therefore do the same thing.
  const run: Record<UpdateView['action'], () => void> = {
    'download-installer': () => void pageObjects.appApi?.openExternalUrl(info.installerUrl),
    act: () => void act(),
    check: () => void check(),
  }
  const label = `v${info.appVersion}`
  return {
    version: (
      <VersionPopover label={label} busy={checking} ok={view.upToDate} dot={view.dot}>
        <header className="flex items-baseline justify-between">
          <h2 className="font-semibold">Tavrix</h2>
          <span className="text-xs text-muted-foreground tabular-nums">{label}</span>
        </header>
        <p role="status" className="mt-1.5 flex items-start gap-1.5 text-xs leading-relaxed whitespace-pre-line text-muted-foreground select-text">
          {view.upToDate && <CheckCircleIcon size={14} weight="fill" className="mt-0.5 shrink-0 text-success" />}
          <span className="min-w-0 break-words">{view.message}</span>
        </p>
        <div className="mt-3 flex justify-end">
          <Button size="sm" variant={view.action === 'check' ? 'outline' : 'default'} disabled={view.disabled} onClick={run[view.action]}>
            {view.action === 'check' && <ArrowsClockwiseIcon size={14} className={classes(checking && 'animate-spin')} />}
            {view.action === 'act' && acting && <CircleNotchIcon size={14} className="animate-spin" />}
            {view.actionLabel}
          </Button>
        </div>
      </VersionPopover>
    ),
    pill: view.pill && <UpdatePill {...view.pill} acting={acting} onClick={run[view.action]} />,
  }
}

/**
 * A failure or an offer is a button that runs the view's action; progress and a finished update
 * are plain text, since there is nothing to click. Only the offer is disabled while acting.
 */
function UpdatePill({ kind, label, tooltip, percent, acting, onClick }: UpdatePillView & { acting: boolean; onClick: () => void }) {
  if (kind === 'failed') {
    return (
      <Button variant="outline" size="sm" title={tooltip} className="text-warning" onClick={onClick}>
        <WarningIcon size={14} weight="fill" />
        {label}
        <DownloadSimpleIcon size={14} />
      </Button>
    )
  }
  if (kind === 'offer') return <Button variant="outline" size="sm" title={tooltip} disabled={acting} onClick={onClick}>{label}</Button>
  // The bar comes before the label and is positioned absolutely, so the label is made relative to
  // be painted above it. Without a percentage, as when installing, there is no bar.
  return (
    <span
      title={tooltip}
      data-no-window-drag
      className="relative flex h-7 items-center gap-1.5 overflow-hidden rounded-full border px-3 text-xs whitespace-nowrap tabular-nums"
    >
      {percent !== undefined && (
        <span className="absolute inset-y-0 left-0 bg-accent/20 transition-[width] duration-500" style={{ width: `${percent}%` }} />
      )}
      {kind === 'updated' && <CheckIcon size={13} weight="bold" className="text-success" />}
      <span className="relative">{label}</span>
    </span>
  )
}
