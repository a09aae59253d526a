import type { Mix } from './mixdown'
import type { Stereo } from './sound-reader'

/** Asks for the next block; the first request brings the mix. */
export interface MixRequest {
  mix?: Mix
}

export type MixReply = { block: Stereo } | { isDone: true } | { missing: string } | { error: string }

const startWorker = () => new Worker(new URL('./sound-mix.worker.ts', import.meta.url), { type: 'module', name: 'sound-mix' })

/** As `mixSoundtrack`, beside the thread that draws: there every frame would hold the sound up. Files are given by address. */
export async function* mixInWorker(mix: Mix, onMissing: (path: string) => void): AsyncGenerator<Stereo, void, void> {
  const worker = startWorker()
  const ask = (request: MixRequest) =>
    new Promise<Stereo | null>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<MixReply>) => {
        if ('missing' in data) onMissing(data.missing)
        else if ('error' in data) reject(new Error(data.error))
        else resolve('block' in data ? data.block : null)
      }
      worker.onerror = (event) => {
        event.preventDefault()
        reject(new Error(event.message || 'The sound could not be mixed'))
      }
      worker.postMessage(request)
    })
  try {
    let next = ask({ mix })
    for (let block = await next; block; block = await next) {
      // The next one is mixed while this one is written.
      next = ask({})
      next.catch(() => {})
      yield block
    }
  } finally {
    worker.terminate()
  }
}
