// The application's own programs: shipped ready to run, or, in a run from the source tree on macOS, compiled on demand.

import { constants } from 'node:fs'
import { dirname, join, sep } from 'node:path'
import { existsSync } from 'node:fs'
import { runProgram } from '../../desktop/run-program'
import { access, mkdir, rename, stat } from '../storage/answering-files'
import { APP_ROOT, USER_DATA_DIR } from '../storage/folders'
import { isPackaged } from '../release'
import { errorText } from '../../bridge/error-text'

const COMPILE_LIMIT_MS = 120_000
const ARCHIVE = /\.asar$/

export function getPlatformArchDir(): string {
  const { platform, arch } = process
  if (platform !== 'darwin' && platform !== 'win32' && platform !== 'linux') return `${platform}-${arch}`
  return `${platform}-${arch === 'arm64' ? 'arm64' : 'x64'}`
}

/** Programs cannot run from inside the packed application; they lie in its unpacked twin. */
export function resolveAppPath(...parts: string[]): string {
  const folders = APP_ROOT.split(sep)
  const archive = folders.findIndex((part) => ARCHIVE.test(part))
  if (archive >= 0) folders[archive] += '.unpacked'
  return join(folders.join(sep), ...parts)
}

const nativePath = (...parts: string[]) => resolveAppPath('native', ...parts)
export const getBundledBinPath = (name: string) => nativePath('bin', getPlatformArchDir(), name)
const compiledPath = (name: string) => join(USER_DATA_DIR, 'native-tools', name)

interface MacProgram { source: string; name: string; label: string }

const macPrograms = {
  screenRecorder: { source: 'ScreenCaptureKitRecorder', name: 'tavrix-screencapturekit-helper', label: 'native ScreenCaptureKit helper' },
  windowList: { source: 'ScreenCaptureKitWindowList', name: 'tavrix-window-list', label: 'native ScreenCaptureKit window list helper' },
  cursorMonitor: { source: 'NativeCursorMonitor', name: 'tavrix-native-cursor-monitor', label: 'native cursor monitor helper' },
  systemCursors: { source: 'SystemCursorAssets', name: 'tavrix-system-cursors', label: 'system cursor helper' },
} satisfies Record<string, MacProgram>

const sourcePath = ({ source }: MacProgram) => nativePath(`${source}.swift`)
export const getScreenCaptureHelperBinaryPath = () => compiledPath(macPrograms.screenRecorder.name)
export const getSystemCursorAssetsSourcePath = () => sourcePath(macPrograms.systemCursors)

/** Compiled programs from before the application had its present name. */
const formerNames: Record<string, string> = {
  'lumenfold-screencapturekit-helper': 'tavrix-screencapturekit-helper',
  'lumenfold-window-list': 'tavrix-window-list',
  'lumenfold-system-cursors': 'tavrix-system-cursors',
  'lumenfold-native-cursor-monitor': 'tavrix-native-cursor-monitor',
}

let helperMigration: Promise<void> | null = null

function ensureHelperMigration(): Promise<void> {
  helperMigration ??= migrateLegacyHelpers().catch((error) => {
    helperMigration = null
    throw error
  })
  return helperMigration
}

async function migrateLegacyHelpers(): Promise<void> {
  for (const [former, present] of Object.entries(formerNames)) {
    const [legacyPath, currentPath] = [compiledPath(former), compiledPath(present)]
    if (existsSync(currentPath) || !existsSync(legacyPath)) continue
    try {
      await rename(legacyPath, currentPath)
    } catch (error) {
      console.warn('[native-tools] Failed to migrate helper binary', { legacyPath, currentPath, error })
    }
  }
}

const compilations = new Map<string, Promise<string>>()

/** Two callers share one compilation. */
export function resolveNativeHelper(program: MacProgram): Promise<string> {
  let resolving = compilations.get(program.name)
  if (!resolving) {
    resolving = locateOrCompile(program).finally(() => compilations.delete(program.name))
    compilations.set(program.name, resolving)
  }
  return resolving
}

async function locateOrCompile(program: MacProgram): Promise<string> {
  const { name, label } = program
  const packaged = getBundledBinPath(name)
  if (await access(packaged, constants.X_OK).then(() => true, () => false)) return packaged
  if (isPackaged) throw new Error(`${label} is missing from this app build (${packaged}). Reinstall or update the app.`)

  const [from, to] = [sourcePath(program), compiledPath(name)]
  await mkdir(dirname(to), { recursive: true })
  const sourceTime = await stat(from).then((status) => status.mtimeMs, (error) => {
    throw new Error(`${label} source is unavailable: ${errorText(error)}`)
  })
  const compiledTime = await stat(to).then((status) => status.mtimeMs, () => null)
  if (compiledTime !== null && sourceTime <= compiledTime) return to

  const { code, stdout, stderr } = await runProgram('swiftc', ['-O', from, '-o', to], { timeLimitMs: COMPILE_LIMIT_MS })
  if (code !== 0) throw new Error([stderr, stdout].join('\n').trim() || `Failed to compile ${label}`)
  return to
}

async function ensureMacProgram(program: MacProgram): Promise<string> {
  await ensureHelperMigration()
  return resolveNativeHelper(program)
}

export const ensureScreenCaptureHelper = () => ensureMacProgram(macPrograms.screenRecorder)
export const ensureWindowListHelper = () => ensureMacProgram(macPrograms.windowList)
export const ensureCursorMonitorHelper = () => ensureMacProgram(macPrograms.cursorMonitor)
export const ensureSystemCursorsProgram = () => resolveNativeHelper(macPrograms.systemCursors)

function resolveNativeBuildOutput(project: string, file: string): string {
  const packaged = getBundledBinPath(file)
  return existsSync(packaged) ? packaged : nativePath(project, 'build', 'Release', file)
}

export const getWgcCaptureExePath = () => resolveNativeBuildOutput('wgc-capture', 'wgc-capture.exe')
export const getCursorMonitorExePath = () => resolveNativeBuildOutput('cursor-monitor', 'cursor-monitor.exe')

export const getBundledWhisperPaths = () => ['whisper-cli', 'whisper-cpp', 'whisper', 'main']
  .map((name) => getBundledBinPath(process.platform === 'win32' ? `${name}.exe` : name))
