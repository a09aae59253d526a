// A sound server of a test's own, without any sound card, on which a tone plays.

import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { waitFor } from './screen'

const run = promisify(execFile)

/**
 * start launches two children, a sound daemon and a tone player, and records them through launch
 * so that stop can end both. Everything they need lives in one temporary folder, which goes last.
 */
export class SoundServer {
  private constructor(private readonly folder: string, private readonly processes: ChildProcess[], readonly environment: NodeJS.ProcessEnv) {}

  static async start(): Promise<SoundServer> {
    await run('pulseaudio', ['--version']).catch((cause) => {
      throw new Error('The sound tests need pulseaudio. Where it takes the place of PipeWire, installing it is your choice: apt-get install pulseaudio', { cause })
    })
    const folder = mkdtempSync(join(tmpdir(), 'tavrix-sound-'))
    const environment = { XDG_RUNTIME_DIR: folder, PULSE_RUNTIME_PATH: folder, PULSE_STATE_PATH: folder, PULSE_SERVER: `unix:${folder}/native` }
    const server = new SoundServer(folder, [], environment)
    // `-n` leaves out the default modules, so only the two named here load, and the idle time of
    // -1 keeps the daemon up without clients. The socket path must match PULSE_SERVER above.
    server.launch('pulseaudio', ['-n', '--exit-idle-time=-1', '-L', 'module-null-sink sink_name=first', '-L',
      `module-native-protocol-unix auth-anonymous=1 socket=${folder}/native`])
    await waitFor('the sound server', () => server.tell('info'))
    server.launch('ffmpeg', ['-v', 'error', '-re', '-f', 'lavfi', '-i', 'sine=1000:sample_rate=48000', '-f', 'pulse', 'Tone'])
    await waitFor('the tone', () => server.tell('list', 'short', 'sink-inputs'))
    return server
  }

  /** What `pactl` answers. */
  async tell(...args: string[]): Promise<string> {
    return (await run('pactl', args, { env: { ...process.env, ...this.environment } })).stdout
  }

  async stop(): Promise<void> {
    // Newest first, so the player ends before the daemon it plays on.
    for (const child of this.processes.reverse()) {
      // A child that has already ended emits no second 'exit', so waiting for one would hang.
      // After a signal exitCode stays null, hence the look at signalCode.
      if (child.exitCode !== null || child.signalCode !== null) continue
      const ended = new Promise((resolve) => child.once('exit', resolve))
      child.kill('SIGKILL')
      await ended
    }
    rmSync(this.folder, { recursive: true, force: true })
  }

  private launch(program: string, args: string[]): void {
    this.processes.push(spawn(program, args, { env: { ...process.env, ...this.environment, HOME: this.folder }, stdio: 'ignore' }))
  }
}

/** In decibels; far below -60 where nothing is heard. */
export async function loudness(path: string, { fromSec = 0, seconds = 1000 } = {}): Promise<number> {
  const { stderr } = await run('ffmpeg', ['-hide_banner', '-ss', String(fromSec), '-t', String(seconds), '-i', path, '-vn', '-af', 'volumedetect', '-f', 'null', '-'])
  // ffmpeg writes its measurement to stderr: "mean_volume: -21.1 dB" gives -21.1. Digital silence
  // is printed as "-inf", which the pattern does not match, so it becomes -Infinity, as does a
  // missing line.
  return Number(/mean_volume: (-?[\d.]+)/.exec(stderr)?.[1] ?? -Infinity)
}
