// Puts a downloaded release in the place of the installed macOS application. A script does it once the application has
// quit, and opens the new one; whatever fails, the old one comes back.

import { spawn } from 'node:child_process'
import { access, constants, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { runProgram, type ProgramResult } from '../../desktop/run-program'
import { removePendingUpdate, writePendingUpdate } from './pending-update'
import swapScript from './swap.sh?raw'
import type { DownloadedRelease, UpdateManagerParts } from './update-manager'
import { logUpdate, updaterLogPath } from './updater-log'

/**
 * Leaves the last message on the screen for a moment before the application goes.
 */
const QUIT_DELAY_MS = 900
/**
 * Counted from the last message before quitting: the timer is set after the delay above, so it
 * runs for 8000 - 900 = 7100 ms.
 */
const STILL_OPEN_MS = 8000
const UNPACK_LIMIT_MS = 5 * 60_000
const CHECK_LIMIT_MS = 60_000

export interface MacInstaller {
  /** The running application's program. */
  program: string
  /** The process whose end the script waits for. */
  pid: number
  quit(): Promise<boolean>
}

/**
 * Answers the bundle that holds the program, or throws a sentence fit for the user. It comes
 * before unpacking, so a copy that cannot be replaced costs no waiting.
 */
async function findInstalledBundle(program: string): Promise<string> {
  // From /Applications/Tavrix.app/Contents/MacOS/Tavrix the three steps lead up to
  // /Applications/Tavrix.app.
  const bundle = dirname(dirname(dirname(program)))
  if (!bundle.endsWith('.app')) throw new Error('This copy of Tavrix is not an installed app.')
  const howTo = 'Drag it into Applications, open it from there, and update again.'
  if (bundle.includes('/AppTranslocation/')) throw new Error(`Tavrix is running from a temporary location macOS created. ${howTo}`)
  if (bundle.startsWith('/Volumes/')) throw new Error(`Tavrix is running from the installer disk image. ${howTo}`)
  const folder = dirname(bundle)
  // The bundles change places by moves within this folder, so it is the folder that has to be
  // writable, not just the bundle.
  await access(folder, constants.W_OK).catch(() => {
    throw new Error(`Tavrix can't write to ${folder}, so it can't replace itself.`)
  })
  return bundle
}

/**
 * Turns a failed program into an error. What the program wrote to stderr becomes the message, and
 * its exit code stands in when it wrote nothing.
 */
async function run(program: string, args: string[], timeLimitMs: number): Promise<ProgramResult> {
  const result = await runProgram(program, args, { timeLimitMs })
  if (result.code !== 0) throw new Error(result.stderr.trim() || `${program} ended with code ${result.code}.`)
  return result
}

/** Unpacks the archive and answers its application, once that is the expected version from the running one's maker. */
async function stage({ archive, version }: DownloadedRelease, installed: string, folder: string): Promise<string> {
  await run('ditto', ['-x', '-k', archive, folder], UNPACK_LIMIT_MS)
  const name = (await readdir(folder)).find((entry) => entry.endsWith('.app'))
  if (!name) throw new Error('The downloaded update has no app inside it.')
  const bundle = join(folder, name)
  // If the version cannot be read, the answer is empty rather than an error, and the check below
  // reports it as "unknown".
  const found = await run('plutil', ['-extract', 'CFBundleShortVersionString', 'raw', '-o', '-', join(bundle, 'Contents', 'Info.plist')], CHECK_LIMIT_MS)
    .then(({ stdout }) => stdout.trim(), () => '')
  if (found !== version) throw new Error(`The downloaded update is version ${found || 'unknown'}, expected ${version}.`)
  // What the system demands of whatever calls itself this application: its name and its signer.
  const { stdout } = await run('codesign', ['--display', '--requirements', '-', installed], CHECK_LIMIT_MS)
  // From the line "designated => anchor apple generic" this takes "anchor apple generic". The m
  // flag lets the line stand anywhere in the output.
  const requirement = /^designated => (.+)$/m.exec(stdout)?.[1]
  if (!requirement) throw new Error('This copy of Tavrix is not signed, so an update cannot be checked against it.')
  // The first equals sign ends the option's name; the second tells codesign that the requirement
  // itself follows, not the path of a file with it.
  await run('codesign', ['--verify', '--deep', '--strict', `--test-requirement==${requirement}`, bundle], CHECK_LIMIT_MS)
  return bundle
}

export function createMacInstall({ program, pid, quit }: MacInstaller): UpdateManagerParts['install'] {
  // Lives as long as the returned function. If the application stayed open after an earlier call,
  // its script is still waiting for the pid, so a further call skips the unpacking and just tries
  // to quit again.
  let launched = false
  return async (release, tell) => {
    const { version, archive } = release
    if (!launched) {
      const installed = await findInstalledBundle(program)
      await tell(`Unpacking Tavrix ${version}…`)
      logUpdate(`Mac install: staging ${version} from ${archive}.`)
      const folder = await mkdtemp(join(tmpdir(), 'tavrix-update-'))
      try {
        const bundle = await stage(release, installed, folder)
        // Written before the script starts, so that the record is there whenever the bundles
        // change places.
        await writePendingUpdate(version)
        const script = join(folder, 'swap.sh')
        await writeFile(script, swapScript, { mode: 0o755 })
        await launch('/bin/bash', [script, String(pid), bundle, installed, folder, updaterLogPath])
      } catch (error) {
        // Getting here means that no script was started, so both the folder and the record can go.
        // From a successful launch on, the folder is the script's concern.
        await Promise.all([rm(folder, { recursive: true, force: true }), removePendingUpdate()])
        throw error
      }
      // Set only after a successful launch, so that a failed attempt can be repeated from the
      // beginning.
      launched = true
      logUpdate(`Mac install: swap for ${version} launched, quitting.`)
      await tell()
      await new Promise((done) => setTimeout(done, QUIT_DELAY_MS))
    }
    // Tells the user why nothing seems to happen when quitting is held up, for instance by a
    // question about an open project.
    const stillOpen = setTimeout(() => void tell(
      `Tavrix couldn't close — save or close any open project, then quit it. ${version} installs as soon as it closes.`,
    ), STILL_OPEN_MS - QUIT_DELAY_MS)
    // The timer alone must not keep the process alive, since the script waits for its end.
    stillOpen.unref()
    // False when the application stays open. The script goes on waiting all the same, and swaps
    // the bundles at whatever time the process ends.
    return quit()
  }
}

/** Starts a program that outlives the application. */
function launch(program: string, args: string[]): Promise<void> {
  // Settles as soon as it is known whether the program could be started; how it ends is not
  // watched.
  return new Promise((resolve, reject) => {
    // Detached and without shared streams, the child does not depend on the application, and unref
    // lets the application exit while it runs.
    const child = spawn(program, args, { detached: true, stdio: 'ignore' })
    child.on('error', reject)
    child.on('spawn', () => {
      child.unref()
      resolve()
    })
  })
}
