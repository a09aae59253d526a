import { errorText } from '../bridge/error-text'
import { PeakList } from './peak-list'
import type { WaveformReply, WaveformRequest } from './waveform-protocol'

const port = self as unknown as {
  onmessage: ((event: MessageEvent<WaveformRequest>) => void) | null
  postMessage(reply: WaveformReply, moved?: Transferable[]): void
}

/** When a waveform shows its first part. Each further one takes twice as long: a long sound is read sooner with fewer looks at it. */
const FIRST_REPORT_MS = 200

/** One after another: a page has six connections to the media server, and its video and sounds play over the same ones. */
let turn = Promise.resolve()

port.onmessage = ({ data: request }) => {
  turn = turn.then(() => readPeaks(request)).catch((error) => port.postMessage({ requestId: request.requestId, error: errorText(error) }))
}

async function readPeaks({ requestId, url }: WaveformRequest): Promise<void> {
  const response = await fetch(url)
  if (!response.ok || !response.body) throw new Error(`Failed to load media: ${response.status}`)
  const list = new PeakList(Number(response.headers.get('Levels-Per-Second')))
  const startedAt = performance.now()
  let reportAtMs = FIRST_REPORT_MS
  const report = (isWhole: boolean) => {
    const waveform = list.peaks()
    port.postMessage({ requestId, ...waveform, isWhole }, [waveform.peaks.buffer])
  }
  for await (const levels of levelsIn(response.body)) {
    list.add(levels)
    if (performance.now() - startedAt < reportAtMs) continue
    report(false)
    reportAtMs *= 2
  }
  report(true)
}

/** Pieces arrive cut anywhere, also within a level. */
async function* levelsIn(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint16Array> {
  let rest = new Uint8Array(0)
  for await (const piece of body) {
    const bytes = new Uint8Array(rest.length + piece.length)
    bytes.set(rest)
    bytes.set(piece, rest.length)
    const levels = new Uint16Array(bytes.buffer, 0, bytes.length >> 1)
    rest = bytes.slice(levels.byteLength)
    yield levels
  }
}
