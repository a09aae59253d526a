import { randomUUID } from 'node:crypto'
import { cp, lstat, mkdir, readdir, realpath, rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { errorText } from '../../bridge/error-text'
import type { ExtensionInstallation, ExtensionManifest, ExtensionStatus, InstalledExtension } from '../../bridge/extension-records'
import { renameIfThere, SettingsFile } from '../storage/json-file'
import { makeQueue } from '../storage/queue'
import { findFileInside, findManifestFile, readManifest } from './extension-manifest'

const noManifestIn = (folder: string) => `Invalid extension: missing or invalid tavrix-extension.json in ${folder}`

const placeholderManifest = (folder: string, description: string): ExtensionManifest =>
  ({ id: basename(folder), name: basename(folder), version: '0.0.0', description, main: '', permissions: [] })

const entryMissing = ({ main }: ExtensionManifest) => `Entry file not found: ${main}`

/** What a folder holds; null for one that is no extension. */
async function readExtension(path: string, builtin: boolean): Promise<InstalledExtension | null> {
  const file = await findManifestFile(path)
  if (!file) return null
  const unusable = (manifest: ExtensionManifest, error: string): InstalledExtension => ({ manifest, status: 'error', path, error, builtin })
  try {
    const manifest = await readManifest(file, path)
    if (!manifest) return unusable(placeholderManifest(path, 'Invalid manifest'), 'Invalid or incomplete manifest')
    if (!(await findFileInside(path, manifest.main))) return unusable(manifest, entryMissing(manifest))
    return { manifest, status: 'installed', path, builtin }
  } catch (error) {
    return unusable(placeholderManifest(path, 'Failed to load'), errorText(error))
  }
}

async function scanExtensionFolder(root: string, builtin: boolean): Promise<InstalledExtension[]> {
  const names = await readdir(root).catch(() => [])
  const found = await Promise.all(names.map(async (name) => {
    const path = join(root, name)
    const isFolder = await lstat(path).then((status) => status.isDirectory(), () => false)
    return isFolder ? readExtension(path, builtin) : null
  }))
  return found.filter((entry) => entry !== null)
}

/** Why a folder cannot be installed; null when it can. Only a manifest that is of no use names no entry file. */
const faultOf = (extension: InstalledExtension | null, source: string) => (extension?.manifest.main ? (extension.error ?? null) : noManifestIn(source))

const isStoredState = (value: unknown): value is ExtensionStatus => value === 'active' || value === 'disabled' || value === 'installed'

/** Which extensions there are, and which of them the user wants to run. Its tasks are done one after another. */
export class ExtensionRegistry {
  readonly userFolder: string
  /** Beside the user's extensions, so that folders move from one to the other in one step. */
  private readonly workshop: string
  private readonly states: SettingsFile
  private extensions = new Map<string, InstalledExtension>()
  private readonly inTurn = makeQueue()

  constructor(userDataFolder: string, private readonly builtinFolder: string) {
    this.userFolder = join(userDataFolder, 'extensions')
    this.workshop = join(userDataFolder, 'extension-installs')
    this.states = new SettingsFile(join(userDataFolder, 'extension-state.json'))
  }

  list = () => [...this.extensions.values()]
  get = (id: string) => this.extensions.get(id) ?? null

  /** Reads the folders anew. */
  discover(): Promise<InstalledExtension[]> {
    return this.inTurn(async () => {
      await mkdir(this.userFolder, { recursive: true })
      const [builtin, own, states] = await Promise.all([
        scanExtensionFolder(this.builtinFolder, true), scanExtensionFolder(this.userFolder, false), this.states.read(),
      ])
      const found = new Map<string, InstalledExtension>()
      // The user's own take the place of built-in ones. Of two that share an id, the one that was installed counts.
      for (const entry of [...builtin, ...own.sort((one, other) => Number(isInPlace(one)) - Number(isInPlace(other)))]) {
        const state = Object.hasOwn(states, entry.manifest.id) && states[entry.manifest.id]
        if (entry.status !== 'error') entry.status = isStoredState(state) ? state : entry.builtin ? 'active' : 'installed'
        found.set(entry.manifest.id, entry)
      }
      this.extensions = found
      return this.list()
    })
  }

  /** Whether the extension is known. */
  setStatus(id: string, status: 'active' | 'disabled'): Promise<boolean> {
    return this.inTurn(async () => {
      const entry = this.extensions.get(id)
      if (!entry) return false
      entry.status = status
      await this.states.merge({ [id]: status })
      return true
    })
  }

  /** Copies the folder to the user's extensions. The version that was there stays until the new one is known to be whole. */
  install(source: string): Promise<ExtensionInstallation> {
    return this.inTurn(async () => {
      const arriving = join(this.workshop, randomUUID())
      try {
        const fault = faultOf(await readExtension(source, false), source)
        if (fault) return { success: false, reason: fault }
        // Links stay as they are: one that leads out of the folder is no file of the extension's.
        await cp(await realpath(source), arriving, { recursive: true, verbatimSymlinks: true })
        const copy = await readExtension(arriving, false)
        const faultOfCopy = faultOf(copy, source)
        if (!copy || faultOfCopy) return { success: false, reason: faultOfCopy ?? noManifestIn(source) }
        const { id } = copy.manifest
        const extension = { ...copy, path: join(this.userFolder, id) }
        await this.putInPlace(arriving, extension.path)
        this.extensions.set(id, extension)
        await this.states.merge({ [id]: extension.status })
        return { success: true, extension }
      } catch (error) {
        console.error('[extensions] Could not install:', error)
        return { success: false, reason: errorText(error) }
      } finally {
        await removeFolder(arriving)
      }
    })
  }

  /** Built-in ones stay. */
  uninstall(id: string): Promise<boolean> {
    return this.inTurn(async () => {
      const entry = this.extensions.get(id)
      if (!entry || entry.builtin) return false
      try {
        await this.moveAway(entry.path)
        this.extensions.delete(id)
        await this.states.merge({ [id]: undefined })
        await removeFolder(this.workshop)
        return true
      } catch (error) {
        console.error('[extensions] Could not uninstall:', error)
        return false
      }
    })
  }

  private async putInPlace(arriving: string, target: string): Promise<void> {
    await mkdir(this.userFolder, { recursive: true })
    const earlier = await this.moveAway(target)
    try {
      await rename(arriving, target)
    } catch (error) {
      if (earlier) await rename(earlier, target)
      throw error
    }
    await removeFolder(this.workshop)
  }

  /** Takes a folder out of the user's extensions as a whole. Answers where it is now; null when there was none. */
  private async moveAway(folder: string): Promise<string | null> {
    await mkdir(this.workshop, { recursive: true })
    const away = join(this.workshop, randomUUID())
    return await renameIfThere(folder, away) ? away : null
  }
}

const isInPlace = ({ path, manifest }: InstalledExtension) => basename(path) === manifest.id

const removeFolder = (folder: string) =>
  rm(folder, { recursive: true, force: true }).catch((error) => console.warn('[extensions] Left behind:', error))
