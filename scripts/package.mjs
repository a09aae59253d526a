// Writes what users install and what the updater reads into "release/": one archive for this platform, and its feed file.
import { spawn } from 'node:child_process'
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto'
import { chmodSync, copyFileSync, cpSync, createWriteStream, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { buildForRelease } from './build.mjs'
import { projectDir } from './project.mjs'
import { setUp, stopWith } from './set-up.mjs'

/**
 * Names of environment variables, not their values: the messages print them so that a user knows
 * what to set.
 */
const KEY = 'TAVRIX_RELEASE_KEY'
const SERVER = 'TAVRIX_CDN_BASE'
const SERVICE = 'WRENLOW_API_URL'

const readProject = (name) => JSON.parse(readFileSync(join(projectDir, name), 'utf8'))

function readPrivateKey() {
  const path = process.env[KEY]
  const how = `  openssl genpkey -algorithm ed25519 -out ~/tavrix-release-key.pem\n  ${KEY}=~/tavrix-release-key.pem npm run package\nKeep it outside the repository: updates are only taken with the same key.`
  if (!path) throw new Error(`${KEY} names no private key to sign the release with. To make one:\n${how}`)
  try {
    const key = createPrivateKey(readFileSync(path))
    // A key of another type, such as RSA, parses without an error and so has to reach the message
    // below by this test.
    if (key.asymmetricKeyType === 'ed25519') return key
  } catch {
    // Falls through: missing, closed or something else.
  }
  throw new Error(`${path} holds no Ed25519 private key. To make one:\n${how}`)
}

function readVersion() {
  const version = process.argv[2] ?? readProject('package.json').version
  // The version becomes a folder name and the target of a link, so only digits and dots get
  // through: 1.2.3 passes, v1.2.3 and 1.2 do not.
  if (!/^\d{1,6}\.\d{1,6}\.\d{1,6}$/.test(version)) throw new Error(`${version} is no version. It takes three numbers, such as 1.2.3.`)
  return version
}

/** Native packages and what they load, as the lock file lists them. */
function nativePackages() {
  const { packages } = readProject('package-lock.json')
  const found = new Set()
  // Walks from the optional dependencies in package.json down through what each package lists in
  // turn.
  const add = (name) => {
    const entry = packages[`node_modules/${name}`]
    // Some bring a package for each platform, of which one is there.
    if (found.has(name) || !entry || !existsSync(join(projectDir, 'node_modules', name))) return
    // Noted before its dependencies are walked, so that two packages which need each other end the
    // recursion.
    found.add(name)
    Object.keys({ ...entry.dependencies, ...entry.optionalDependencies }).forEach(add)
  }
  Object.keys(readProject('package.json').optionalDependencies).forEach(add)
  return [...found]
}

const platformDir = `${process.platform}-${process.arch}`
/**
 * Matches the whole name of a file or folder in any case: "vendor" goes, "vendors" stays. A folder
 * that matches is left out with everything below it.
 */
const unneeded = /^(libuiohook|vendor|doc|binding\.gyp|CMakeLists\.txt|.*\.(cc?|cpp|hh?|inc|def|s|asm|md|d\.ts|map))$/i

function copyPackage(name, app) {
  const from = join(projectDir, 'node_modules', name)
  cpSync(from, join(app, 'node_modules', name), {
    recursive: true,
    filter: (path) => {
      const parts = path.slice(from.length + 1).split('/')
      // Of the prebuilt binaries only the folder for this platform stays, such as
      // prebuilds/linux-x64. The prebuilds folder itself has no second part and must pass, or the
      // copy would never look inside it.
      return !parts.some((part) => unneeded.test(part)) && !(parts[0] === 'prebuilds' && parts[1] && parts[1] !== platformDir)
    },
  })
}

/** The terms of Node.js and of every package that a part of the release comes from. */
function collectLicences() {
  // An unpacked Node.js keeps its terms beside its bin folder, a distribution's package under
  // /usr/share/doc.
  const ofNode = [join(process.execPath, '..', '..', 'LICENSE'), '/usr/share/doc/nodejs/LICENSE'].find((path) => existsSync(path))
  const texts = ofNode ? [`Node.js ${process.version}\n\n${readFileSync(ofNode, 'utf8').trim()}\n`] : []
  // The empty path is the project itself. Development packages and those not installed here put
  // nothing into the release, so their terms are not asked for.
  const packages = Object.entries(readProject('package-lock.json').packages).filter(([path, { dev }]) => path && !dev && existsSync(join(projectDir, path)))
  return texts.concat(packages.flatMap(([path, { version }]) => {
    const folder = join(projectDir, path)
    const name = path.slice(path.lastIndexOf('node_modules/') + 13)
    const own = readdirSync(folder).filter((file) => /^(licen[cs]e|notice)/i.test(file) && statSync(join(folder, file)).isFile()).map((file) => join(folder, file))
    // For a package that brings none.
    const collected = join(projectDir, 'scripts', 'licences', `${name}.txt`)
    const files = own.length > 0 ? own : [collected]
    // Files of the package's own come from its folder listing, so only the collected one can be
    // absent. Then the whole release stops instead of going out without these terms.
    if (!existsSync(files[0])) throw new Error(`${name} brings no licence. Put the terms of everything in it into ${collected}`)
    return files.map((file) => `${name} ${version}\n\n${readFileSync(file, 'utf8').trim()}\n`)
  })).join(`\n${'-'.repeat(80)}\n\n`)
}

async function layOut(folder, { version, installer, publicKey }) {
  const app = join(folder, 'Tavrix', 'versions', version)
  mkdirSync(app, { recursive: true })
  await buildForRelease(app)
  for (const name of nativePackages()) copyPackage(name, app)
  for (const name of ['tavrix', 'start.mjs']) copyFileSync(join(projectDir, 'scripts', 'release', name), join(app, name))
  copyFileSync(join(projectDir, 'scripts', 'debian-packages.mjs'), join(app, 'debian-packages.mjs'))
  copyFileSync(process.execPath, join(app, 'node'))
  for (const name of ['tavrix', 'node']) chmodSync(join(app, name), 0o755)
  writeFileSync(join(app, 'package.json'), JSON.stringify({ name: 'tavrix', version, type: 'module' }))
  // A variable that is unset or empty is written as null.
  writeFileSync(join(app, 'release.json'), JSON.stringify({
    version, server: process.env[SERVER] || null, service: process.env[SERVICE] || null, installer,
  }))
  // The public half travels with the release. It matches only signatures made with the same
  // private key, which is why a new key cuts installed releases off from later updates.
  writeFileSync(join(app, 'release-key.pem'), publicKey.export({ type: 'spki', format: 'pem' }))
  writeFileSync(join(app, 'LICENCES.txt'), collectLicences())
  // Both links are relative and hold wherever the archive is unpacked: Tavrix/tavrix leads through
  // current to versions/1.2.3/tavrix.
  symlinkSync(`versions/${version}`, join(folder, 'Tavrix', 'current'))
  symlinkSync('current/tavrix', join(folder, 'Tavrix', 'tavrix'))
}

/** The same files give the same archive. */
async function pack(folder, archive) {
  // Sorted names, one time stamp, one owner and fixed modes take out what differs between machines
  // and runs. The capital X keeps the execute bit where a file has it, which the launcher and node
  // need.
  const tar = spawn('tar', [
    '--create', '--format=ustar', '--sort=name', '--mtime=@0', '--owner=0', '--group=0', '--numeric-owner', '--mode=u=rwX,go=rX',
    '--directory', folder, 'Tavrix',
  ], { stdio: ['ignore', 'pipe', 'inherit'] })
  const ended = new Promise((resolve, reject) => tar.on('error', reject).on('close', (code) => code === 0 ? resolve() : reject(new Error('tar could not write the archive.'))))
  // Both are awaited because the stream can end normally although tar failed; then only the exit
  // code tells.
  await Promise.all([ended, pipeline(tar.stdout, createGzip({ level: 9 }), createWriteStream(archive))])
}

async function packageRelease() {
  // Read before anything else, so that a missing key or a bad version stops the run ahead of the
  // installing and building.
  const [privateKey, version] = [readPrivateKey(), readVersion()]
  // The running Node.js is itself copied into the release, so it has to work without shared
  // libraries of this distribution.
  if (process.config.variables.node_shared) {
    throw new Error('This Node.js needs libraries of its distribution, which users may not have. Package with one from https://nodejs.org/en/download')
  }
  // Installs programs and packages only; layOut builds later, straight into the folder that is
  // packed.
  await setUp({ builds: false })
  if (!process.env[SERVER]) console.log(`${SERVER} names no server: this release will look for updates only where TAVRIX_UPDATE_FEED_URL says.`)
  if (!process.env[SERVICE]) console.log(`${SERVICE} names no address of Wrenlow: nobody can sign in there from this release.`)

  const target = join(projectDir, 'release')
  const installer = `Tavrix-${platformDir}.tar.gz`
  const folder = mkdtempSync(join(tmpdir(), 'tavrix-package-'))
  try {
    await layOut(folder, { version, installer, publicKey: createPublicKey(privateKey) })
    const draft = join(folder, installer)
    await pack(folder, draft)
    const content = readFileSync(draft)
    // What gets signed is the 64 raw bytes of this digest, not the archive. Whoever checks the
    // signature has to hash the archive with SHA-512 first and verify against the result. The null
    // below is there because Ed25519 takes no separate hash name.
    const digest = createHash('sha512').update(content).digest()
    mkdirSync(target, { recursive: true })
    // The temporary folder may lie on another file system, where a rename fails. So the archive is
    // copied under a side name first, and the rename within one folder then swaps it in at once:
    // nobody finds half an archive under the final name.
    copyFileSync(draft, join(target, `${installer}.new`))
    renameSync(join(target, `${installer}.new`), join(target, installer))
    // Written after the archive is in place, since its size and signature describe that very file.
    writeFileSync(join(target, `latest-${platformDir}.json`), JSON.stringify({
      version, archive: installer, size: content.length, signature: sign(null, digest, privateKey).toString('base64'),
    }, null, 2))
    console.log(`release/${installer}: Tavrix ${version}, ${Math.round(content.length / 1e6)} MB. Its feed: release/latest-${platformDir}.json`)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

// stopWith ends the process, so it is attached out here, where the temporary folder has already
// been removed.
await packageRelease().catch(stopWith)
