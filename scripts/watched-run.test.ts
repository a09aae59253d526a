import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
// @ts-expect-error Plain JavaScript: it runs before any package is there.
import { runWatched } from './watched-run.mjs'

/** One that has ended may still wait for its parent to notice. */
const isRunning = (id: string) => existsSync(`/proc/${id}`) && !/\) Z /.test(readFileSync(`/proc/${id}/stat`, 'utf8'))

test.each([
  ['tells something now and then runs as long as it likes', 'for (let n = 1; n < 8; n++) process.send(n)', 2000, 7, 0],
  ['has told nothing for a while is ended', 'process.send(1); setTimeout(() => {}, 600_000)', 3000, 1, null],
])('what %s, and nothing that it started in sessions of its own stays', async (_, code, pauseMs, messages, answer) => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrix-watched-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const note = join(folder, 'started')
  const start = `const { spawn } = require('node:child_process')
    const child = spawn('sleep', ['600'], { detached: true, stdio: 'ignore' })
    child.unref()
    require('node:fs').writeFileSync(${JSON.stringify(note)}, String(child.pid))
    ${code}`
  // Time passes after each message only: a busy machine may take seconds for the first one.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const heard: number[] = []
  const onMessage = (message: number) => {
    heard.push(message)
    vi.advanceTimersByTime(pauseMs)
  }
  expect(await runWatched(['-e', start], { silenceMs: 3000, onMessage })).toBe(answer)
  expect(heard).toHaveLength(messages)
  expect(isRunning(readFileSync(note, 'utf8'))).toBe(false)
})
