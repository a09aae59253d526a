// What host and pages tell each other of extensions.

export const extensionPermissions = ['render', 'cursor', 'audio', 'timeline', 'ui', 'assets', 'export'] as const
export type ExtensionPermission = (typeof extensionPermissions)[number]

export interface ExtensionManifest {
  id: string
  name: string
  version: string
  description: string
  author?: string
  homepage?: string
  license?: string
  engine?: string
  /** A picture's path or address, or an icon's name. */
  icon?: string
  /** The entry script, relative to the folder. */
  main: string
  permissions: ExtensionPermission[]
  contributes?: object
}

/** Pages run what is "active"; "error" is never run. */
export type ExtensionStatus = 'installed' | 'active' | 'disabled' | 'error'

export interface InstalledExtension {
  manifest: ExtensionManifest
  status: ExtensionStatus
  /** The extension's folder. */
  path: string
  error?: string
  builtin: boolean
}

export type ExtensionInstallation = { success: true; extension: InstalledExtension } | { success: false; reason: string }

/** No page can load a script from a file's address, so the page server answers with the files of known extensions. */
export const extensionFilesRoot = '/extension-files'

/**
 * Where the page server has an extension's folder: after the root come the id and a word that means nothing to the
 * server. Each load takes a new word, or the page would keep the modules of an earlier version.
 */
export const extensionFilesPath = (id: string, load: string) => `${extensionFilesRoot}/${encodeURIComponent(id)}/${load}/`
