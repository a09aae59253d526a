// What Home's header says of updates, from what the host has told.

import type { UpdateStatusSummary } from '../../bridge/update-records'

/**
 * What the page itself knows and the host's summary does not tell; the caller keeps it in its own
 * state.
 */
export interface UpdateActivity {
  /** A check that the user asked for runs. */
  checking: boolean
  /** One has come to its end. */
  hasChecked: boolean
  /** An update is being started. */
  acting: boolean
}

export interface UpdatePillView {
  kind: 'failed' | 'offer' | 'downloading' | 'installing' | 'updated'
  label: string
  tooltip: string
  /** While downloading, 0 to 100. */
  percent?: number
}

export interface UpdateView {
  message: string
  upToDate: boolean
  /** Something waits for the user. */
  dot: boolean
  /**
   * The caller maps this to a handler, and it serves panel button and pill alike.
   */
  action: 'download-installer' | 'act' | 'check'
  actionLabel: string
  disabled: boolean
  pill: UpdatePillView | null
}

/**
 * Pure: the same summary and activity give the same view. The facts are derived first, then
 * message, pill and action each test them in order, failure before offer, so that the three agree.
 */
export function viewUpdate(summary: UpdateStatusSummary | null, { checking, hasChecked, acting }: UpdateActivity): UpdateView {
  // The user's own check overrides the host's status, and a summary not yet loaded counts as idle.
  const status = checking ? 'checking' : summary?.status ?? 'idle'
  const version = summary?.availableVersion
  const last = summary?.lastInstall
  // An installation that failed earlier still counts under a status such as "up-to-date", but is
  // left out while a check runs.
  const failed = status === 'error' || (last?.ok === false && status !== 'checking')
  const upToDate = status === 'up-to-date' && !last && !summary?.checkFailure
  /** Otherwise a failed update leads to the installer. */
  const canRetry = status === 'error' ? summary?.canRetry : undefined
  // Whole and within bounds for the bar's width: 42.6 gives 43, 120 gives 100, and a missing value
  // gives 0.
  const percent = Math.min(100, Math.max(0, Math.round(summary?.progressPercent ?? 0)))
  const isOffer = status === 'available' || status === 'ready' || canRetry !== undefined
  const offer = status === 'ready' ? 'Restart to update' : canRetry === 'install' ? 'Try again' : `Update to ${version}`
  // Empty without a version on offer, which lets the failure tooltip leave out its brackets. A
  // version can only come from a summary, so the assertion holds.
  const step = version ? `${summary!.currentVersion} → ${version}` : ''

  // The first match wins. A failed check is told before a failed update, and a retryable download
  // before the general failure, whose wording speaks of installing.
  function message(): string {
    if (checking) return 'Checking for updates…'
    if (summary?.checkFailure) return `Couldn't check for updates. ${summary.checkFailure}`
    // The detail is used under "error" alone; when there is none, trim removes the space left at
    // the end.
    const reason = (status === 'error' && summary?.detail) || ''
    if (canRetry === 'download') return `The update couldn't be downloaded. ${reason}`.trim()
    if (failed) return `The last update didn't install. ${reason}`.trim()
    if (status === 'available') return `Version ${version} is available.`
    if (status === 'ready') return `Version ${version} is downloaded — restart to finish.`
    if (status === 'downloading') return `Downloading ${version}… ${percent}%`
    if (status === 'installing') return `Installing ${version}…`
    if (last?.ok) return `Updated from ${last.from} to ${last.to}.`
    if (upToDate) return "You're on the latest version."
    // Still idle after a finished check means that the check led to no other status.
    return hasChecked && status === 'idle' ? 'Updates only work in an installed build.' : 'Check whether a newer version is out.'
  }

  function pill(): UpdatePillView | null {
    if (failed) {
      // A failed installation without a retry names the version it aimed at. Otherwise the host's
      // detail is quoted, less its own full stop, because one is added: "The disk is full." keeps
      // one, and "Missing on this machine: ffmpeg" gains one.
      const reason = last?.ok === false && !canRetry
        ? `The update to ${last.to} didn't install — you're still on ${summary!.currentVersion}.`
        : `Update failed${step && ` (${step})`}: ${(summary?.detail || 'unknown error').replace(/\.$/, '')}.`
      return { kind: 'failed', label: 'Update failed', tooltip: `${reason} ${canRetry === 'install' ? 'Click to try again.' : canRetry ? 'Click to load it again.' : 'Download the installer instead.'}` }
    }
    if (isOffer) return { kind: 'offer', label: acting ? 'Starting…' : offer, tooltip: `New version: ${step}` }
    if (status === 'downloading') return { kind: 'downloading', label: `Updating · ${percent}%`, tooltip: `Downloading ${step}`, percent }
    if (status === 'installing') return { kind: 'installing', label: 'Installing…', tooltip: `Installing ${step} — Tavrix will close and reopen.` }
    // Hidden during a check, so that old news does not stand beside a running one.
    if (last?.ok && status !== 'checking') return { kind: 'updated', label: `Updated to ${last.to}`, tooltip: `Updated from ${last.from} to ${last.to}` }
    return null
  }

  // The installer is offered only for a failure that cannot be retried. A retryable one falls
  // through to the offer, where acting disables the button; the check is disabled while a check,
  // download or installation runs.
  return {
    message: message(),
    upToDate,
    dot: isOffer || failed,
    pill: pill(),
    ...(failed && !canRetry ? { action: 'download-installer', actionLabel: 'Download installer', disabled: false }
      : isOffer ? { action: 'act', actionLabel: offer, disabled: acting }
        : { action: 'check', actionLabel: checking ? 'Checking…' : 'Check for updates', disabled: checking || status === 'downloading' || status === 'installing' }),
  }
}
