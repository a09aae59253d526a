// The notices that users get of an update.

import type { UpdateToastPayload } from '../../bridge/update-records'
import type { DownloadProgress } from '../../desktop/desktop'

/**
 * Bytes divided by this are what the notices call MB.
 */
export const MIB = 1_048_576
/**
 * Three hours: both the delay named in each notice and the default of scheduleUpdateReminder.
 */
export const REMIND_MS = 3 * 60 * 60_000

export interface NoticeFacts {
  version: string
  currentVersion: string
}

/**
 * The type of `rest` leaves out the versions and the delay, so a single notice can't replace them
 * although it is spread last.
 */
const notice = (facts: NoticeFacts, rest: Omit<UpdateToastPayload, keyof NoticeFacts | 'delayMs'>): UpdateToastPayload =>
  ({ ...facts, delayMs: REMIND_MS, ...rest })

export const availableNotice = (facts: NoticeFacts) => notice(facts, {
  phase: 'available',
  detail: 'Install the latest version now, or remind yourself to come back to it later.',
  primaryAction: 'install-and-restart',
})

export function downloadingNotice(facts: NoticeFacts, progress: Partial<DownloadProgress>): UpdateToastPayload {
  // Missing, infinite, NaN and negative values become undefined, so no such number gets into the
  // text.
  const known = (value: number | undefined) => value !== undefined && Number.isFinite(value) && value >= 0 ? value : undefined
  // Rounded before it is compared: 99.6 becomes 100 and already shows the text about finishing.
  const progressPercent = Math.min(100, Math.max(0, Math.round(progress.percent ?? 0)))
  const [transferredBytes, totalBytes] = [known(progress.transferredBytes), known(progress.totalBytes)]
  // Stays undefined unless both values are known, which selects the text without an amount. More
  // bytes than announced count as 0 left.
  const remainingBytes = transferredBytes === undefined || totalBytes === undefined ? undefined : Math.max(0, totalBytes - transferredBytes)
  return notice(facts, {
    phase: 'downloading',
    detail: progressPercent === 100 ? 'Finishing the update download. Tavrix will restart as soon as the installer is ready.'
      : remainingBytes === undefined ? 'Downloading the update now. Tavrix will restart when it finishes.'
        : `${(remainingBytes / MIB).toFixed(1)} MB left before Tavrix restarts.`,
    progressPercent, transferredBytes, totalBytes, remainingBytes, bytesPerSecond: known(progress.bytesPerSecond),
    primaryAction: 'install-and-restart',
  })
}

export const readyNotice = (facts: NoticeFacts) => notice(facts, {
  phase: 'ready',
  detail: 'The update is ready. Install and restart now, or remind yourself later.',
  primaryAction: 'install-and-restart',
})

/**
 * The action is the same as for an available update, so choosing it starts the download again.
 */
export const downloadErrorNotice = (facts: NoticeFacts, error: string) => notice(facts, {
  phase: 'error', detail: `The update could not be downloaded. ${error}`, primaryAction: 'install-and-restart',
})

/**
 * The default text also applies when `detail` is passed as undefined. There is no action, since
 * the user has nothing left to decide.
 */
export const installingNotice = (facts: NoticeFacts, detail = `Tavrix will close and reopen on ${facts.version} in a few seconds.`) =>
  notice(facts, { phase: 'installing', detail })

/** Without an installer's address, the same can be tried again. */
export const installErrorNotice = (facts: NoticeFacts, error: string, installerUrl: string | null) => notice(facts, {
  phase: 'error', detail: error, ...(installerUrl ? { primaryAction: 'download-installer', installerUrl } : { primaryAction: 'install-and-restart' }),
})
