// The host's typed side of the bridge: handlers and events are checked against the table of operations, and what pages send
// is checked before a handler gets it.

import type { DesktopWindow, PageChannels, Release } from '../desktop/desktop'
import { checkedArguments } from '../bridge/checks'
import { frameWriteResultChannel, type ArgsOf, type Event, type FrameWrite, type Message, type Reply, type Request, type SaveRequest, type Signal, type Sync } from '../bridge/operation'
import { appApiOperations } from '../bridge/operations'

type MaybePromise<Value> = Value | Promise<Value>
type AnswerOf<Op> = Op extends { types?: { answer: infer Answer } } ? Answer : never

let channels: PageChannels | null = null

/** Start-up hands over the channels before any group registers its handlers. */
export function useChannels(pageChannels: PageChannels): void {
  channels = pageChannels
}

function openChannels(): PageChannels {
  if (!channels) throw new Error('The page channels are not open yet')
  return channels
}

/** Answers a request; a rejection reaches the page as one, and so does the refusal of what the page sent. */
export function handle<Op extends Request>(
  operation: Op,
  handler: (page: DesktopWindow, ...args: ArgsOf<Op>) => MaybePromise<AnswerOf<Op>>,
): Release {
  return openChannels().answer(operation.channel, (page, ...args) => handler(page, ...checkedArguments(operation, args) as ArgsOf<Op>))
}

/** Answers a request for which the page waits. */
export function handleSync<Op extends Sync>(
  operation: Op,
  handler: (page: DesktopWindow, ...args: ArgsOf<Op>) => unknown,
): Release {
  return openChannels().answerSync(operation.channel, handler as (page: DesktopWindow, ...args: unknown[]) => unknown)
}

export function listen<Op extends Message | Reply>(
  operation: Op,
  listener: (page: DesktopWindow, ...args: ArgsOf<Op>) => void,
): Release {
  return openChannels().listen(operation.channel, (page, ...args) => listener(page, ...checkedArguments(operation, args) as ArgsOf<Op>))
}

/** Sends an event to one window; a window that is gone gets nothing. */
export function send<Value>(window: DesktopWindow | null, operation: Event<Value>, value: Value): void
export function send(window: DesktopWindow | null, operation: Signal): void
export function send(window: DesktopWindow | null, operation: Event | Signal, value?: unknown): void {
  if (!window || window.isGone()) return
  if (operation.form === 'signal') window.send(operation.channel)
  else window.send(operation.channel, value)
}

/** Asks a page to save; it answers to `listenSaved`. */
export function requestSave(window: DesktopWindow, request: SaveRequest): void {
  if (!window.isGone()) window.send(appApiOperations.onRequestSaveBeforeClose.channel, request)
}

export function listenSaved(listener: (page: DesktopWindow, saved: boolean) => void): Release {
  return openChannels().listen(appApiOperations.onRequestSaveBeforeClose.replyChannel, (page, saved) => listener(page, saved === true))
}

/** What a page sends with a frame write; `frameData` for one piece, `frameDataList` for several. */
export interface FrameMessage {
  sessionId?: unknown
  requestId?: unknown
  frameData?: unknown
  frameDataList?: unknown
}

export interface FrameAnswer {
  sessionId: string
  requestId: number
  success: boolean
  error?: string
}

export function listenFrames(operation: FrameWrite, listener: (page: DesktopWindow, message: FrameMessage) => void): Release {
  return openChannels().listen(operation.channel, (page, message) => listener(page, (message ?? {}) as FrameMessage))
}

export function answerFrames(page: DesktopWindow, answer: FrameAnswer): void {
  if (!page.isGone()) page.send(frameWriteResultChannel, answer)
}
