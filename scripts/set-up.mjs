import { build, isBuilt } from './build.mjs'
import { installPackages } from './debian-packages.mjs'
import { installNodePackages } from './node-packages.mjs'
import { checkNodeVersion } from './node-version.mjs'

/** Brings the machine and the tree to where the application runs. Quick when everything is in place. */
export async function setUp({ forTests = false, builds = true } = {}) {
  checkNodeVersion()
  installPackages({ forTests })
  const stopWatching = endWithParent()
  try {
    await installNodePackages()
    if (!builds || isBuilt()) return
    console.log('Building the application')
    await build()
  } finally {
    stopWatching()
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
