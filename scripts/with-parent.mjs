// Runs a program and ends it, with all that it started, as soon as the process that asked for it has gone.
import { spawn } from 'node:child_process'

const TIME_LIMIT_MS = 20 * 60_000
const [program, ...args] = process.argv.slice(2)
const child = spawn(program, args, { stdio: ['ignore', 'inherit', 'inherit'], detached: true })

function end() {
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    // It has gone already.
  }
}
// The other end of this pipe closes with the parent, also when that was killed.
process.stdin.on('end', end).resume()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, end)
setTimeout(end, TIME_LIMIT_MS).unref()

child.on('error', (error) => {
  console.error(error.message)
  process.exit(1)
})
child.on('exit', (code) => process.exit(code ?? 1))
