// The `x11` package brings no types. These are the parts that this folder uses.
declare module 'x11' {
  export interface XEvent {
    name: string
    /** The 32 bytes as they came; the first one has its top bit set when another program sent the event. */
    rawData: Buffer
    [field: string]: unknown
  }
  type Reply<Value> = (error: Error | null | undefined, value: Value) => void
  export interface XClient {
    atoms: Record<string, number>
    /* eslint-disable-next-line @typescript-eslint/no-explicit-any */
    [request: string]: any
    on(event: 'event', listener: (event: XEvent) => void): void
    on(event: 'error', listener: (error: Error) => void): void
    on(event: 'end', listener: () => void): void
    require(extension: string, reply: Reply<unknown>): void
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void
  }
  export interface XDisplayInfo {
    client: XClient
    screen: {
      root: number
      pixel_width: number
      pixel_height: number
      root_depth: number
      depths: Record<number, Record<number, unknown>>
    }[]
  }
  export function createClient(options: { display?: string; shm?: false }, ready: Reply<XDisplayInfo>): XClient
  export const eventMask: Record<string, number>
}
