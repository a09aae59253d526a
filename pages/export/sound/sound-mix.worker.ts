import { errorText } from '../../../bridge/error-text'
import { mixSoundtrack } from './mixdown'
import type { MixReply, MixRequest } from './mix-in-worker'

const port = self as unknown as {
  onmessage: ((event: MessageEvent<MixRequest>) => void) | null
  postMessage(reply: MixReply, moved?: Transferable[]): void
}

let blocks: ReturnType<typeof mixSoundtrack> | null = null

/** One mix for each worker: the first message starts it, and each message asks for one more block. */
port.onmessage = async ({ data: { mix } }) => {
  blocks ??= mixSoundtrack(mix!, (missing) => port.postMessage({ missing }))
  try {
    const { value: block } = await blocks.next()
    if (block) port.postMessage({ block }, [block[0].buffer, block[1].buffer])
    else port.postMessage({ isDone: true })
  } catch (error) {
    port.postMessage({ error: errorText(error) })
  }
}
