import { join } from 'node:path'
import { USER_DATA_DIR } from '../storage/folders'

const narrationsDir = join(USER_DATA_DIR, 'narrations')

let lastStampMs = 0

/** Where the next take and, for programs that read it, its script go. */
export function nameNarration(): { wavPath: string; scriptPath: string } {
  lastStampMs = Math.max(Date.now(), lastStampMs + 1)
  return { wavPath: join(narrationsDir, `narration-${lastStampMs}.wav`), scriptPath: join(narrationsDir, `script-${lastStampMs}.txt`) }
}
