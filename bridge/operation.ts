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
  /** Its last value waits for the page's first listener; other events pass a page that does not listen. */
  kept?: boolean
  types?: { value: Value }
}

/** An event without a value. */
export interface Signal {
  form: 'signal'
  channel: string
  kept?: boolean
}

/** The page's answer to an event that carried an id; the host gets one record of both. */
export interface Reply<Result = unknown> {
  form: 'reply'
  channel: string
  types?: { args: [{ id: string; result: Result }] }
}

/**
 * Sent one way as {sessionId, requestId, frameData or frameDataList}. The host's later answer on the result channel finds
 * the promise by the id, so that a page can keep several writes in flight.
 */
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

export type Operation = Request | Message | Sync | Event | Signal | Reply | FrameWrite | SaveHandler

export const request = <Args extends unknown[], Answer>(channel: string): Request<Args, Answer> => ({ form: 'request', channel })
export const message = <Args extends unknown[]>(channel: string): Message<Args> => ({ form: 'message', channel })
export const sync = <Args extends unknown[], Answer>(channel: string): Sync<Args, Answer> => ({ form: 'sync', channel })
export const event = <Value>(channel: string, options?: { kept: boolean }): Event<Value> => ({ form: 'event', channel, ...options })
export const signal = (channel: string, options?: { kept: boolean }): Signal => ({ form: 'signal', channel, ...options })
export const reply = <Result>(channel: string): Reply<Result> => ({ form: 'reply', channel })
export const frameWrite = <Args extends unknown[]>(channel: string): FrameWrite<Args> => ({ form: 'frame-write', channel })
export const saveHandler = (channel: string, replyChannel: string): SaveHandler => ({ form: 'save-handler', channel, replyChannel })

export interface SaveRequest {
  /** Save without a dialog or a notice. */
  silent?: boolean
}

/** The answer to a frame write: {sessionId, requestId, success, error?}. */
export const frameWriteResultChannel = 'native-video-export-write-frame-result'

/** What a page calls it with. */
export type ArgsOf<Op> = Op extends { types?: { args: infer Args extends unknown[] } } ? Args : never

/** The function that a page sees for an operation. */
export type PageFunction<Op> =
  Op extends Request<infer Args, infer Answer> ? (...args: Args) => Promise<Answer>
  : Op extends Sync<infer Args, infer Answer> ? (...args: Args) => Answer
  : Op extends Message<infer Args> ? (...args: Args) => void
  : Op extends FrameWrite<infer Args> ? (...args: Args) => Promise<{ success: boolean; error?: string }>
  : Op extends Event<infer Value> ? (listener: (value: Value) => void) => () => void
  : Op extends Signal ? (listener: () => void) => () => void
  : Op extends Reply<infer Result> ? (id: string, result: Result) => void
  : Op extends SaveHandler ? (save: (request?: SaveRequest) => boolean | Promise<boolean>) => () => void
  : never

/** A page object made of a table of operations. */
export type PageObject<Table> = { [Name in keyof Table]: PageFunction<Table[Name]> }
