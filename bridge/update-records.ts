// What the updater tells its pages.

export type UpdatePhase = 'available' | 'downloading' | 'ready' | 'installing' | 'error'

/** The notice that the user gets of an update. */
export interface UpdateToastPayload {
  version: string
  currentVersion: string
  phase: UpdatePhase
  /** The sentence under the title. */
  detail: string
  /** The reminder that is offered. */
  delayMs: number
  /** The following five only while downloading, 0 to 100, and where known. */
  progressPercent?: number
  transferredBytes?: number
  totalBytes?: number
  remainingBytes?: number
  bytesPerSecond?: number
  primaryAction?: 'install-and-restart' | 'download-installer' | 'retry-check'
  /** With "download-installer". */
  installerUrl?: string
  /** For trying the notice out; nothing is installed. */
  isPreview?: boolean
}

export interface UpdateStatusSummary {
  status: 'idle' | 'checking' | 'available' | 'up-to-date' | 'downloading' | 'ready' | 'installing' | 'error'
  currentVersion: string
  availableVersion: string | null
  detail?: string
  /** With "error": what failed and can be tried again: a download, or an installation for which the machine lacked a package. */
  canRetry?: 'download' | 'install'
  /** Why a check that the user asked for found no answer. Nothing else has changed by it. */
  checkFailure?: string
  progressPercent?: number
  /** How the last installation ended, for one run after it. */
  lastInstall?: LastInstall | null
}

export interface LastInstall {
  from: string
  to: string
  ok: boolean
}
