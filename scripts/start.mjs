// Sets up what is missing and runs the application. Arguments, such as "tavrix://" links, go on to it.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { projectDir } from './project.mjs'
import { setUp, stopWith } from './set-up.mjs'

// Every user of the machine sees a program's arguments, and a link holds a sign-in.
process.title = 'Tavrix'

await setUp().catch(stopWith)

// In a process group of its own, so that Ctrl+C reaches the host once and the host ends its helpers in order.
const application = spawn(process.execPath, ['--enable-source-maps', join(projectDir, 'dist-host', 'main.js'), ...process.argv.slice(2)], {
  cwd: projectDir,
  // Who reads or writes on a disk that falls silent holds one of the threads that do so; with more of them the others go on.
  env: { ...process.env, UV_THREADPOOL_SIZE: '32' },
  stdio: 'inherit',
  detached: true,
})
let asked = 0
function end() {
  // With some shells one Ctrl+C arrives twice: from the terminal, and passed on by npm.
  if (asked) return Date.now() - asked > 1000 ? killAll() : undefined
  asked = Date.now()
  application.kill('SIGTERM')
  // A recording is stored first, however long that takes.
  setTimeout(() => console.log('Finishing. Ctrl+C once more ends it at once.'), 3000).unref()
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, end)

// Somebody who ends npm reaches only npm and its shell; this process is then handed to another parent.
const parent = process.ppid
setInterval(() => {
  if (process.ppid !== parent && !asked) end()
}, 1000).unref()

function killAll() {
  try {
    process.kill(-application.pid, 'SIGKILL')
  } catch {
    // All of them have gone already.
  }
}

application.on('error', stopWith)
application.on('exit', (code, signal) => process.exit(code ?? (asked && signal === 'SIGTERM' ? 0 : 1)))
