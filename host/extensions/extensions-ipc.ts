// Which extensions there are. Their code runs in the editor's page alone, which gets their files from the page server.

import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { extensionFilesRoot, type ExtensionInstallation } from '../../bridge/extension-records'
import { appApiOperations as operations } from '../../bridge/operations'
import { handle } from '../bridge'
import { PUBLIC_DIR, USER_DATA_DIR } from '../folders'
import { getDesktop } from '../running-desktop'
import { findFileInside } from './extension-manifest'
import { ExtensionRegistry } from './extension-registry'

const registry = new ExtensionRegistry(USER_DATA_DIR, join(PUBLIC_DIR, 'builtin-extensions'))

/** The file of a known extension that a page's address means. */
export async function findExtensionFile(requestPath: string): Promise<string | null> {
  const [id = '', _load, ...path] = requestPath.slice(`${extensionFilesRoot}/`.length).split('/').map(decodeURIComponent)
  const extension = registry.get(id)
  return extension && findFileInside(extension.path, path.join('/'))
}

export function registerExtensionIpc(): void {
  handle(operations.extensionsDiscover, () => registry.discover())
  handle(operations.extensionsList, registry.list)
  handle(operations.extensionsGet, (_page, id) => registry.get(id))
  handle(operations.extensionsEnable, (_page, id) => registry.setStatus(id, 'active'))
  handle(operations.extensionsDisable, (_page, id) => registry.setStatus(id, 'disabled'))
  handle(operations.extensionsInstallFromFolder, async (page): Promise<ExtensionInstallation> => {
    const picked = await getDesktop().dialogs.open({ parent: page, title: 'Select Extension Folder', pick: 'folder' })
    return picked?.[0] ? registry.install(picked[0]) : { success: false, reason: 'cancelled' }
  })
  handle(operations.extensionsUninstall, async (_page, id) => ({ success: await registry.uninstall(id) }))
  handle(operations.extensionsGetDirectory, () => registry.userFolder)
  handle(operations.extensionsOpenDirectory, async () => {
    try {
      await mkdir(registry.userFolder, { recursive: true })
      await getDesktop().system.openPath(registry.userFolder)
      return { success: true }
    } catch (error) {
      console.error('[extensions] Could not open their folder:', error)
      return { success: false }
    }
  })
}
