import { spawn, spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { projectDir } from './project.mjs'

/** One for each run: all that it and what it starts write for the moment. */
const folders = new Set()

/**
 * Runs Node.js with these arguments and answers with its exit code. It may take as long as it likes while it sends messages;
 * after so long without one it is ended, and the answer is null. Nothing that it has started stays.
 */
export async function runWatched(args, { silenceMs, stdio = 'inherit', onMessage = () => {}, onOutput = () => {} }) {
  const temporary = mkdtempSync(join(tmpdir(), 'tavrix-test-'))
  folders.add(temporary)
  const child = spawn(process.execPath, args, {
    cwd: projectDir,
    stdio: ['ignore', stdio, stdio, 'ipc'],
    env: { ...process.env, NODE_ENV: 'test', TMPDIR: temporary, VITE_CONFIG_NATIVE_IGNORE_WARNING: 'true' },
  })
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', onOutput)
  let silent = false
  const watch = setTimeout(() => {
    silent = true
    void endAllOf(temporary)
  }, silenceMs)
  child.on('message', (message) => {
    watch.refresh()
    onMessage(message)
  })
  const code = await new Promise((resolve) => child.on('close', resolve))
  clearTimeout(watch)
  await clear(temporary)
  return silent ? null : code
}

/** All that runs with this folder for its temporary files, in whichever group or session it is by now. */
function processesOf(temporary) {
  return readdirSync('/proc').filter((name) => {
    try {
      return /^\d+$/.test(name) && readFileSync(`/proc/${name}/environ`, 'latin1').includes(`\0TMPDIR=${temporary}`)
    } catch {
      return false
    }
  }).map(Number)
}

async function clear(temporary) {
  await endAllOf(temporary)
  await rm(temporary, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
    .catch((error) => console.warn(`Temporary files are left: ${error.message}`))
  folders.delete(temporary)
}

/** Ends all runs and what they have started. */
export const endRuns = () => Promise.all([...folders].map(clear))

/** Ends it in order, so that the application can end what belongs to it, and then by force. */
async function endAllOf(temporary) {
  for (const signal of ['SIGTERM', 'SIGKILL']) {
    for (const id of processesOf(temporary)) {
      try {
        process.kill(id, signal)
      } catch {
        // It has gone already.
      }
    }
    for (let left = 100; left > 0 && processesOf(temporary).length > 0; left--) await pause(100)
  }
  const mounted = readFileSync('/proc/self/mounts', 'utf8').split('\n').map((line) => line.split(' ')[1] ?? '')
  // The names of spaces are written as in C.
  for (const folder of mounted) if (folder.startsWith(`${temporary}/`)) spawnSync('umount', ['-l', folder.replaceAll('\\040', ' ')])
}
