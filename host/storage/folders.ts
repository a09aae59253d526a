// Where the application's own files lie. Fixed once, while the host loads.

import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

/** Address of a development page server; the pages then come from there. */
export const DEV_SERVER_URL = process.env.TAVRIX_DEV_SERVER_URL?.replace(/\/+$/, '') || null
export const DEV_SERVER_MODE = DEV_SERVER_URL !== null

/** Where tests and automation reach the page engine; closed without it. */
export const DEBUG_PORT = Number(process.env.TAVRIX_DEBUG_PORT) || undefined

/** Opens the editor at once, runs one export and ends. */
export const SMOKE_EXPORT_MODE = process.env.TAVRIX_SMOKE_EXPORT === '1'

function chooseUserDataDir(): string {
  const chosen = process.env.TAVRIX_USER_DATA_DIR
  if (chosen) return resolve(chosen)
  const name = DEV_SERVER_MODE ? 'Tavrix-dev' : 'Tavrix'
  switch (process.platform) {
    case 'win32':
      return join(process.env.APPDATA || join(homedir(), 'AppData', 'Roaming'), name)
    case 'darwin':
      return join(homedir(), 'Library', 'Application Support', name)
    default:
      return join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), name)
  }
}

/** Settings, recordings, logs and the page engine's profile. Tests choose their own by `TAVRIX_USER_DATA_DIR`. */
export const USER_DATA_DIR = chooseUserDataDir()
export const DEFAULT_RECORDINGS_DIR = join(USER_DATA_DIR, 'recordings')

/** The package's folder, above the folder of the host's script. */
export const APP_ROOT = resolve(dirname(fileURLToPath(import.meta.url)), '..')
/** The host's built scripts. */
export const MAIN_DIST = join(APP_ROOT, 'dist-host')
/** The built page bundle. */
export const RENDERER_DIST = join(APP_ROOT, 'dist')
/** Packaged pictures: wallpapers, cursors, icons. */
export const PUBLIC_DIR = DEV_SERVER_MODE ? join(APP_ROOT, 'public') : RENDERER_DIST
export const appIconPath = (size: 32 | 128 | 512) => join(PUBLIC_DIR, 'app-icons', `${process.platform === 'darwin' ? 'tavrixmac' : 'tavrix'}-${size}.png`)
export const APP_ICON = appIconPath(512)
