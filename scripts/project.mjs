import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

// Not import.meta.dirname: an old Node.js has to get as far as the check of its version.
export const projectDir = join(fileURLToPath(import.meta.url), '..', '..')
