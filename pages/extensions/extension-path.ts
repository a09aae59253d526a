import { extensionFilesPath, type InstalledExtension } from '../../bridge/extension-records'
import { pathToFileUrl } from '../shell/file-url'

/** The address of a file inside a folder, which is given by its path or by its own address. Whatever leads out of it is refused. */
export function resolveExtensionPath(folder: string, path: string): string {
  const address = /^(file|https?):\/\//i.test(folder) ? folder : pathToFileUrl(folder)
  const base = new URL(address.endsWith('/') ? address : `${address}/`)
  const url = URL.canParse(path, base) ? new URL(path, base) : null
  const isInside = url?.protocol === base.protocol && url.host === base.host && `${url.pathname}/`.startsWith(base.pathname)
  // Whoever opens the file decodes the address, and these would then be separators.
  if (!isInside || /%(2f|5c)/i.test(url.pathname.slice(base.pathname.length))) throw new Error(`Invalid extension path: ${path}`)
  return url.href
}

/** Where the page loads the extension's files from. New each time, so that a new version's files are loaded too. */
export const extensionAddress = ({ manifest }: InstalledExtension) =>
  new URL(extensionFilesPath(manifest.id, crypto.randomUUID()), location.href).href

/** The entry script's address. The manifest names a file there, not an address. */
export const extensionModuleUrl = (extension: InstalledExtension) =>
  resolveExtensionPath(extensionAddress(extension), extension.manifest.main.split('/').map(encodeURIComponent).join('/'))
