// The host's typed side of the bridge: handlers and events are checked against the table of operations.

import type { DesktopWindow, PageChannels, Release } from '../desktop/desktop'
import type { Event, Message, Request, Signal, Sync } from '../bridge/operation'

type MaybePromise<Value> = Value | Promise<Value>

let channels: PageChannels | null = null

/** Start-up hands over the channels before any group registers its handlers. */
export function useChannels(pageChannels: PageChannels): void {
  channels = pageChannels
}

function openChannels(): PageChannels {
  if (!channels) throw new Error('The page channels are not open yet')
  return channels
}

/** Answers a request; a rejection reaches the page as one. */
export function handle<Args extends unknown[], Answer>(
  operation: Request<Args, Answer>,
  handler: (page: DesktopWindow, ...args: NoInfer<Args>) => MaybePromise<NoInfer<Answer>>,
): Release {
  return openChannels().answer(operation.channel, handler as (page: DesktopWindow, ...args: unknown[]) => unknown)
}

/** Answers a request for which the page waits. */
export function handleSync<Args extends unknown[], Answer>(
  operation: Sync<Args, Answer>,
  handler: (page: DesktopWindow, ...args: NoInfer<Args>) => unknown,
): Release {
  return openChannels().answerSync(operation.channel, handler as (page: DesktopWindow, ...args: unknown[]) => unknown)
}

export function listen<Args extends unknown[]>(
  operation: Message<Args>,
  listener: (page: DesktopWindow, ...args: NoInfer<Args>) => void,
): Release {
  return openChannels().listen(operation.channel, listener as (page: DesktopWindow, ...args: unknown[]) => void)
}

/** Sends an event to one window; a window that is gone gets nothing. */
export function send<Value>(window: DesktopWindow | null, operation: Event<Value>, value: Value): void
export function send(window: DesktopWindow | null, operation: Signal): void
export function send(window: DesktopWindow | null, operation: Event | Signal, value?: unknown): void {
  if (!window || window.isGone()) return
  if (operation.form === 'signal') window.send(operation.channel)
  else window.send(operation.channel, value)
}
