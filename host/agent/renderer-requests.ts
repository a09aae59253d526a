// Asks a page to do something and waits for its answer. A page that still loads hears nothing, so the request is repeated
// until it is answered; its id tells the page that it is the same one. It ends with its page: the next one shows something else.

import { randomUUID } from 'node:crypto'
import type { Event, Reply } from '../../bridge/operation'
import type { DesktopWindow } from '../../desktop/desktop'
import { listen, send } from '../bridge'
import { whenPageIsGone } from '../windows/page-gone'

const REPEAT_MS = 700

interface Deadlines {
  /** How long the page may take to hear it. */
  deliverTimeoutMs: number
  resultTimeoutMs: number
}

/** One kind of request with the channel of its answers. */
export class RendererRequestChannel<Payload extends object, Result extends object> {
  private readonly pendingRendererReplies = new Map<string, (result: Result) => void>()

  constructor(private readonly request: Event<Payload & { id: string }>, reply: Reply<Result>) {
    listen(reply, (_page, { id, result }) => this.pendingRendererReplies.get(id)?.(result))
  }

  /** `page` may still be loading. */
  async send(page: DesktopWindow, payload: Payload, { deliverTimeoutMs, resultTimeoutMs }: Deadlines): Promise<Result | 'late' | 'gone'> {
    const id = randomUUID()
    const startedMs = performance.now()
    const deliver = () => {
      if (!page.isGone() && !page.isLoading()) send(page, this.request, { id, ...payload })
    }
    let repeat: NodeJS.Timeout | undefined
    let limit: NodeJS.Timeout | undefined
    let release = () => {}
    try {
      return await new Promise<Result | 'late' | 'gone'>((resolve) => {
        this.pendingRendererReplies.set(id, resolve)
        release = whenPageIsGone(page, () => resolve('gone'))
        limit = setTimeout(() => resolve('late'), resultTimeoutMs)
        repeat = setInterval(() => {
          if (performance.now() - startedMs < deliverTimeoutMs) deliver()
          else clearInterval(repeat)
        }, REPEAT_MS)
        deliver()
      })
    } finally {
      release()
      clearInterval(repeat)
      clearTimeout(limit)
      this.pendingRendererReplies.delete(id)
    }
  }
}
