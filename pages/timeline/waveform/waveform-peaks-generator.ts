import type { WaveformPeaks, WaveformReply, WaveformRequest } from '../../../workers/waveform-protocol'

type OnPart = (part: WaveformPeaks) => void

interface Load {
  whole: Promise<WaveformPeaks>
  /** What has been read so far, and who wants to see it. */
  part: WaveformPeaks | null
  watchers: Set<OnPart>
}

interface Waiting {
  take(part: WaveformPeaks): void
  finish(whole: WaveformPeaks): void
  fail(error: Error): void
}

export const createWaveformWorker = (name = 'waveform') =>
  new Worker(new URL('../../../workers/waveform.worker.ts', import.meta.url), { type: 'module', name })

/** Has each sound read once, and keeps its peaks as long as the page lives. */
export class WaveformPeaksGenerator {
  private readonly loads = new Map<string, Load>()
  private readonly waiting = new Map<number, Waiting>()
  private worker: Worker | null = null
  private lastId = 0

  /** Whoever asks for a sound that is being read gets the parts, too. A failure is not kept: the next one who asks has it read again. */
  generate(url: string, onPart?: OnPart): Promise<WaveformPeaks> {
    const load = this.loads.get(url) ?? this.load(url)
    if (onPart) {
      load.watchers.add(onPart)
      if (load.part) onPart(load.part)
    }
    return load.whole
  }

  private load(url: string): Load {
    const load: Load = { whole: this.computePeaksWithWorker(url, (part) => {
      load.part = part
      for (const watch of load.watchers) watch(part)
    }), part: null, watchers: new Set() }
    this.loads.set(url, load)
    load.whole.then(() => load.watchers.clear(), () => this.loads.delete(url))
    return load
  }

  private computePeaksWithWorker(url: string, take: OnPart): Promise<WaveformPeaks> {
    this.worker ??= this.startWorker()
    const request: WaveformRequest = { requestId: ++this.lastId, url }
    this.worker.postMessage(request)
    return new Promise((finish, fail) => this.waiting.set(request.requestId, { take, finish, fail }))
  }

  private startWorker(): Worker {
    const worker = createWaveformWorker()
    worker.onmessage = ({ data }: MessageEvent<WaveformReply>) => {
      const waiting = this.waiting.get(data.requestId)
      if (!waiting) return
      if (!('error' in data) && !data.isWhole) return waiting.take(data)
      this.waiting.delete(data.requestId)
      if ('error' in data) waiting.fail(new Error(data.error))
      else waiting.finish(data)
    }
    worker.onerror = (event) => {
      event.preventDefault()
      // The next sound gets a new one.
      worker.terminate()
      this.worker = null
      for (const { fail } of this.waiting.values()) fail(new Error(event.message || 'Worker crashed'))
      this.waiting.clear()
    }
    return worker
  }
}
