/*
 * Turns each entry of the operation tables into a function that speaks over the given link, in the
 * way the entry's `form` asks for. Both objects share one register of frame writes, whose promises
 * are settled by result events or by the end of their export session. Four functions are then
 * wrapped: finishing and cancelling an export also settle its open writes, and the two for
 * settings turn a failed call into null or false.
 */
import { frameWriteResultChannel, type FrameWrite, type Operation, type PageObject, type SaveRequest } from './operation'
import { appApiOperations, wrenlowOperations, type AppApi, type WrenlowApi } from './operations'
import type { PageLink } from './page-link'
import type { FrameWriteResult, SuccessResult } from './records'

/** The two objects by which pages reach the host, made from the table of operations. */
export function createPageObjects(link: PageLink): { appApi: AppApi; wrenlow: WrenlowApi } {
  // Shared by both objects: a second register would count from 1 as well and could take results
  // meant for this one.
  const writes = new FrameWrites(link)
  const appApi = pageObject(appApiOperations, link, writes)
  const wrenlow = pageObject(wrenlowOperations, link, writes)
  // Taken out before the assignments below, so that the wrappers call the generated functions and
  // not themselves.
  const { nativeVideoExportFinish: finish, nativeVideoExportCancel: cancel, getAppSetting, setAppSetting } = appApi

  appApi.nativeVideoExportFinish = async (sessionId, ...rest) => {
    const answer = await finish(sessionId, ...rest)
    writes.settle(sessionId, answer?.success === true ? { success: true } : {
      success: false,
      error: typeof answer?.error === 'string' ? answer.error : 'Native video export session finished before all frame writes settled.',
    })
    return answer
  }
  // `finally` settles the writes whether cancelling works or fails, and hands its answer or
  // rejection on unchanged.
  appApi.nativeVideoExportCancel = (sessionId) => cancel(sessionId).finally(() =>
    writes.settle(sessionId, { success: false, error: 'Native video export session was cancelled' }))

  appApi.getAppSetting = (key) => {
    const answer = attempt(() => getAppSetting(key)) as SuccessResult<{ value?: unknown }> | null
    // `??` replaces only null and undefined, so stored values such as false, 0 or '' come back as
    // they are.
    return answer?.success === true ? answer.value ?? null : null
  }
  appApi.setAppSetting = (key, value) => {
    const answer = attempt(() => setAppSetting(key, value)) as unknown as SuccessResult | null
    return answer?.success === true
  }
  return { appApi, wrenlow }
}

/**
 * Catches only what is thrown during the call itself; the rejection of a returned promise would
 * pass through.
 */
function attempt<Answer>(ask: () => Answer): Answer | null {
  try {
    return ask()
  } catch (error) {
    console.warn('[bridge] The host did not answer:', error)
    return null
  }
}

function pageObject<Table extends Record<string, Operation>>(table: Table, link: PageLink, writes: FrameWrites): PageObject<Table> {
  return Object.fromEntries(Object.entries(table).map(([name, operation]) => [name, pageFunction(operation, link, writes)])) as PageObject<Table>
}

function pageFunction(operation: Operation, link: PageLink, writes: FrameWrites): unknown {
  const { channel } = operation
  switch (operation.form) {
    case 'request': return (...args: unknown[]) => link.ask(channel, args)
    case 'message': return (...args: unknown[]) => link.tell(channel, args)
    case 'sync': return (...args: unknown[]) => link.askNow(channel, args)
    case 'reply': return (id: string, result: unknown) => link.tell(channel, [{ id, result }])
    // The operation itself serves as the options, from which the link reads `kept`. The wrapper
    // passes on the first value only.
    case 'event': return (listener: (value: unknown) => void) => link.on(channel, (value) => listener(value), operation)
    case 'signal': return (listener: () => void) => link.on(channel, () => listener(), operation)
    case 'frame-write': return (sessionId: string, frames: unknown) => writes.write(operation, sessionId, frames)
    case 'save-handler': return (save: (request?: SaveRequest) => boolean | Promise<boolean>) =>
      link.on(channel, async (request) => {
        // Stays false when the save throws or rejects, so the host gets an answer in that case
        // too.
        let saved = false
        try {
          saved = await save(request as SaveRequest | undefined)
        } catch (error) {
          console.error('[bridge] Saving before the window closes failed:', error)
        }
        link.tell(operation.replyChannel, [saved])
      }, { kept: true })
  }
}

/** Frame writes under way: each keeps its promise until its answer comes or its export session ends. */
class FrameWrites {
  private readonly pending = new Map<number, { sessionId: string; resolve: (result: FrameWriteResult) => void }>()
  private nextId = 1
  private listening = false

  constructor(private readonly link: PageLink) {}

  write(operation: FrameWrite, sessionId: string, frames: unknown): Promise<FrameWriteResult> {
    this.listen()
    const requestId = this.nextId++
    return new Promise((resolve) => {
      // Entered before the packet leaves, so that a result finds its write however soon it comes.
      this.pending.set(requestId, { sessionId, resolve })
      try {
        this.link.tell(operation.channel, [{ sessionId, requestId, [Array.isArray(frames) ? 'frameDataList' : 'frameData']: frames }])
      } catch (error) {
        // A packet that could not be handed over will get no result: the entry goes, and the
        // caller sees a failed result instead of a rejection.
        this.pending.delete(requestId)
        resolve({ success: false, error: String(error) })
      }
    })
  }

  settle(sessionId: string, result: FrameWriteResult): void {
    for (const [id, write] of this.pending) {
      if (write.sessionId !== sessionId) continue
      // A Map allows removing the current entry during iteration. Once removed, a late result for
      // this id finds nothing and is dropped.
      this.pending.delete(id)
      write.resolve(result)
    }
  }

  private listen(): void {
    // The first write subscribes, and that one listener serves all later writes, told apart by
    // request id.
    if (this.listening) return
    this.listening = true
    this.link.on(frameWriteResultChannel, (value) => {
      const answer = value as { requestId?: unknown; success?: unknown; error?: string } | null
      if (typeof answer?.requestId !== 'number') return
      const write = this.pending.get(answer.requestId)
      this.pending.delete(answer.requestId)
      write?.resolve({ success: answer.success === true, error: answer.error })
    })
  }
}
