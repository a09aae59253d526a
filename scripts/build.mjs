import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { projectDir } from './project.mjs'

const sources = [
  'bridge', 'desktop', 'host', 'pages', 'workers', 'locales', 'native', 'public',
  'package-lock.json', 'tsconfig.json', 'vite.config.ts', 'vite.host.config.ts',
]
const bundles = [
  { name: 'pages', config: 'vite.config.ts', folder: 'dist' },
  { name: 'host', config: 'vite.host.config.ts', folder: 'dist-host' },
]
/** Says what a bundle was built from; a build by hand leaves it out, and the next start builds again. */
const stampName = '.built-from'

/** Changes with every source file that is added, changed, moved or removed. Tests are no part of the bundles. */
function sourceFingerprint() {
  const hash = createHash('sha256')
  const add = (path) => {
    const status = statSync(join(projectDir, path), { throwIfNoEntry: false })
    if (!status) return
    if (status.isDirectory()) for (const name of readdirSync(join(projectDir, path)).sort()) add(`${path}/${name}`)
    else if (!/\.test\.tsx?$/.test(path)) hash.update(`${path} ${status.size} ${status.mtimeMs}\n`)
  }
  sources.forEach(add)
  return hash.digest('hex')
}

export function isBuilt() {
  const fingerprint = sourceFingerprint()
  return bundles.every(({ folder }) => {
    try {
      return readFileSync(join(projectDir, folder, stampName), 'utf8') === fingerprint
    } catch {
      return false
    }
  })
}

/** Builds both bundles beside the old ones and then puts them in their place, so a failed build leaves those as they are. */
export async function build() {
  clearAbandonedBuilds()
  const fingerprint = sourceFingerprint()
  const drafts = bundles.map(({ folder }) => join(projectDir, `${folder}.${process.pid}.new`))
  try {
    // Both to their end: one that goes on alone would write its folder again after the other's failure.
    const builds = await Promise.allSettled(bundles.map(({ name, config }, place) => runVite(name, config, drafts[place])))
    for (const { reason } of builds) if (reason) throw reason
    bundles.forEach(({ folder }, place) => {
      writeFileSync(join(drafts[place], stampName), fingerprint)
      const target = join(projectDir, folder)
      const old = `${target}.${process.pid}.old`
      if (statSync(target, { throwIfNoEntry: false })) moveAway(target, old)
      renameSync(drafts[place], target)
      rmSync(old, { recursive: true, force: true })
    })
  } finally {
    for (const draft of drafts) rmSync(draft, { recursive: true, force: true })
  }
}

/** In a container, a folder that came with the image can be removed but not renamed. */
function moveAway(folder, place) {
  try {
    renameSync(folder, place)
  } catch (error) {
    if (error.code !== 'EXDEV') throw error
    rmSync(folder, { recursive: true })
  }
}

/** A build that was killed leaves its folders, which carry the number of its process. */
function clearAbandonedBuilds() {
  for (const name of readdirSync(projectDir)) {
    const builder = /^dist.*\.(\d+)\.(new|old)$/.exec(name)?.[1]
    if (builder && !existsSync(`/proc/${builder}`)) rmSync(join(projectDir, name), { recursive: true, force: true })
  }
}

/** The bundles of a release, without what only developers need. */
export async function buildForRelease(folder) {
  for (const bundle of bundles) await runVite(bundle.name, bundle.config, join(folder, bundle.folder), ['--mode', 'release'])
}

function runVite(name, config, outDir, args = []) {
  return new Promise((resolve, reject) => {
    const vite = join(projectDir, 'node_modules', 'vite', 'bin', 'vite.js')
    const child = spawn(process.execPath, [vite, 'build', '--config', config, '--outDir', outDir, '--emptyOutDir', '--logLevel', 'warn', ...args], {
      cwd: projectDir,
      // Its hint for authors of later configuration files says nothing to who starts the application.
      env: { ...process.env, VITE_CONFIG_NATIVE_IGNORE_WARNING: 'true' },
      stdio: ['ignore', 'inherit', 'inherit'],
      timeout: 10 * 60_000,
    })
    child.on('error', reject)
    child.on('close', (code) => code === 0 ? resolve() : reject(new Error(`The build of the ${name} failed.`)))
  })
}
