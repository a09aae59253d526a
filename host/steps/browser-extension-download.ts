// Loads the companion extension for testers from the maker's server and puts it in place of the copy in the Downloads folder.

import { execFile } from 'node:child_process'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import * as z from 'zod/mini'
import { errorText } from '../../bridge/error-text'
import type { BrowserExtensionState, ExtensionDownload } from '../../bridge/records'
import { readBody } from '../../desktop/read-body'
import { USER_DATA_DIR } from '../storage/folders'
import { isMissingFile, parseJsonText, readRecord, renameIfThere, replaceFile } from '../storage/json-file'
import { appVersion, getCdnBase, hasServer } from '../release'
import { isSignedByMaker } from '../release-signature'
import { makeTempFolder, removeFolder } from '../storage/temp-folders'
import { getBrowserExtensionDir, readExtensionVersion } from './browser-extension-folder'

const ARCHIVE = 'wrenlow-extension.zip'
/** Where earlier releases kept the extension. */
const legacyDir = join(USER_DATA_DIR, 'chrome-extension')
/** For which release the copy was loaded. */
const installFile = join(USER_DATA_DIR, 'extension-install.json')

const UNPACK_LIMIT_MS = 60_000

interface Limits { timeMs: number; bytes: number }
const shortAnswer: Limits = { timeMs: 15_000, bytes: 1024 ** 2 }
const wholeArchive: Limits = { timeMs: 5 * 60_000, bytes: 200 * 1024 ** 2 }

interface Answer { ok: boolean; status: number; body: Buffer }

/** Null when the server cannot be reached or does not come to an end. */
async function load(address: string | URL, limits: Limits): Promise<Answer | null> {
  try {
    const answer = await fetch(address, { headers: { 'cache-control': 'no-cache' }, signal: AbortSignal.timeout(limits.timeMs) })
    const body = await readBody(answer, limits.bytes)
    return body && { ok: answer.ok, status: answer.status, body }
  } catch {
    return null
  }
}

const releaseInfo = z.object({ version: z.string(), zipUrl: z.string() })

async function fetchLatestExtensionRelease(): Promise<z.infer<typeof releaseInfo> | null> {
  const answer = await load(`${getCdnBase()}/latest/extension.json`, shortAnswer)
  if (!answer?.ok) return null
  try {
    return z.parse(releaseInfo, parseJsonText(answer.body.toString()))
  } catch {
    return null
  }
}

class Refusal extends Error {}

/** One after another: they share the place where an archive is unpacked. */
let lastDownload: Promise<unknown> = Promise.resolve()

/** What is there stays as it is until a whole and signed extension takes its place. */
export function downloadBrowserExtension(options: { exactReleaseOnly?: boolean } = {}): Promise<ExtensionDownload> {
  const download = lastDownload.then(() => replaceExtension(options)).catch((error: unknown): ExtensionDownload => {
    if (!(error instanceof Refusal)) console.error('The extension could not be replaced:', error)
    return { ok: false, error: errorText(error) }
  })
  lastDownload = download
  return download
}

async function replaceExtension({ exactReleaseOnly = false }): Promise<ExtensionDownload> {
  const archive = await loadSignedArchive(exactReleaseOnly)
  const folder = await getBrowserExtensionDir()
  const incoming = `${folder}.incoming`
  const work = await makeTempFolder('extension')
  try {
    const path = join(work, ARCHIVE)
    await writeFile(path, archive)
    await rm(incoming, { recursive: true, force: true })
    await mkdir(incoming, { recursive: true })
    await extractZip(path, incoming)
    const version = await readExtensionVersion(incoming)
    if (!version) throw new Refusal('The downloaded bundle has no manifest.json — it is not a Chrome extension.')
    await swapFolder(incoming, folder)
    const movedFromLegacy = await removeLegacy()
    await replaceFile(installFile, JSON.stringify({ appVersion, at: new Date().toISOString() })).catch(() => {})
    return { ok: true, path: folder, version, movedFromLegacy }
  } finally {
    await Promise.all([work, incoming].map(removeFolder))
  }
}

async function loadSignedArchive(exactReleaseOnly: boolean): Promise<Buffer> {
  if (!hasServer()) throw new Refusal('This Tavrix does not know where its browser extension is published. Start it with the address of its maker’s server in TAVRIX_CDN_BASE.')
  let address = `${getCdnBase()}/${appVersion}/${ARCHIVE}`
  let answer = await load(address, wholeArchive)
  if (!answer?.ok && exactReleaseOnly) throw new Refusal(`No extension is published for Tavrix ${appVersion}.`)
  if (!answer?.ok) {
    address = (await fetchLatestExtensionRelease())?.zipUrl ?? `${getCdnBase()}/latest/${ARCHIVE}`
    answer = await load(address, wholeArchive)
  }
  if (!answer) throw new Refusal('The download server could not be reached. Check the connection, then try again.')
  if (!answer.ok) throw new Refusal(`The download server answered ${answer.status}. The extension may not be published for this release yet.`)

  const archive = answer.body
  if (archive.length < 4 || !archive.toString('latin1', 0, 2).startsWith('PK')) {
    throw new Refusal('The downloaded file is not a zip. Tell the team the release is broken.')
  }
  const signature = await load(signatureOf(address), shortAnswer)
  const isSigned = await isSignedByMaker(archive, signature?.ok ? signature.body : Buffer.of())
  if (isSigned === null) throw new Refusal('This build of Tavrix has no key to check downloads with. Install a released version, then try again.')
  if (!isSigned) throw new Refusal('The downloaded extension does not carry the maker’s signature, so it was not installed. Tell the team the release is broken.')
  return archive
}

/** Lies beside the archive. */
function signatureOf(address: string): URL {
  const url = new URL(address)
  url.pathname += '.sig'
  return url
}

async function extractZip(archive: string, folder: string): Promise<void> {
  // No path stands in the command, so none can be read as a part of it.
  const [program, args] = process.platform === 'win32'
    ? ['powershell.exe', ['-NoProfile', '-NonInteractive', '-Command',
      'Expand-Archive -LiteralPath $env:TAVRIX_ARCHIVE -DestinationPath $env:TAVRIX_FOLDER -Force -ErrorAction Stop']]
    : ['unzip', ['-o', '-q', archive, '-d', folder]]
  const env = { ...process.env, TAVRIX_ARCHIVE: archive, TAVRIX_FOLDER: folder }
  try {
    await promisify(execFile)(program, args, { env, timeout: UNPACK_LIMIT_MS })
  } catch (error) {
    if (isMissingFile(error)) throw new Refusal(`The program "${program}" is missing, which unpacks the extension. Install it, then try again.`)
    throw new Refusal(`The downloaded extension could not be unpacked. ${(error as { stderr?: string }).stderr?.trim() || errorText(error)}`)
  }
}

/** The browser runs the extension from this folder: there is always an old one or a new one, never a part. */
async function swapFolder(incoming: string, folder: string): Promise<void> {
  const previous = `${folder}.previous`
  await rm(previous, { recursive: true, force: true })
  const isThere = await renameIfThere(folder, previous)
  try {
    await rename(incoming, folder)
  } catch (error) {
    if (isThere) await rename(previous, folder)
    throw error
  }
  await rm(previous, { recursive: true, force: true }).catch((error) => console.warn('The old extension could not be removed:', error))
}

async function removeLegacy(): Promise<boolean> {
  if (legacyDir === await getBrowserExtensionDir() || !await readFile(join(legacyDir, 'manifest.json')).catch(() => null)) return false
  return rm(legacyDir, { recursive: true }).then(() => true, () => false)
}

/** A new release of the application brings its own extension; nothing is loaded for users without a copy. */
export async function refreshDownloadedExtension(): Promise<ExtensionDownload | { ok: true; skipped: true }> {
  if (!await readExtensionVersion(await getBrowserExtensionDir())) return { ok: true, skipped: true }
  if ((await readRecord(installFile)).appVersion === appVersion) return { ok: true, skipped: true }
  return downloadBrowserExtension({ exactReleaseOnly: true })
}

export async function getBrowserExtensionState(): Promise<BrowserExtensionState> {
  const folder = await getBrowserExtensionDir()
  const [installedVersion, latest] = await Promise.all([readExtensionVersion(folder), fetchLatestExtensionRelease()])
  return { installedPath: installedVersion && folder, installedVersion, availableVersion: latest?.version ?? null }
}
