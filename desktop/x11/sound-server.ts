import { spawn } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'

const AGAIN_MS = 1000
const ANSWER_MS = 5000

/**
 * Tells when the sound server has gone and another one answers, as after an update or a crash, until the signal ends it. Where
 * none runs at first, nothing is told.
 */
export async function followSoundServer(signal: AbortSignal, onReturn: () => void): Promise<void> {
  const run = (task: 'info' | 'subscribe', timeout?: number) => new Promise<boolean>((resolve) => {
    const child = spawn('pactl', [task], { stdio: ['ignore', 'pipe', 'ignore'], signal, timeout })
    child.stdout.resume()
    child.on('error', () => resolve(false))
    child.on('close', (code) => resolve(code === 0))
  })
  const answers = () => run('info', ANSWER_MS)
  if (!await answers()) return
  while (!signal.aborted) {
    // Ends with the server.
    await run('subscribe')
    do await pause(AGAIN_MS, undefined, { ref: false })
    while (!signal.aborted && !await answers())
    if (!signal.aborted) onReturn()
  }
}

/**
 * Ends the page engine's own process for sound; the engine starts another with the next sound. Each holds on to the sound
 * server that it began with: once that has gone, no microphone is found and nothing is heard.
 */
export async function renewEngineSound(profileDir: string): Promise<void> {
  const marks = ['--utility-sub-type=audio.mojom.AudioService', `--user-data-dir=${profileDir}`]
  for (const pid of (await readdir('/proc')).filter((name) => /^\d+$/.test(name))) {
    const commandLine = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')
    if (!marks.every((mark) => commandLine.includes(mark))) continue
    try {
      process.kill(Number(pid))
    } catch {
      // It has just ended by itself.
    }
  }
}
