// The pictures of the macOS cursors, as a program of ours reads them from the system.

import type { SuccessResult } from '../../bridge/records'
import { runProgram } from '../../desktop/run-program'
import { errorText } from '../../bridge/error-text'
import { stat } from '../storage/answering-files'
import { isJsonObject, parseJsonText } from '../storage/json-file'
import { ensureSystemCursorsProgram, getSystemCursorAssetsSourcePath } from '../media/native-programs'

/**
 * Runs a native program that prints the cursors as JSON and keeps the checked result in memory for
 * later calls. The cache is tied to the modification time of the program's source, so a changed
 * source leads to a new run, while a failed run leaves the earlier cache in place. Failures come
 * back as a result with no cursors and an error text, not as an exception.
 */
export interface SystemCursorAsset {
  dataUrl: string
  hotspotX: number
  hotspotY: number
  width: number
  height: number
}

type Cursors = Record<string, SystemCursorAsset>

let cached: { cursors: Cursors; sourceTime: number } | null = null

const isAsset = (value: unknown) => isJsonObject(value) && typeof value.dataUrl === 'string' &&
  ['hotspotX', 'hotspotY', 'width', 'height'].every((key) => typeof value[key] === 'number')

export async function getSystemCursorAssets(): Promise<SuccessResult<{ cursors: Cursors }>> {
  if (process.platform !== 'darwin') return { success: true, cursors: {} }
  try {
    const { mtimeMs } = await stat(getSystemCursorAssetsSourcePath())
    // With nothing cached the left side is undefined, which equals no number, so the first call
    // gets here too.
    if (cached?.sourceTime !== mtimeMs) {
      const program = await ensureSystemCursorsProgram()
      const { code, stdout, stderr } = await runProgram(program, [], { timeLimitMs: 15_000, maxOutputBytes: 20 * 1024 * 1024 })
      if (code !== 0) throw new Error(stderr.trim() || `The system cursor program ended with code ${code}`)
      const found = parseJsonText(stdout)
      // A malformed entry is dropped alone; the others stay usable.
      cached = { cursors: Object.fromEntries(Object.entries(found as Cursors).filter(([, asset]) => isAsset(asset))), sourceTime: mtimeMs }
    }
    return { success: true, cursors: cached.cursors }
  } catch (error) {
    console.error('Failed to load system cursor assets:', error)
    return { success: false, cursors: {}, error: errorText(error) }
  }
}
