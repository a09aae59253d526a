import { build, isBuilt } from './build.mjs'
import { installPackages } from './debian-packages.mjs'
import { installNodePackages } from './node-packages.mjs'

/** Brings the machine and the tree to where the application runs. Quick when everything is in place. */
export async function setUp({ forTests = false } = {}) {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) throw new Error(`Node.js 20.19 or newer is needed; this is ${process.versions.node}.`)
  installPackages({ forTests })
  installNodePackages()
  if (isBuilt()) return
  console.log('Building the application')
  await build()
}

/** Ends the process with the reason alone: the steps above say what a user can act on. */
export function stopWith(error) {
  console.error(error.message)
  process.exit(1)
}
