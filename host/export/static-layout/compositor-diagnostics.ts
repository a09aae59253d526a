// A record of what each run of a GPU compositor was told and said, for whoever looks into an export that went wrong.

import { copyFile, mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { GpuCompositorBackend } from '../../../bridge/static-layout-records'
import { USER_DATA_DIR } from '../../storage/folders'
import type { TrackedProcessResult } from '../tracked-process'

export interface CompositorRunRecord {
  backend: GpuCompositorBackend
  sessionId: string
  outputPath: string
  startedAt: Date
  /** The command line; the CUDA compositor's begins with its script. */
  args: string[]
  run: TrackedProcessResult
  stdout: string
  summary: object | null
  hasStalled: boolean
}

const KEPT_RUNS = 20
const keptInputs = ['--cursor-json', '--cursor-atlas-png', '--cursor-atlas-metadata', '--zoom-telemetry']

/**
 * A run of other characters becomes one hyphen, so `film/1: a` turns into `film-1-a`. The cut at
 * 96 characters keeps long session names within what a file name can hold.
 */
const fileSafe = (text: string) => text.replace(/[^\w.-]+/g, '-').slice(0, 96) || 'session'

/**
 * Only the three listed words, in whatever case and with spaces around them, switch the records
 * off. The CUDA variable can switch them on again for that backend alone, and only with exactly
 * `1`.
 */
function isSwitchedOn(backend: GpuCompositorBackend): boolean {
  const { TAVRIX_NATIVE_EXPORT_DIAGNOSTICS: general = '', TAVRIX_NVIDIA_CUDA_EXPORT_DIAGNOSTICS: cuda } = process.env
  return !['0', 'off', 'false'].includes(general.trim().toLowerCase()) || (backend === 'nvidia-cuda-compositor' && cuda === '1')
}

/** Names begin with the time of their run. */
async function forgetOldRuns(folder: string): Promise<void> {
  const names = await readdir(folder)
  // A run leaves several files with the same leading number, so the set counts runs and not files.
  // With 21 runs the oldest has index 20 and all its files go, the artifacts folder too.
  const runs = [...new Set(names.map((name) => Number.parseInt(name, 10)))].sort((a, b) => b - a)
  // A name without a leading number gives NaN, which `indexOf` does not find; its -1 keeps such a
  // file from being deleted.
  const isOld = (name: string) => runs.indexOf(Number.parseInt(name, 10)) >= KEPT_RUNS
  await Promise.all(names.filter(isOld).map((name) => rm(join(folder, name), { recursive: true, force: true })))
}

/** Never fails: an export does not depend on it. */
export async function keepDiagnostics(record: CompositorRunRecord): Promise<void> {
  const { backend, sessionId, outputPath, startedAt, args, run, stdout, summary, hasStalled } = record
  if (!isSwitchedOn(backend)) return
  const isCuda = backend === 'nvidia-cuda-compositor'
  const folder = join(USER_DATA_DIR, 'native-export-diagnostics')
  // The time is that of writing, after the run has ended; the start is kept in the manifest.
  const base = join(folder, `${Date.now()}-${isCuda ? fileSafe(sessionId) : backend}`)
  const manifest = {
    backend, startedAt: startedAt.toISOString(), completedAt: new Date().toISOString(), elapsedMs: Math.round(run.elapsedMs * 100) / 100,
    ...(isCuda && { sessionId }), outputPath, exitCode: run.code, signal: run.signal, timedOut: hasStalled, args, summary,
  }
  try {
    // Making the artifacts folder recursively makes the folder above it as well, which the other
    // files need.
    await mkdir(isCuda ? `${base}.artifacts` : folder, { recursive: true })
    // The path of an input is the argument right after its flag. The copies start here and are
    // awaited below with the other files.
    const inputs = isCuda ? keptInputs.flatMap((name) => {
      const path = args.includes(name) ? args[args.indexOf(name) + 1] : ''
      return path ? [copyFile(path, join(`${base}.artifacts`, `${name.slice(2)}-${basename(path)}`))] : []
    }) : []
    // One file that cannot be written or copied does not keep the rest from being kept, and is
    // passed over without a warning. What the warning below reports are failures with the folder
    // itself or with the clearing of old runs.
    await Promise.allSettled([
      writeFile(`${base}.manifest.json`, `${JSON.stringify(manifest, null, 2)}\n`),
      writeFile(`${base}.stdout.${isCuda ? 'json' : 'log'}`, stdout),
      writeFile(`${base}.stderr.log`, run.stderr),
      ...inputs,
    ])
    // Clearing comes after writing, so the run just recorded counts among those kept.
    await forgetOldRuns(folder)
  } catch (error) {
    console.warn(`[native-static-layout-export] Failed to persist ${isCuda ? 'NVIDIA CUDA' : 'Windows GPU'} diagnostics`, error)
  }
}
