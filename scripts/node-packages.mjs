import { spawn } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { projectDir } from './project.mjs'

const modulesDir = join(projectDir, 'node_modules')
/** npm writes it last: a tree without it is one that was never finished. */
const installedLock = join(modulesDir, '.package-lock.json')

function readPackages(path) {
  try {
    return JSON.parse(readFileSync(path, 'utf8')).packages ?? null
  } catch {
    return null
  }
}

/**
 * The packages of the lock file that are missing here or have another version. Without those made for this very
 * system nothing builds, although npm calls them optional and leaves them out without a word when a download fails.
 */
export function findMissingPackages(wanted, installed, machine) {
  const isOfThisMachine = ({ os, cpu, libc }) =>
    Boolean(os ?? cpu) && [[os, machine.os], [cpu, machine.cpu], [libc, machine.libc]].every(([list, own]) => !list || list.includes(own))
  return Object.entries(wanted)
    .filter(([path, entry]) => path !== '' && (installed[path] ? installed[path].version !== entry.version : !entry.optional || isOfThisMachine(entry)))
    .map(([path]) => path.slice(path.lastIndexOf('node_modules/') + 'node_modules/'.length))
}

function missingPackages() {
  const machine = {
    os: process.platform,
    cpu: process.arch,
    libc: process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl',
  }
  return findMissingPackages(readPackages(join(projectDir, 'package-lock.json')) ?? {}, readPackages(installedLock) ?? {}, machine)
}

export const isTreeWhole = () => missingPackages().length === 0

export async function installNodePackages() {
  if (isTreeWhole()) return
  const isWhole = readPackages(installedLock) !== null
  console.log(isWhole ? 'Updating npm packages (node_modules, as in package-lock.json)' : 'Installing npm packages (node_modules): about 130 MB, a minute or two')
  // From here on the tree counts as unfinished, until npm says otherwise.
  const before = isWhole ? readFileSync(installedLock) : null
  rmSync(installedLock, { force: true })
  // "ci" empties the folder first: right for half a tree, but it takes the packages away from an application that is running.
  const succeeded = await runNpm([
    isWhole ? 'install' : 'ci', '--include=dev', '--include=optional', '--no-audit', '--no-fund', '--loglevel=error',
    // By its own limits a missing network is noticed after minutes.
    '--fetch-timeout=30000', '--fetch-retries=1',
  ])
  // An update that npm itself gives up, as without a network, leaves the tree as it was.
  if (!succeeded && before && !existsSync(installedLock)) writeFileSync(installedLock, before)
  if (!succeeded) throw new Error('The npm packages could not be installed; npm says why above. The next start tries again.')
  const missing = missingPackages()
  if (missing.length === 0) return
  rmSync(installedLock, { force: true })
  throw new Error(`npm could not load ${missing.join(', ')}. The next start tries again.`)
}

/** npm ends with this process, however that ends: two of them in one folder would leave a tree of both. */
function runNpm(args) {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [join(projectDir, 'scripts', 'with-parent.mjs'), 'npm', ...args], {
      cwd: projectDir,
      stdio: ['pipe', 'inherit', 'inherit'],
    })
    child.on('error', reject)
    child.on('close', (code) => resolve(code === 0))
  })
}
