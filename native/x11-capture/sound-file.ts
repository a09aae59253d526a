import { spawn, type ChildProcessByStdio } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { ENCODED_STREAM_OUTPUT, EncodedStream } from './encoded-stream'
import { SAMPLE_RATE } from './sound-line'
import { TakeFile } from './take-file'

const SAMPLES_PER_PACKET = 1024

/** Encodes sound and writes it as the film is written: all but its last moment can be heard whenever the take breaks off. */
export class SoundFile {
  private readonly encoder: ChildProcessByStdio<Writable, Readable, null>
  private readonly encoded: Promise<void>
  private file: Promise<TakeFile> | null = null
  private packets = 0

  constructor(program: string, path: string, onFailure: (error: Error) => void) {
    this.encoder = spawn(program, [
      '-hide_banner', '-loglevel', 'error', '-f', 's16le', '-ar', String(SAMPLE_RATE), '-ac', '2',
      // Else FFmpeg first looks at seconds of it, which a take that breaks off would lose.
      '-analyzeduration', '0', '-probesize', '32', '-i', 'pipe:0',
      '-c:a', 'aac', '-b:a', '192k', ...ENCODED_STREAM_OUTPUT,
    ], { stdio: ['pipe', 'pipe', 'ignore'] })
    this.encoder.stdin.on('error', () => {})
    const stream = new EncodedStream({
      onDescription: (description) => {
        this.file = TakeFile.create(path, { ticksPerSecond: SAMPLE_RATE, ticksPerFrame: SAMPLES_PER_PACKET, description }, onFailure)
        this.file.catch(onFailure)
      },
      onSample: (_timeMs, data) => {
        // The first packet only leads into the sound. Left out, each reader takes the second for the beginning, as it is.
        const frame = this.packets++ - 1
        if (frame >= 0) void this.file?.then((file) => file.add({ frame, isKey: true, data }), () => {})
      },
    })
    this.encoder.stdout.on('data', (bytes: Buffer) => stream.add(bytes))
    this.encoded = new Promise((resolve) => {
      this.encoder.on('error', (error) => {
        onFailure(error)
        resolve()
      })
      this.encoder.on('close', () => resolve())
    })
  }

  write(sound: Buffer): void {
    this.encoder.stdin.write(sound)
  }

  async finish(): Promise<void> {
    this.encoder.stdin.end()
    await this.encoded
    await (await this.file)?.finish()
  }
}
