// The forms that an operation between host and pages can have. Type parameters live only at compile time;
// what remains at run time is the form and the channel.

export interface Request<Args extends unknown[] = unknown[], Answer = unknown> {
  form: 'request'
  channel: string
  types?: { args: Args; answer: Answer }
}

export interface Message<Args extends unknown[] = unknown[]> {
  form: 'message'
  channel: string
  types?: { args: Args }
}

/** The page waits until the host has answered. Only for settings that a page needs before its first frame. */
export interface Sync<Args extends unknown[] = unknown[], Answer = unknown> {
  form: 'sync'
  channel: string
  types?: { args: Args; answer: Answer }
}

export interface Event<Value = unknown> {
  form: 'event'
  channel: string
  types?: { value: Value }
}

/** An event without a value. */
export interface Signal {
  form: 'signal'
  channel: string
}

/** Sent one way, with an id by which the host's later answer finds the promise. */
export interface FrameWrite<Args extends unknown[] = unknown[]> {
  form: 'frame-write'
  channel: string
  types?: { args: Args }
}

/** The host asks the page to save; the page's answer goes back on a channel of its own. */
export interface SaveHandler {
  form: 'save-handler'
  channel: string
  replyChannel: string
}

export type Operation = Request | Message | Sync | Event | Signal | FrameWrite | SaveHandler

export const request = <Args extends unknown[], Answer>(channel: string): Request<Args, Answer> => ({ form: 'request', channel })
export const message = <Args extends unknown[]>(channel: string): Message<Args> => ({ form: 'message', channel })
export const sync = <Args extends unknown[], Answer>(channel: string): Sync<Args, Answer> => ({ form: 'sync', channel })
export const event = <Value>(channel: string): Event<Value> => ({ form: 'event', channel })
export const signal = (channel: string): Signal => ({ form: 'signal', channel })
export const frameWrite = <Args extends unknown[]>(channel: string): FrameWrite<Args> => ({ form: 'frame-write', channel })
export const saveHandler = (channel: string, replyChannel: string): SaveHandler => ({ form: 'save-handler', channel, replyChannel })

export interface SaveRequest {
  /** Save without a dialog or a notice. */
  silent?: boolean
}

/** The function that a page sees for an operation. */
export type PageFunction<Op> =
  Op extends Request<infer Args, infer Answer> ? (...args: Args) => Promise<Answer>
  : Op extends Sync<infer Args, infer Answer> ? (...args: Args) => Answer
  : Op extends Message<infer Args> ? (...args: Args) => void
  : Op extends FrameWrite<infer Args> ? (...args: Args) => Promise<{ success: boolean; error?: string }>
  : Op extends Event<infer Value> ? (listener: (value: Value) => void) => () => void
  : Op extends Signal ? (listener: () => void) => () => void
  : Op extends SaveHandler ? (save: (request?: SaveRequest) => boolean | Promise<boolean>) => () => void
  : never

/** A page object made of a table of operations. */
export type PageObject<Table> = { [Name in keyof Table]: PageFunction<Table[Name]> }
