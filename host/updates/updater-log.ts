import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { USER_DATA_DIR } from '../storage/folders'

export const updaterLogPath = process.env.TAVRIX_UPDATER_LOG_PATH?.trim() || join(USER_DATA_DIR, 'updater.log')

function describe(error: unknown): string {
  return error instanceof Error ? error.stack ?? `${error.name}: ${error.message}` : String(error)
}

/** What the updater does is written down apart from all else, for when an update did not come about. */
export function logUpdate(text: string, ...errors: [error?: unknown]): void {
  try {
    mkdirSync(dirname(updaterLogPath), { recursive: true })
    appendFileSync(updaterLogPath, `${[new Date().toISOString(), text, ...errors.map(describe)].join(' ')}\n`)
  } catch (error) {
    console.error('Failed to write updater log:', error)
  }
}
