import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
// @ts-expect-error Plain JavaScript: it runs before any package is there.
import { runWatched } from './watched-run.mjs'

/** One that has ended may still wait for its parent to notice. */
const isRunning = (id: string) => existsSync(`/proc/${id}`) && !/\) Z /.test(readFileSync(`/proc/${id}/stat`, 'utf8'))

test.each([
  ['tells something now and then runs as long as it likes', 'for (let n = 1; n < 8; n++) setTimeout(() => process.send(n), n * 700)', 0],
  ['has told nothing for a while is ended', 'setTimeout(() => {}, 600_000)', null],
])('what %s, and nothing that it started in sessions of its own stays', async (_, code, answer) => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrix-watched-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const note = join(folder, 'started')
  const start = `const { spawn } = require('node:child_process')
    const child = spawn('sleep', ['600'], { detached: true, stdio: 'ignore' })
    child.unref()
    require('node:fs').writeFileSync(${JSON.stringify(note)}, String(child.pid))
    ${code}`
  const heard: number[] = []
  expect(await runWatched(['-e', start], { silenceMs: 3000, onMessage: (message: number) => heard.push(message) })).toBe(answer)
  expect(heard).toHaveLength(answer === 0 ? 7 : 0)
  expect(isRunning(readFileSync(note, 'utf8'))).toBe(false)
})
