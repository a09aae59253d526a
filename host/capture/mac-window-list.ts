import { runProgram } from '../../desktop/run-program'
import { isJsonObject, parseJsonText } from '../storage/json-file'
import { ensureWindowListHelper } from '../media/native-programs'

/** A window as the macOS window-list program describes it. */
export interface MacWindow {
  id: string
  name: string
  appName?: string
  windowTitle?: string
  display_id?: string
  appIcon?: string
  x?: number
  y?: number
  width?: number
  height?: number
}

let last: { windows: MacWindow[]; takenAt: number } | null = null

/** A list of at most this age in ms; after a failure the last good one. Empty on other systems. */
export async function macWindowList(maxAgeMs = 5000): Promise<MacWindow[]> {
  if (process.platform !== 'darwin') return []
  if (last && Date.now() - last.takenAt < maxAgeMs) return last.windows
  try {
    const program = await ensureWindowListHelper()
    const { code, stdout, stderr } = await runProgram(program, [], { timeLimitMs: 30_000, maxOutputBytes: 10 * 1024 * 1024 })
    if (code !== 0) throw new Error(stderr.trim() || `The window list ended with code ${code}`)
    const list = parseJsonText(stdout)
    const windows = (Array.isArray(list) ? list : [])
      .filter((entry) => isJsonObject(entry) && typeof entry.id === 'string' && typeof entry.name === 'string') as unknown as MacWindow[]
    last = { windows, takenAt: Date.now() }
    return windows
  } catch {
    return last?.windows ?? []
  }
}
