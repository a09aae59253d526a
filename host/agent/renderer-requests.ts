// Asks a page to do something and waits for its answer. A page that still loads hears nothing, so the request is repeated
// until it is answered; its id tells the page that it is the same one.

import { randomUUID } from 'node:crypto'
import type { Event, Reply } from '../../bridge/operation'
import type { DesktopWindow } from '../../desktop/desktop'
import { listen, send } from '../bridge'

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

  /** `findWindow` is asked each time: the window may only be opening. Null when no answer came in time. */
  async send(findWindow: () => DesktopWindow | null, payload: Payload, { deliverTimeoutMs, resultTimeoutMs }: Deadlines): Promise<Result | null> {
    const id = randomUUID()
    const startedMs = performance.now()
    const deliver = () => {
      const window = findWindow()
      if (window && !window.isGone() && !window.isLoading()) send(window, this.request, { id, ...payload })
    }
    let repeat: NodeJS.Timeout | undefined
    let limit: NodeJS.Timeout | undefined
    try {
      return await new Promise<Result | null>((resolve) => {
        this.pendingRendererReplies.set(id, resolve)
        limit = setTimeout(() => resolve(null), resultTimeoutMs)
        repeat = setInterval(() => {
          if (performance.now() - startedMs < deliverTimeoutMs) deliver()
          else clearInterval(repeat)
        }, REPEAT_MS)
        deliver()
      })
    } finally {
      clearInterval(repeat)
      clearTimeout(limit)
      this.pendingRendererReplies.delete(id)
    }
  }
}
