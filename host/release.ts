// What packaging has written about this release. A run from the source tree has nothing of it.

import { existsSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { TesterSetupInfo } from '../bridge/records'
import { version as sourceVersion } from '../package.json'
import { APP_ROOT, MAIN_DIST } from './storage/folders'

interface Release {
  version: string
  /** Where the maker publishes releases and the browser extension. */
  server: string | null
  /** The companion service's public address. */
  service?: string | null
  /** The archive that a user installs by hand. */
  installer: string
}

function readRelease(): Release | null {
  const path = join(APP_ROOT, 'release.json')
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) as Release : null
}

const release = readRelease()

export const isPackaged = release !== null
export const appVersion: string = release?.version ?? sourceVersion

/** The folder of an installed release, above its versions. */
export const INSTALL_ROOT = resolve(APP_ROOT, '..', '..')

/** Starts the version that is the installed one by then. */
export function startCommand(): string[] {
  const launcher = join(INSTALL_ROOT, 'tavrix')
  return isPackaged && existsSync(launcher) ? [launcher] : [process.execPath, join(MAIN_DIST, 'main.js')]
}

/** How a user starts it, for advice. */
export const startLine = isPackaged ? startCommand()[0].replace(/[^\p{L}\p{M}\p{N}_@%+=:,./-]/gu, '\\$&') : 'npm start'

/** It is the packager's to name; none is made up. */
export const SERVICE_API_URL = process.env.WRENLOW_API_URL || release?.service || null

const makersServer = () => process.env.TAVRIX_CDN_BASE || release?.server
export const hasServer = () => Boolean(makersServer())

/** This name leads nowhere. */
const NO_SERVER = 'https://downloads.tavrix.invalid'
export const getCdnBase = () => (makersServer() || NO_SERVER).replace(/\/+$/, '')

export function getInstallerInfo(): TesterSetupInfo {
  const { platform, arch } = process
  const name = release?.installer ?? (platform === 'darwin' ? `Tavrix-${arch === 'arm64' ? 'arm64' : 'x64'}.dmg`
    : platform === 'win32' ? 'Tavrix-windows-x64.exe' : 'Tavrix-linux-x64.AppImage')
  return { appVersion, platform, arch, installerUrl: `${getCdnBase()}/latest/${name}` }
}
