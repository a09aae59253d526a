import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { extensionPermissions, type ExtensionManifest } from '../../bridge/extension-records'
import { isJsonObject, parseJsonText } from '../storage/json-file'
import { isFile, isPathInside, realPathOrNull } from '../media/recording-files'

/** The second is the earlier name. */
const manifestNames = ['tavrix-extension.json', 'kestova-extension.json']

const idPattern = /^[a-z0-9][a-z0-9._-]*$/i

/** The real path of a file that an extension names. Null when there is none, or when it lies outside the folder or behind a link that does. */
export async function findFileInside(folder: string, path: string): Promise<string | null> {
  const [root, file] = await Promise.all([realPathOrNull(folder), realPathOrNull(resolve(folder, path))])
  return root && file && isPathInside(file, root) && (await isFile(file)) ? file : null
}

export async function findManifestFile(folder: string): Promise<string | null> {
  for (const name of manifestNames) {
    const file = await findFileInside(folder, name)
    if (file) return file
  }
  return null
}

/** Null for a manifest that cannot be used. Rejects when the file cannot be read or is no JSON. */
export async function readManifest(file: string, folder: string): Promise<ExtensionManifest | null> {
  return validateExtensionManifest(parseJsonText(await readFile(file, 'utf8')), folder)
}

const isNonEmptyText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const textOrNone = (value: unknown) => (typeof value === 'string' ? value : undefined)

function validateExtensionManifest(value: unknown, folder: string): ExtensionManifest | null {
  if (!isJsonObject(value)) return null
  const { id, name, version, main, permissions, contributes } = value
  if (!isNonEmptyText(id) || !idPattern.test(id) || !isNonEmptyText(name) || typeof version !== 'string' || !isNonEmptyText(main)) return null
  if (!isPathInside(resolve(folder, main), resolve(folder))) {
    console.warn(`[extensions] Extension ${id}: main entry escapes extension directory`)
    return null
  }
  const named: unknown[] = Array.isArray(permissions) ? permissions : []
  return {
    id,
    name,
    version,
    description: textOrNone(value.description) ?? '',
    author: textOrNone(value.author),
    homepage: textOrNone(value.homepage),
    license: textOrNone(value.license),
    engine: textOrNone(value.engine),
    icon: textOrNone(value.icon),
    main,
    permissions: named.flatMap((each) => extensionPermissions.filter((permission) => permission === each)),
    contributes: typeof contributes === 'object' && contributes !== null ? contributes : undefined,
  }
}
