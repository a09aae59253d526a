// Import this first: it gives the test file a user-data folder of its own before anything of the host reads where it is.

import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'

export const userDataDir = mkdtempSync(join(realpathSync(tmpdir()), 'tavrix-test-'))
process.env.TAVRIX_USER_DATA_DIR = userDataDir

afterAll(() => rmSync(userDataDir, { recursive: true, force: true }))
