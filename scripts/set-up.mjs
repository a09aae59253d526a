import { accessSync, constants, statSync } from 'node:fs'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { build, isBuilt } from './build.mjs'
import { installPrograms, sudo, wantedPrograms } from './debian-packages.mjs'
import { installNodePackages, isTreeWhole } from './node-packages.mjs'
import { checkNodeVersion } from './node-version.mjs'
import { projectDir } from './project.mjs'

/**
 * Brings the machine and the tree to where the application runs. Quick when everything is in place, unless it is to be
 * built `anew`.
 */
export async function setUp({ forTests = false, runs = true, builds = true, anew = false } = {}) {
  checkNodeVersion()
  const mustBuild = () => builds && (anew || !isBuilt())
  if (!isTreeWhole() || mustBuild()) checkFolder()
  if (runs) await installPrograms(wantedPrograms({ forTests }))
  const stopWatching = endWithParent()
  try {
    await installNodePackages()
    if (!mustBuild()) return
    console.log('Building the application')
    await build()
  } finally {
    stopWatching()
  }
}

/** Where npm and the build would fail with pages of their own: also after a "sudo git clone", or a first start with sudo. */
function checkFolder() {
  const [character] = /[#?]/.exec(projectDir) ?? []
  if (character) throw new Error(`Tavrix cannot be built where a folder's name holds "${character}". Move it to another place: ${projectDir}`)
  for (const name of ['.', 'node_modules', 'dist', 'dist-host']) {
    const path = join(projectDir, name)
    const owner = statSync(path, { throwIfNoEntry: false })?.uid
    if (owner === undefined) continue
    try {
      accessSync(path, constants.W_OK)
    } catch {
      const here = `'${projectDir}'`
      const chown = sudo() ? `sudo chown -R $USER ${process.env.INIT_CWD === projectDir ? '.' : here}` : `as root, chown -R ${userInfo().username} ${here}`
      throw new Error(`This folder belongs to ${owner === 0 ? 'root' : 'somebody else'}: ${chown}`)
    }
  }
}

/** Somebody who ends npm reaches only npm and its shell. What went on alone would fill the same folder as the next start. */
function endWithParent() {
  const parent = process.ppid
  const watch = setInterval(() => {
    if (process.ppid !== parent) process.exit(1)
  }, 500)
  return () => clearInterval(watch)
}

/** Ends the process with the reason alone: the steps above say what a user can act on. */
export function stopWith(error) {
  console.error(error.message)
  process.exit(1)
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  // Building needs none of the programs that the application runs with.
  await setUp(process.argv.includes('--build') ? { runs: false, anew: true } : { builds: false }).catch(stopWith)
}
