// Which extensions there are. Their code runs in the editor's page alone, which gets their files from the page server.

import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { extensionFilesRoot, type ExtensionInstallation, type InstalledExtension } from '../../bridge/extension-records'
import { appApiOperations as operations } from '../../bridge/operations'
import type { DesktopWindow } from '../../desktop/desktop'
import { whileSwitching } from '../windows/application-life'
import { handle } from '../bridge'
import { openEditorWindow } from '../windows/editor-window'
import { PUBLIC_DIR, USER_DATA_DIR } from '../storage/folders'
import { getDesktop } from '../running-desktop'
import { whenPainted } from '../windows/windows'
import { findFileInside } from './extension-manifest'
import { ExtensionRegistry } from './extension-registry'
import { ExtensionWatch } from './extension-watch'

const registry = new ExtensionRegistry(USER_DATA_DIR, join(PUBLIC_DIR, 'builtin-extensions'))
/**
 * The mark lies in the user-data folder, so it outlives this process and the next start can read
 * it. `offerToOpenAgain` may be named before its place in the file, as function declarations are
 * hoisted.
 */
const watch = new ExtensionWatch(join(USER_DATA_DIR, 'extensions-at-work'), offerToOpenAgain)

/** The file of a known extension that a page's address means. */
export async function findExtensionFile(requestPath: string): Promise<string | null> {
  // Below the root come the id, a segment that is dropped, and the path inside the extension:
  // `a%20b/7/lib/main.js` means `lib/main.js` of `a b`. Splitting comes before decoding, so an
  // encoded slash cannot shift the segments. A malformed escape throws and rejects the promise.
  const [id = '', _load, ...path] = requestPath.slice(`${extensionFilesRoot}/`.length).split('/').map(decodeURIComponent)
  const extension = registry.get(id)
  return extension && findFileInside(extension.path, path.join('/'))
}

/** What the user has installed stays off after an editor that it held up: it would hold up this one, too. */
async function discover(page: DesktopWindow): Promise<InstalledExtension[]> {
  const running = (await registry.discover()).filter(({ status, builtin }) => status === 'active' && !builtin)
  // The order matters, as `begin` clears the mark and starts the questions: it is left out when
  // nothing installed by the user would run. It answers false for a page it already follows, so
  // discovering again from the same page turns nothing off.
  if (running.length === 0 || !watch.begin(page)) return registry.list()
  for (const { manifest } of running) {
    // Caught for each one, so that a failure does not keep the rest from being turned off.
    await registry.setStatus(manifest.id, 'disabled').catch((error) => console.error('[extensions] Will be on again at the next start:', error))
  }
  const names = running.map(({ manifest }) => manifest.name).join(', ')
  // Not awaited: the page gets its list without waiting for the user to click.
  whenPainted(page, () => void getDesktop().dialogs.message({
    parent: page,
    kind: 'warning',
    title: 'Tavrix',
    message: `The editor stopped answering while extensions ran. Those that you installed are now off: ${names}.`,
    detail: 'Turn them on again one by one under Extensions to find the one at fault.',
    buttons: ['OK'],
  }))
  // Listed after the changes of status, not taken from `running`, which was gathered before them.
  return registry.list()
}

/** No click reaches a page that is held up, not even one that closes it. */
async function offerToOpenAgain(page: DesktopWindow): Promise<void> {
  const answer = await getDesktop().dialogs.message({
    kind: 'warning',
    title: 'Tavrix',
    message: 'The editor does not answer. One of your extensions may be holding it up.',
    detail: 'Opened again, it leaves out those that you installed. What you changed just before it stopped may be missing.',
    buttons: ['Open Again', 'Wait'],
    defaultButton: 1,
    cancelButton: 1,
  })
  // The answer is the button's position, and the page may have closed by itself while the question
  // stood. After "Wait", the watch calls again once 60 more questions have gone unanswered.
  if (answer !== 0 || page.isGone()) return
  await whileSwitching(async () => {
    // Has to come before `destroy`: the watch reads it when the page closes and then keeps the
    // mark, even if the page has answered meanwhile. The new editor's `discover` finds that mark
    // and turns the extensions off.
    watch.giveUp()
    page.destroy({ hangs: true })
    await openEditorWindow()
  })
}

/** Its author may have written it right there. */
async function mayRemove(page: DesktopWindow, id: string): Promise<boolean> {
  const extension = registry.get(id)
  // Nothing to confirm for an unknown id or a built-in one; what becomes of the request is then up
  // to `registry.uninstall`.
  if (!extension || extension.builtin) return true
  return await getDesktop().dialogs.message({
    parent: page,
    kind: 'warning',
    title: 'Uninstall Extension',
    message: `Uninstall "${extension.manifest.name}"?`,
    detail: `This deletes its folder with everything in it:\n${extension.path}`,
    buttons: ['Uninstall', 'Cancel'],
    defaultButton: 1,
    cancelButton: 1,
  }) === 0
}

export function registerExtensionIpc(): void {
  handle(operations.extensionsDiscover, discover)
  handle(operations.extensionsList, registry.list)
  handle(operations.extensionsGet, (_page, id) => registry.get(id))
  handle(operations.extensionsEnable, (page, id) => {
    // Compared with `false`, as an unknown id gives `undefined` and must not start the watch
    // either. It starts before the status changes, so the page is followed before the extension
    // counts as active.
    if (registry.get(id)?.builtin === false) watch.begin(page)
    return registry.setStatus(id, 'active')
  })
  handle(operations.extensionsDisable, (_page, id) => registry.setStatus(id, 'disabled'))
  handle(operations.extensionsInstallFromFolder, async (page): Promise<ExtensionInstallation> => {
    const picked = await getDesktop().dialogs.open({ parent: page, title: 'Select Extension Folder', pick: 'folder' })
    return picked?.[0] ? registry.install(picked[0]) : { success: false, reason: 'cancelled' }
  })
  handle(operations.extensionsUninstall, async (page, id) => {
    const canceled = !(await mayRemove(page, id))
    // A refusal skips `uninstall` and gives `{ success: false, canceled: true }`, which the page
    // can tell from a removal that failed.
    return { success: !canceled && await registry.uninstall(id), canceled }
  })
  handle(operations.extensionsGetDirectory, () => registry.userFolder)
  handle(operations.extensionsOpenDirectory, async () => {
    try {
      // The folder may not exist yet; with `recursive`, one that does is no error.
      await mkdir(registry.userFolder, { recursive: true })
      await getDesktop().system.openPath(registry.userFolder)
      return { success: true }
    } catch (error) {
      console.error('[extensions] Could not open their folder:', error)
      return { success: false }
    }
  })
}
