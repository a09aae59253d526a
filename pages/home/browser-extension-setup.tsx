// For testers without the extension of the browser's store: loads, updates and shows the copy that this release brings.

import { FolderOpenIcon, PuzzlePieceIcon } from '@phosphor-icons/react'
import { useState } from 'react'
import { toast } from 'sonner'
import { pageObjects } from '../shell/page-objects'
import { Button } from '../shell/ui/button'
import { downloadExtensionCopy, useExtensionCopy, useTesterSetupInfo } from './browser-extension-copy'

/**
 * Stands both in the toast and in the notes below the controls, so that the advice can still be
 * read after the toast is closed.
 */
const moveOnce =
  'On the browser’s extensions page, remove the old Wrenlow entry and load the new folder unpacked. This once only: from then on, press ↻ on its entry.'

/**
 * Answers whether a new copy has arrived, which decides if the caller unfolds the steps. Failures
 * come back from `downloadExtensionCopy` as an answer with `ok: false`, so they end in a toast and
 * not in a rejected promise.
 */
async function download(): Promise<boolean> {
  const answer = await downloadExtensionCopy()
  if (!answer.ok) {
    toast.error('Couldn’t download the extension', { description: answer.error || 'Unknown error.' })
    return false
  }
  // Not awaited: the toast appears without waiting for the folder to open.
  void pageObjects.appApi?.testerRevealExtension()
  if (answer.movedFromLegacy) {
    // Stays until it is closed by hand, because a moved folder asks the user to do something,
    // whereas the ordinary success below may fade.
    toast.warning(`Chrome extension ${answer.version} moved to Downloads`, { description: moveOnce, duration: Infinity, closeButton: true })
  } else {
    toast.success(`Chrome extension ${answer.version} is ready`, {
      description: 'Its folder is open in Downloads. Load it on the browser’s extensions page.',
    })
  }
  return true
}

/**
 * Whether a download runs and whether the copy moved comes from a store that all instances share,
 * so a card and a banner shown together agree. Whether the steps are unfolded belongs to each
 * instance alone.
 */
export function BrowserExtensionSetup({ variant }: { variant: 'card' | 'banner' }) {
  const info = useTesterSetupInfo()
  const { state, downloading, moved } = useExtensionCopy()
  const [showsSteps, setShowsSteps] = useState(false)
  // Nothing is drawn until the host has answered both questions; if either fails, it stays that
  // way. The returns must come after the hooks, since React needs the same hooks in each render.
  if (!info || !state) return null
  const { installedPath, installedVersion, availableVersion } = state
  // Versions are compared as plain text, not by order: any difference counts, even an installed
  // copy that is newer. As long as one of the two is unknown, nothing is outdated, and so no
  // banner appears.
  const outdated = installedVersion !== null && availableVersion !== null && installedVersion !== availableVersion
  const isBanner = variant === 'banner'
  if (isBanner && !outdated) return null

  // The order of the cases matters: a running download hides the others, and a missing copy comes
  // before the comparison. Installed 1.2 with 1.3 available gives “Update to 1.3”, and 1.3 with
  // 1.3 gives “Re-download”.
  const action = downloading ? 'Downloading…' : !installedVersion ? 'Download' : outdated ? `Update to ${availableVersion}` : 'Re-download'
  const controls = (
    <>
      <Button variant="ghost" size="sm" aria-expanded={showsSteps} onClick={() => setShowsSteps(!showsSteps)}>How to install</Button>
      {installedPath && (
        <Button
          variant="ghost" size="icon" className="size-7" aria-label="Show extension folder" title={`Show folder — ${installedPath}`}
          onClick={() => void pageObjects.appApi?.testerRevealExtension()}
        >
          <FolderOpenIcon size={16} />
        </Button>
      )}
      <Button
        size="sm" variant={!installedVersion || outdated ? 'default' : 'outline'} disabled={downloading}
        onClick={() => void download().then((done) => done && setShowsSteps(true))}
      >
        {action}
      </Button>
    </>
  )
  // The note on the move follows the last successful download, while the steps open by their own
  // button or after a download that worked.
  const notes = (
    <>
      {moved && <p className="mt-2 text-xs leading-relaxed text-warning">The extension moved to your Downloads folder. {moveOnce}</p>}
      {showsSteps && <InstallSteps />}
    </>
  )
  if (isBanner) {
    return (
      <aside className="rounded-xl border bg-surface px-3.5 py-2.5 shadow-low">
        <div className="flex items-center gap-2">
          <PuzzlePieceIcon size={18} className="shrink-0 text-warning" />
          <p className="flex-1 leading-snug">
            Your Chrome extension copy is out of date ({installedVersion} → {availableVersion}) — an old copy captures nothing.
          </p>
          {controls}
        </div>
        {notes}
      </aside>
    )
  }
  return (
    <div className="mt-3 border-t pt-3">
      <p className="mb-1.5 text-xs" title="The copy of the extension this Tavrix build ships, for testers without the Web Store one">
        Tester copy{installedVersion && ` ${installedVersion}`}
      </p>
      <div className="flex items-center justify-end gap-1">{controls}</div>
      {notes}
    </div>
  )
}

function InstallSteps() {
  return (
    <ol className="mt-2 list-decimal space-y-1 pl-4 text-xs leading-relaxed text-muted-foreground marker:text-faint-foreground">
      <li>Open the browser’s extensions page and turn on <strong className="font-medium text-foreground">Developer mode</strong>.</li>
      <li><strong className="font-medium text-foreground">Load unpacked</strong> → pick the folder in Downloads.</li>
      <li>Later updates: press <strong className="font-medium text-foreground">↻</strong> on that entry — never Load unpacked again.</li>
    </ol>
  )
}
