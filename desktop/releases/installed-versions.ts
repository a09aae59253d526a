// The folder of an installed release: each version in a folder of its own, and a link that says which one starts.
//
//   Tavrix/versions/0.1.0/   Tavrix/current -> versions/0.1.0   Tavrix/tavrix -> current/tavrix
//
// The link changes in one step, so there is a version that starts whenever the machine or the application goes down. Until
// a new version has shown a window, "previous" leads to the one before it: a start that ends with an error goes back there.

import { existsSync } from 'node:fs'
import { access, constants, readdir, readFile, readlink, rename, rm, symlink } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { runProgram } from '../run-program'
import { isNewer } from './feed'
import { unpackRelease } from './release-archive'

const SYNC_LIMIT_MS = 120_000
const CHECK_LIMIT_MS = 60_000

export class InstalledVersions {
  readonly folder: string
  private readonly link: string
  private readonly previous: string

  constructor(private readonly root: string, private readonly running: string) {
    this.folder = join(root, 'versions')
    this.link = join(root, 'current')
    this.previous = join(root, 'previous')
  }

  /** Before anything is loaded that could not be put in place. */
  async requireWritable(): Promise<void> {
    if (!await readlink(this.link).catch(() => null)) {
      throw new Error('This copy of Tavrix does not lie in the folder that it was installed in, so it can’t replace itself.')
    }
    for (const folder of [this.root, this.folder]) {
      await access(folder, constants.W_OK).catch(() => {
        throw new Error(`Tavrix can’t write to ${folder}, so it can’t replace itself.`)
      })
    }
  }

  /** Unpacks a version into its folder, which is there whole or not at all. */
  async add(archive: string, version: string): Promise<void> {
    const target = join(this.folder, version)
    if (existsSync(target)) return
    const draft = `${target}.${process.pid}.new`
    try {
      await rm(draft, { recursive: true, force: true })
      await unpackRelease(archive, draft)
      const found = await readVersion(draft)
      if (found !== version) throw new Error(`The downloaded update is version ${found ?? 'unknown'}, expected ${version}.`)
      if (!isNewer(found, this.running)) throw new Error(`The downloaded update is version ${found}, which is not newer than this one.`)
      await requireStartable(draft)
      // Its files before its name: a machine that loses its power keeps what was written, in no certain order.
      await runProgram('sync', ['-f', draft], { timeLimitMs: SYNC_LIMIT_MS }).catch(() => {})
      await rename(draft, target)
    } catch (error) {
      await rm(draft, { recursive: true, force: true }).catch(() => {})
      // Another start of the application, on other settings, was quicker with the same version.
      if (!existsSync(target)) throw error
    }
  }

  /** From now on this version starts. */
  async choose(version: string): Promise<void> {
    for (const [link, target] of [[this.previous, this.running], [this.link, version]]) {
      const draft = `${link}.${process.pid}.new`
      await rm(draft, { force: true })
      await symlink(join('versions', target), draft)
      await rename(draft, link)
    }
  }

  /** Once this version has shown a window: removes versions that neither start nor run, and what an interrupted update has left. */
  async tidyUp(): Promise<void> {
    const chosen = basename(await readlink(this.link))
    if (chosen === this.running) await rm(this.previous, { force: true })
    const previous = basename(await readlink(this.previous).catch(() => ''))
    const running = await runningPrograms()
    for (const folder of [this.root, this.folder]) {
      for (const name of await readdir(folder)) {
        const path = join(folder, name)
        const owner = /\.(\d+)\.(?:new|download)$/.exec(name)?.[1]
        const isLeft = owner ? !existsSync(`/proc/${owner}`)
          : folder === this.folder && ![chosen, previous, this.running].includes(name) && !running.some((program) => program.startsWith(`${path}/`))
        if (isLeft) await rm(path, { recursive: true, force: true })
      }
    }
  }
}

/** Asks the unpacked version itself: it may need what this one does without. */
async function requireStartable(folder: string): Promise<void> {
  const { code, stdout, stderr } = await runProgram(join(folder, 'node'), [join(folder, 'start.mjs'), '--needs'], { timeLimitMs: CHECK_LIMIT_MS })
  if (code !== 0) throw Object.assign(new Error(`The new version can’t start on this machine. ${(stdout || stderr).trim()}`.trim()), { code: 'NOT_READY' })
}

async function readVersion(folder: string): Promise<string | null> {
  try {
    const { version } = JSON.parse(await readFile(join(folder, 'release.json'), 'utf8')) as { version?: unknown }
    return typeof version === 'string' ? version : null
  } catch {
    return null
  }
}

/** Another start of the application, on other settings, may still run an older version. */
async function runningPrograms(): Promise<string[]> {
  const processes = (await readdir('/proc')).filter((name) => /^\d+$/.test(name))
  return Promise.all(processes.map((id) => readlink(`/proc/${id}/exe`).catch(() => '')))
}
