// Sets up what is missing and runs the application. Arguments, such as "tavrix://" links, go on to it.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { projectDir } from './project.mjs'
import { setUp, stopWith } from './set-up.mjs'

await setUp().catch(stopWith)

// In a process group of its own, so that Ctrl+C reaches the host once and the host ends its helpers in order.
const application = spawn(process.execPath, ['--enable-source-maps', join(projectDir, 'dist-host', 'main.js'), ...process.argv.slice(2)], {
  cwd: projectDir,
  stdio: 'inherit',
  detached: true,
})
let asked = false
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    if (asked) killAll()
    else application.kill('SIGTERM')
    asked = true
    setTimeout(killAll, 15_000).unref()
  })
}

function killAll() {
  try {
    process.kill(-application.pid, 'SIGKILL')
  } catch {
    // All of them have gone already.
  }
}

application.on('error', stopWith)
application.on('exit', (code, signal) => process.exit(code ?? (asked && signal === 'SIGTERM' ? 0 : 1)))
