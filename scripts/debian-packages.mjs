import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, realpathSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

/**
 * What the application runs with, by the program that shows it is there. Without those marked `needed` it does not
 * start or cannot do its work.
 */
const applicationPrograms = [
  { program: ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'], package: 'chromium', needed: true, use: 'shows the windows', atLeast: 130 },
  { program: ['ffmpeg'], package: 'ffmpeg', needed: true, use: 'records and writes videos' },
  { program: ['Xvfb'], package: 'xvfb', needed: !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY, use: 'a screen for machines without one' },
  { program: ['zenity', 'kdialog'], package: 'zenity', use: 'asks for files and folders' },
  { program: ['xclip'], package: 'xclip', use: 'copies text' },
  { program: ['xdg-open'], package: 'xdg-utils', use: 'opens links and folders' },
  { program: ['unzip'], package: 'unzip', use: 'unpacks the browser extension' },
  { program: ['pactl'], package: 'pulseaudio-utils', use: 'finds the sound of the system' },
  { file: '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf', package: 'fonts-noto-color-emoji', use: 'emoji in texts' },
  { file: '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc', package: 'fonts-noto-cjk', use: 'Korean and Chinese' },
  { file: '/usr/share/fonts/truetype/noto/NotoSansDevanagari-Regular.ttf', package: 'fonts-noto-core', use: 'Hindi, Arabic, Thai and other scripts' },
]

const testPrograms = [
  { program: ['chromium'], package: 'chromium', atLeast: 130 },
  { program: ['Xvfb'], package: 'xvfb' },
  { program: ['openbox'], package: 'openbox' },
  { program: ['xdotool'], package: 'xdotool' },
  { program: ['wmctrl'], package: 'wmctrl' },
  { program: ['xprop', 'xwininfo'], package: 'x11-utils' },
  { program: ['xrandr'], package: 'x11-xserver-utils' },
  { program: ['xcompmgr'], package: 'xcompmgr' },
  { program: ['pulseaudio'], package: 'pulseaudio', needed: false },
  { program: ['dbus-run-session'], package: 'dbus-daemon' },
  { program: ['trayer'], package: 'trayer' },
  { program: ['dunst'], package: 'dunst' },
  { program: ['gnome-keyring-daemon'], package: 'gnome-keyring' },
  { program: ['faketime'], package: 'faketime' },
  { program: ['bindfs'], package: 'bindfs', needed: false },
].map((row) => ({ needed: true, ...row, use: 'used by the tests' }))

/** A whole desktop on Wayland for one of the tests, which is left out without it. */
export const waylandDesktop = [
  { program: ['gnome-shell'], package: 'gnome-shell' },
  { file: '/usr/share/xdg-desktop-portal/portals/gnome.portal', package: 'xdg-desktop-portal-gnome' },
  { program: ['Xwayland'], package: 'xwayland' },
  { program: ['pipewire'], package: 'pipewire' },
  { program: ['wireplumber'], package: 'wireplumber' },
  { program: ['gdbus'], package: 'libglib2.0-bin' },
].map((row) => ({ ...row, use: 'a Wayland desktop for the tests' }))

/** The test knows the dialogs of Debian 12's. Nobody gets a second desktop beside the one that is there. */
const takesWaylandDesktop = () => !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  && existsSync('/etc/debian_version') && readFileSync('/etc/debian_version', 'utf8').startsWith('12')

export const wantedPrograms = ({ forTests }) =>
  [...applicationPrograms, ...(forTests ? testPrograms : []), ...(forTests && takesWaylandDesktop() ? waylandDesktop : [])]

export function missingPrograms(wanted) {
  const rows = wanted.filter((row) => !isThere(row))
  return rows.filter((row, place) => rows.findIndex((other) => other.package === row.package) === place)
}

function isThere({ program, file, atLeast }) {
  if (file) return existsSync(file)
  const paths = program.map(findProgram).filter(Boolean)
  if (!atLeast) return paths.length > 0
  return (paths.map(versionOf).find((version) => version !== null) ?? 0) >= atLeast
}

/**
 * The first number that a program gives as its version. One that tells none is taken as it is. Null for one that does not
 * run, such as a launcher for a snap that is not there, and for snaps: they may not read the folder of the engine's profile.
 */
function versionOf(program) {
  if (realpathSync(program) === '/usr/bin/snap') return null
  const { stdout, status, error } = spawnSync(program, ['--version'], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'], timeout: 10_000 })
  if ((status !== 0 && error?.code !== 'ETIMEDOUT') || /\bsnap\b/.test(stdout)) return null
  return Number(/\d+/.exec(stdout ?? '')?.[0] ?? Infinity)
}

function findProgram(name) {
  // Users' paths often leave the system folders out.
  return [...(process.env.PATH ?? '').split(delimiter), '/usr/bin', '/usr/sbin', '/bin', '/sbin'].map((folder) => join(folder, name)).find((path) => {
    try {
      accessSync(path, constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

/** Installs what is missing, or says how to. Throws when something needed stays missing. */
export async function installPrograms(wanted) {
  const missing = missingPrograms(wanted)
  if (missing.length === 0) return
  const asRoot = findWayToInstall()
  let { harmless } = sortOut(missing)
  if (asRoot && harmless.length > 0) {
    console.log(`Installing Debian packages:\n${listOf(harmless)}`)
    // A new machine has no list of packages yet, and an old list names files that are gone. One source that does not
    // answer fails the update, although the others have all that is needed.
    const update = await updateLists(asRoot)
    harmless = sortOut(missing).harmless
    const install = ['install', '--no-install-recommends', '--no-remove', ...harmless.map((row) => row.package)]
    console.log(describeLoad((await runAptGet(asRoot, [...install, '--assume-no'])).stdout))
    // Without a network, a newer apt tries each file again and again, for minutes.
    const patience = update.stderr.includes('Failed to fetch') ? ['-o', 'Acquire::Retries=1'] : []
    const installNow = () => runAptGet(asRoot, [...install, '--yes', ...patience, '-o', 'APT::Keep-Downloaded-Packages=false'])
    let run = await installNow()
    // Somebody closed the terminal of an earlier installation.
    if (run.stderr.includes('dpkg --configure -a')) {
      await runProgram(asRoot, 'dpkg', ['--configure', '-a'])
      run = await installNow()
    }
    if (run.status !== 0) {
      for (const { stderr } of [update, run]) console.error(stderr.trim().split('\n').slice(-10).join('\n'))
      console.log('The packages could not be installed. The next start goes on where this one ended.')
    }
  }
  const left = missingPrograms(wanted)
  if (left.length > 0) console.log(describeMissing(left))
  const needed = left.filter((row) => row.needed)
  if (needed.length > 0) throw new Error(`Cannot go on without ${needed.map(nameOf).join(', ')}.`)
}

export function describeMissing(missing) {
  const { harmless, harmful, foreign } = sortOut(missing)
  return [
    `Missing on this machine:\n${listOf(missing)}`,
    harmless.length > 0 && howToInstall(harmless),
    ...harmful.map((row) => `${row.package} takes the place of ${row.removes.join(', ')}, so the choice is yours. ${howToInstall([row])}`),
    ...foreign.map(howToReplaceSnap),
  ].filter(Boolean).join('\n')
}

/**
 * What can be installed without a thought, what would take something away from this machine, and what its distribution
 * does not have.
 */
function sortOut(missing) {
  const foreign = missing.filter((row) => row.package === 'chromium' && isChromiumSnapOnly(row.atLeast))
  const own = missing.filter((row) => !foreign.includes(row))
  if (removedFor(own).length === 0) return { harmless: own, harmful: [], foreign }
  const [harmless, harmful] = [[], []]
  for (const row of own) {
    const removes = removedFor([...harmless, row])
    if (removes.length > 0) harmful.push({ ...row, removes })
    else harmless.push(row)
  }
  return { harmless, harmful, foreign }
}

/** What apt would take away for these packages. Anybody may ask. */
function removedFor(rows) {
  const { stdout } = spawnSync('env', ['LC_ALL=C', 'apt-get', '--simulate', 'install', '--no-install-recommends', ...rows.map((row) => row.package)], { encoding: 'utf8' })
  return [...(stdout ?? '').matchAll(/^Remv (\S+)/gm)].map(([, name]) => name)
}

/** On Ubuntu and most of its relatives the package is a launcher for a snap. Some have a real one. */
function isChromiumSnapOnly(atLeast) {
  const system = existsSync('/etc/os-release') ? readFileSync('/etc/os-release', 'utf8') : ''
  if (!/^ID(_LIKE)?=.*\bubuntu\b/m.test(system)) return false
  const { stdout } = spawnSync('env', ['LC_ALL=C', 'apt-cache', 'policy', 'chromium'], { encoding: 'utf8' })
  return !(Number(/Candidate: (?:\d+:)?(\d+)/.exec(stdout ?? '')?.[1]) >= atLeast)
}

const listOf = (rows) => rows.map((row) => `  ${nameOf(row)} (${row.use})`).join('\n')
const nameOf = (row) => row.atLeast ? `${row.package} ${row.atLeast} or newer` : row.package

/** What to write before a command for root: nothing where there is no sudo. */
export const sudo = () => process.getuid?.() !== 0 && findProgram('sudo') ? 'sudo ' : ''

function howToInstall(rows) {
  const line = `${sudo()}apt-get update; ${sudo()}apt-get install --no-install-recommends ${rows.map((row) => row.package).join(' ')}`
  return `To install ${rows.length > 1 ? 'them' : 'it'} yourself${sudo() ? '' : ', as root'}:\n  ${line}`
}

function howToReplaceSnap({ program }) {
  const sentence = 'Ubuntu has its own Chromium only as a snap, which will not do'
  if (!program.includes('google-chrome')) return `${sentence}.`
  const file = 'google-chrome-stable_current_amd64.deb'
  return `${sentence}. The package of Chrome does${sudo() ? '' : ', as root'}:
  wget -P /tmp https://dl.google.com/linux/direct/${file}; ${sudo()}apt-get install /tmp/${file}`
}

/** From what apt-get says before it begins, such as "Need to get 1,204 kB/340 MB of archives": what is left, and the whole. */
export function describeLoad(output) {
  const [, size, unit] = /Need to get ([\d.,]+) (\w+)/.exec(output ?? '') ?? []
  const megabytes = Number(size?.replaceAll(',', '')) * ({ MB: 1, GB: 1000 }[unit] ?? 0)
  if (!(megabytes >= 10)) return 'This takes a moment.'
  const [least, most] = [150, 50].map((perMinute) => Math.ceil(megabytes / perMinute))
  return `${Math.round(megabytes)} MB to load: about ${most > 1 ? `${least} to ${most} minutes` : 'a minute'}.`
}

/** What to write before a command that installs, where that needs no password; else null. */
function findWayToInstall() {
  if (!findProgram('apt-get')) return null
  if (process.getuid?.() === 0) return []
  if (!findProgram('sudo')) return null
  try {
    execFileSync('sudo', ['-n', 'true'], { stdio: 'ignore', timeout: 10_000 })
    return ['sudo', '-n']
  } catch {
    return null
  }
}

/** For the lists' own lock apt-get does not wait. */
async function updateLists(asRoot, patienceSec = LOCK_LIMIT_SEC) {
  const run = await runAptGet(asRoot, ['update'])
  if (patienceSec === 0 || !run.stderr.includes('Could not get lock')) return run
  if (patienceSec === LOCK_LIMIT_SEC) console.log('Waiting for another installer on this machine.')
  await pause(1000)
  return updateLists(asRoot, patienceSec - 1)
}

/** Other installers, such as the daily updates, hold a lock while they work. */
const LOCK_LIMIT_SEC = 300
const runAptGet = (asRoot, args) => runProgram(asRoot, 'apt-get', ['-q', '-o', `DPkg::Lock::Timeout=${LOCK_LIMIT_SEC}`, '-o', 'APT::Status-Fd=1', ...args])

/** Without a limit of time: apt itself gives up what does not move, and a slow line may need hours. */
function runProgram(asRoot, name, args) {
  // "env" because sudo hands no variables on.
  const [program, ...rest] = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'LC_ALL=C', name, ...args]
  return new Promise((resolve) => {
    const child = spawn(program, rest, { stdio: ['ignore', 'pipe', 'pipe'] })
    const said = { stdout: '', stderr: '' }
    for (const stream of ['stdout', 'stderr']) child[stream].setEncoding('utf8').on('data', (text) => { said[stream] += text })
    const signOfLife = setInterval(() => console.log(describeProgress(said.stdout)), 60_000)
    const end = (result) => {
      clearInterval(signOfLife)
      resolve({ ...said, ...result })
    }
    child.on('error', (error) => end({ status: null, stderr: error.message }))
    child.on('close', (status) => end({ status }))
  })
}

/** From the lines that apt-get writes for other programs, such as "dlstatus:7:34.5:Retrieving file 7 of 21 (2min remaining)". */
export function describeProgress(output) {
  const [, percent, text] = [...output.matchAll(/^(?:dl|pm)status:[^:]*:([\d.]+):(.+)$/gm)].at(-1) ?? []
  return text ? `  ${Math.floor(Number(percent))} %: ${text}` : '  Still at it.'
}
