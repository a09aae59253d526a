import { execFileSync, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/**
 * What the application runs with, by the program that shows it is there. Without those marked `needed` it does not
 * start or cannot do its work.
 */
const applicationPrograms = [
  { program: ['chromium', 'google-chrome-stable', 'google-chrome'], package: 'chromium', needed: true, use: 'shows the windows' },
  { program: ['ffmpeg'], package: 'ffmpeg', needed: true, use: 'records and writes videos' },
  { program: ['Xvfb'], package: 'xvfb', needed: !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY, use: 'a screen for machines without one' },
  { program: ['zenity', 'kdialog'], package: 'zenity', use: 'asks for files and folders' },
  { program: ['xclip'], package: 'xclip', use: 'copies text' },
  { program: ['xdg-open'], package: 'xdg-utils', use: 'opens links and folders' },
  { program: ['pactl'], package: 'pulseaudio-utils', use: 'finds the sound of the system' },
  { file: '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf', package: 'fonts-noto-color-emoji', use: 'emoji in texts' },
]

const testPrograms = [
  { program: ['chromium'], package: 'chromium' },
  { program: ['Xvfb'], package: 'xvfb' },
  { program: ['openbox'], package: 'openbox' },
  { program: ['xdotool'], package: 'xdotool' },
  { program: ['wmctrl'], package: 'wmctrl' },
  { program: ['xprop', 'xwininfo'], package: 'x11-utils' },
  { program: ['xrandr'], package: 'x11-xserver-utils' },
  { program: ['pulseaudio'], package: 'pulseaudio' },
  { program: ['dbus-run-session'], package: 'dbus-daemon' },
  { program: ['trayer'], package: 'trayer' },
  { program: ['dunst'], package: 'dunst' },
  { program: ['gnome-keyring-daemon'], package: 'gnome-keyring' },
].map((row) => ({ ...row, needed: true, use: 'used by the tests' }))

export function missingPackages({ forTests }) {
  const rows = [...applicationPrograms, ...(forTests ? testPrograms : [])].filter((row) => !isThere(row))
  return rows.filter((row, place) => rows.findIndex((other) => other.package === row.package) === place)
}

function isThere({ program, file }) {
  return file ? existsSync(file) : program.some(findProgram)
}

function findProgram(name) {
  // Users' paths often leave the system folders out.
  return [...(process.env.PATH ?? '').split(delimiter), '/usr/bin', '/usr/sbin', '/bin', '/sbin'].some((folder) => {
    try {
      accessSync(join(folder, name), constants.X_OK)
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
  const needed = missing.filter((row) => row.needed)
  const installer = findInstaller()
  if (!installer) {
    console.log(`Missing on this machine:\n${missing.map((row) => `  ${row.package} (${row.use})`).join('\n')}`)
    console.log(`To install them:\n  sudo apt-get install ${names.join(' ')}`)
    if (needed.length) throw new Error(`Cannot go on without ${needed.map((row) => row.package).join(', ')}.`)
    return
  }
  console.log(`Installing Debian packages:\n${missing.map((row) => `  ${row.package} (${row.use})`).join('\n')}`)
  const install = ['install', '--yes', '--no-install-recommends', ...names]
  // A new machine has no list of packages yet, and an old list names files that are gone.
  if (!runInstaller(installer, ['update']) || !runInstaller(installer, install)) {
    console.log(`The packages could not be installed. To try it yourself:\n  sudo apt-get update && sudo apt-get install ${names.join(' ')}`)
  }
  const left = missingPackages({ forTests }).filter((row) => row.needed)
  if (left.length) throw new Error(`Cannot go on without ${left.map((row) => row.package).join(', ')}.`)
}

/** The command that may install without asking for a password, or null. */
function findInstaller() {
  if (!findProgram('apt-get')) return null
  if (process.getuid?.() === 0) return ['apt-get']
  if (!findProgram('sudo')) return null
  try {
    execFileSync('sudo', ['-n', 'true'], { stdio: 'ignore', timeout: 10_000 })
    return ['sudo', '-n', 'DEBIAN_FRONTEND=noninteractive', 'apt-get']
  } catch {
    return null
  }
}

function runInstaller([program, ...first], args) {
  // Other installers, such as the daily updates, hold a lock while they work.
  const run = spawnSync(program, [...first, '-q', '-o', 'DPkg::Lock::Timeout=300', ...args], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    encoding: 'utf8',
    maxBuffer: 100 * 1024 * 1024,
    timeout: 20 * 60_000,
  })
  if (run.status === 0) return true
  console.error((run.stderr || String(run.error ?? '')).trim().split('\n').slice(-10).join('\n'))
  return false
}
