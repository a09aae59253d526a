import { build, isBuilt } from './build.mjs'
import { installPackages } from './debian-packages.mjs'
import { installNodePackages } from './node-packages.mjs'
import { checkNodeVersion } from './node-version.mjs'

/** Brings the machine and the tree to where the application runs. Quick when everything is in place. */
export async function setUp({ forTests = false, builds = true } = {}) {
  checkNodeVersion()
  installPackages({ forTests })
  await installNodePackages()
  if (!builds || isBuilt()) return
  console.log('Building the application')
  await build()
}

/** Ends the process with the reason alone: the steps above say what a user can act on. */
export function stopWith(error) {
  console.error(error.message)
  process.exit(1)
}
