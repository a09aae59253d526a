// One platform codec behind a message port: what the decoder's and the encoder's workers have in common.

import { errorText } from '../bridge/error-text'
import type { CodecControl, CodecReply } from './codec-protocol'

interface PlatformCodec<Config> {
  readonly state: CodecState
  ondequeue: ((event: Event) => unknown) | null
  configure(config: Config): void
  flush(): Promise<void>
  reset(): void
  close(): void
}

/**
 * What a codec's callbacks are given to answer with; `moved` lists the buffers or frames whose
 * ownership goes to the page along with the output.
 */
interface Outlet<Output> {
  post(output: Output, moved: Transferable[]): void
  fail(error: unknown): void
}

interface CodecKind<Config, Codec extends PlatformCodec<Config>, Work, Output> {
  create(outlet: Outlet<Output>): Codec
  /**
   * Asked only while the codec is configured; in other states the reply says 0.
   */
  queueSize(codec: Codec): number
  /** Hands one piece of work to the codec. Called without a usable codec too, so that the work's frame can be let go of. */
  take(codec: Codec | null, work: Work): void
  isConfigSupported(config: Config): Promise<{ supported?: boolean }>
}


export function serveCodec<Config, Codec extends PlatformCodec<Config>, Work extends { kind: string }, Output>(
  kind: CodecKind<Config, Codec, Work, Output>,
): void {
  const port = self as unknown as {
    onmessage: ((event: MessageEvent<CodecControl<Config> | Work>) => void) | null
    postMessage(message: CodecReply<Output>, moved?: Transferable[]): void
  }
  let codec: Codec | null = null
  // Goes on counting through reset, close and a new codec, so a page that has sent five pieces and
  // reads 3 knows that two have not been reached yet.
  let taken = 0

  const reply = (message: object, moved: Transferable[] = []) => {
    // Both numbers are spread in last, so they replace any fields of the same name in an output.
    const queueSize = codec && codec.state === 'configured' ? kind.queueSize(codec) : 0
    port.postMessage({ ...message, queueSize, taken } as CodecReply<Output>, moved)
  }
  const fail = (error: unknown) =>
    reply({ kind: 'error', message: errorText(error), name: error instanceof Error ? error.name : 'Error' })

  const configure = (config: Config) => {
    // A codec closes itself after an error, and a closed one cannot be configured again, so the
    // next configure makes a new one. An open codec is kept and only configured anew.
    if (!codec || codec.state === 'closed') {
      codec = kind.create({
        post: (output, moved) => reply({ kind: 'output', ...output }, moved),
        fail,
      })
      codec.ondequeue = () => reply({ kind: 'dequeue' })
    }
    // Throws at once for a malformed config. One that is well-formed but unsupported is reported
    // later through the codec's error callback, so an acknowledgement does not yet prove that the
    // codec works.
    codec.configure(config)
  }

  port.onmessage = ({ data: message }) => {
    const control = message as CodecControl<Config>
    switch (control.kind) {
      case 'configure':
        try {
          configure(control.config)
          reply({ kind: 'configure-ack', id: control.id })
        } catch (error) {
          reply({ kind: 'configure-ack', id: control.id, error: errorText(error) })
        }
        return
      case 'flush': {
        const done = (error?: unknown) =>
          reply({ kind: 'flush-done', id: control.id, ...(error === undefined ? {} : { error: errorText(error) }) })
        // Other messages are handled while the flush runs. A reset in the meantime rejects it, and
        // the page then gets `flush-done` with an error. Without a codec there is nothing to wait
        // for, and the answer comes at once.
        if (codec) codec.flush().then(() => done(), done)
        else done()
        return
      }
      case 'reset':
        try {
          // Resetting a closed codec would throw, so it counts as done.
          if (codec && codec.state !== 'closed') codec.reset()
          reply({ kind: 'reset-done', id: control.id })
        } catch (error) {
          reply({ kind: 'reset-done', id: control.id, error: errorText(error) })
        }
        return
      case 'close':
        if (codec && codec.state !== 'closed') codec.close()
        // No reply is sent. The worker itself lives on, and a later configure starts with a new
        // codec.
        codec = null
        return
      case 'isConfigSupported':
        kind.isConfigSupported(control.config).then(
          ({ supported }) => reply({ kind: 'isConfigSupported-result', id: control.id, supported: supported === true }),
          (error) => reply({ kind: 'isConfigSupported-result', id: control.id, supported: false, error: errorText(error) }),
        )
        return
      default:
        // Counted before the work is handed over, so an error reply from `take` already includes
        // the piece that failed, as do pieces that met no configured codec.
        taken += 1
        try {
          kind.take(codec && codec.state === 'configured' ? codec : null, message as Work)
        } catch (error) {
          fail(error)
        }
    }
  }
}

export function notConfigured(call: string): DOMException {
  return new DOMException(`${call}() called while the codec is not configured`, 'InvalidStateError')
}
