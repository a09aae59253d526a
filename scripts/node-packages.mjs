import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { projectDir } from './project.mjs'

/** Whether node_modules holds what the lock file asks for. Packages for other systems may be absent. */
export function nodePackagesMatch() {
  const wanted = readPackages(join(projectDir, 'package-lock.json'))
  const installed = readPackages(join(projectDir, 'node_modules', '.package-lock.json'))
  return Object.entries(wanted).every(([path, { version, optional }]) =>
    path === '' || (installed[path] ? installed[path].version === version : optional))
}

function readPackages(path) {
  try {
    return JSON.parse(readFileSync(path, 'utf8')).packages ?? {}
  } catch {
    return {}
  }
}

export function installNodePackages() {
  if (nodePackagesMatch()) return
  const isNew = !existsSync(join(projectDir, 'node_modules'))
  console.log(`${isNew ? 'Installing' : 'Updating'} npm packages (node_modules, as in package-lock.json)`)
  // "ci" empties the folder first, which would take the packages away from an application that is running.
  const run = spawnSync('npm', [isNew ? 'ci' : 'install', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: projectDir,
    stdio: ['ignore', 'inherit', 'inherit'],
    timeout: 20 * 60_000,
  })
  if (run.status !== 0) throw new Error('The npm packages could not be installed; npm says why above.')
}
