import { execFileSync, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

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
]

const testPrograms = [
  { program: ['chromium'], package: 'chromium' },
  { program: ['Xvfb'], package: 'xvfb' },
  { program: ['openbox'], package: 'openbox' },
  { program: ['xdotool'], package: 'xdotool' },
  { program: ['wmctrl'], package: 'wmctrl' },
  { program: ['xprop', 'xwininfo'], package: 'x11-utils' },
  { program: ['xrandr'], package: 'x11-xserver-utils' },
  { program: ['xcompmgr'], package: 'xcompmgr' },
  { program: ['pulseaudio'], package: 'pulseaudio' },
  { program: ['dbus-run-session'], package: 'dbus-daemon' },
  { program: ['trayer'], package: 'trayer' },
  { program: ['dunst'], package: 'dunst' },
  { program: ['gnome-keyring-daemon'], package: 'gnome-keyring' },
  { program: ['faketime'], package: 'faketime' },
].map((row) => ({ ...row, needed: true, use: 'used by the tests' }))

export function missingPackages({ forTests }) {
  const rows = [...applicationPrograms, ...(forTests ? testPrograms : [])].filter((row) => !isThere(row))
  return rows.filter((row, place) => rows.findIndex((other) => other.package === row.package) === place)
}

function isThere({ program, file, atLeast }) {
  if (file) return existsSync(file)
  const path = program.map(findProgram).find(Boolean)
  return Boolean(path) && (!atLeast || versionOf(path) >= atLeast)
}

/** The first number that a program gives as its version. One that tells none is taken as it is. */
function versionOf(program) {
  const { stdout } = spawnSync(program, ['--version'], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'], timeout: 10_000 })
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
export function installPackages({ forTests }) {
  const missing = missingPackages({ forTests })
  if (missing.length === 0) return
  const names = missing.map((row) => row.package)
  const asRoot = findWayToInstall()
  if (asRoot) {
    console.log(`Installing Debian packages:\n${listOf(missing)}`)
    const install = ['install', '--no-install-recommends', ...names]
    // A new machine has no list of packages yet, and an old list names files that are gone. One source that does not
    // answer fails the update, although the others have all that is needed.
    const update = runAptGet(asRoot, ['update'])
    console.log(describeLoad(runAptGet(asRoot, [...install, '--assume-no']).stdout))
    const installNow = () => runAptGet(asRoot, [...install, '--yes', '-o', 'APT::Keep-Downloaded-Packages=false'])
    let run = installNow()
    // Somebody closed the terminal of an earlier installation.
    if (run.stderr?.includes('dpkg --configure -a')) {
      runProgram(asRoot, 'dpkg', ['--configure', '-a'])
      run = installNow()
    }
    if (run.status !== 0) {
      for (const { stderr, error } of [update, run]) console.error((stderr || String(error ?? '')).trim().split('\n').slice(-10).join('\n'))
      console.log(`The packages could not be installed. ${howToInstall(names)}`)
    }
  } else {
    console.log(describeMissing(missing))
  }
  const left = missingPackages({ forTests }).filter((row) => row.needed)
  if (left.length) throw new Error(`Cannot go on without ${left.map(nameOf).join(', ')}.`)
}

export const describeMissing = (missing) =>
  `Missing on this machine:\n${listOf(missing)}\n${howToInstall(missing.map((row) => row.package))}`

const listOf = (rows) => rows.map((row) => `  ${nameOf(row)} (${row.use})`).join('\n')
const nameOf = (row) => row.atLeast ? `${row.package} ${row.atLeast} or newer` : row.package

function howToInstall(names) {
  const sudo = process.getuid?.() !== 0 && findProgram('sudo') ? 'sudo ' : ''
  const line = `${sudo}apt-get update; ${sudo}apt-get install --no-install-recommends ${names.join(' ')}`
  return `To install them yourself${sudo ? '' : ', as root'}:\n  ${line}`
}

/** From what apt-get says before it begins, such as "Need to get 1,204 kB/340 MB of archives." */
export function describeLoad(output) {
  const [, size, unit] = /Need to get (?:[\d.,]+ \w+\/)?([\d.,]+) (\w+) of archives/.exec(output ?? '') ?? []
  const megabytes = Number(size?.replaceAll(',', '')) * ({ MB: 1, GB: 1000 }[unit] ?? 0)
  if (!(megabytes >= 10)) return 'This takes a moment.'
  return `${Math.round(megabytes)} MB to load: about ${Math.ceil(megabytes / 150)} to ${Math.ceil(megabytes / 50)} minutes.`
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

/** Other installers, such as the daily updates, hold a lock while they work. */
const runAptGet = (asRoot, args) => runProgram(asRoot, 'apt-get', ['-q', '-o', 'DPkg::Lock::Timeout=300', ...args])

function runProgram(asRoot, name, args) {
  // "env" because sudo hands no variables on.
  const [program, ...rest] = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'LC_ALL=C', name, ...args]
  return spawnSync(program, rest, {
    stdio: ['ignore', 'pipe', 'pipe'],
    encoding: 'utf8',
    maxBuffer: 100 * 1024 * 1024,
    timeout: 20 * 60_000,
  })
}
