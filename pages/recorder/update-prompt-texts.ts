/*
 * Turns an update notice into the words of the prompt: its title, its main button and the figures
 * of a download. Sizes and speed go through one formatter, whose null makes a label drop out of
 * the list.
 */
import type { UpdateToastPayload } from '../../bridge/update-records'

const MIB = 1_048_576

export function updatePromptTitle({ version, phase, primaryAction, isPreview }: UpdateToastPayload): string {
  if (isPreview) return 'Update Prompt Preview'
  switch (phase) {
    case 'available': return `Tavrix ${version} is available`
    case 'downloading': return `Downloading Tavrix ${version}`
    case 'ready': return `Tavrix ${version} is ready`
    case 'installing': return `Installing Tavrix ${version}`
    // The phase does not say which step failed; the action offered next does.
    case 'error':
      return primaryAction === 'retry-check' ? 'Could not check for updates'
        : primaryAction === 'download-installer' ? `Couldn't install Tavrix ${version}` : `Tavrix ${version} needs attention`
  }
}

export function updatePromptPrimaryLabel({ primaryAction }: UpdateToastPayload): string {
  return primaryAction === 'retry-check' ? 'Try Again' : primaryAction === 'download-installer' ? 'Download installer' : 'Install & Restart'
}

/** Null for a size that says nothing. */
export function formatUpdateBytes(bytes: number | undefined): string | null {
  // Zero counts as unknown too, so a download with nothing left shows no "Left" label.
  if (bytes === undefined || !Number.isFinite(bytes) || bytes <= 0) return null
  const mib = bytes / MIB
  // One decimal below 100 and none from there: 1.5 MiB reads '1.5 MB', 150.4 reads '150 MB', and
  // 2048 becomes '2.0 GB'.
  return mib >= 1024 ? `${(mib / 1024).toFixed(1)} GB` : `${mib.toFixed(mib >= 100 ? 0 : 1)} MB`
}

export function progressLabels({ transferredBytes, totalBytes, remainingBytes, bytesPerSecond }: UpdateToastPayload): string[] {
  const [done, total, left, speed] = [transferredBytes, totalBytes, remainingBytes, bytesPerSecond].map(formatUpdateBytes)
  return [
    done && `Downloaded: ${total ? `${done} / ${total}` : done}`,
    left && `Left: ${left}`,
    speed && `Speed: ${speed}/s`,
  ].filter((label) => label !== null)
}
