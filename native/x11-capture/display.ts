// A connection to the X server, with promises for what has an answer.

import x11, { type XClient, type XEvent } from 'x11'

/* The package describes its extensions only in prose. */
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Extension = any
type ExtensionName = 'composite' | 'damage' | 'render' | 'shape' | 'xinput' | 'fixes'

export interface DrawableGeometry {
  depth: number
  /** Relative to the parent. */
  xPos: number
  yPos: number
  width: number
  height: number
  borderWidth: number
}

/** A part of a drawable, from its own top left. */
export interface DrawableArea { x: number; y: number; width: number; height: number }

export class CaptureDisplay {
  private readonly extensions = new Map<ExtensionName, Promise<Extension>>()
  private readonly atoms = new Map<string, Promise<number>>()
  isOpen = true

  private constructor(readonly name: string, readonly client: XClient, readonly root: number, readonly size: { width: number; height: number }) {
    client.on('end', () => { this.isOpen = false })
    // Each question that waits for its answer listens for the end.
    client.setMaxListeners(0)
  }

  static open(name = process.env.DISPLAY || ':0.0'): Promise<CaptureDisplay> {
    return new Promise((resolve, reject) => {
      const client = x11.createClient({ display: name, shm: false }, (error, { client, screen } = {} as never) => {
        if (error) return reject(error)
        resolve(new CaptureDisplay(name, client, screen[0].root, { width: screen[0].pixel_width, height: screen[0].pixel_height }))
      })
      // Windows go away at any time; what was asked about them then fails here or at the caller who waits for an answer.
      client.on('error', (error) => { if ((error as { syscall?: string }).syscall) reject(error) })
    })
  }

  close(): void {
    if (!this.isOpen) return
    this.isOpen = false
    this.client.terminate()
  }

  ask<Answer>(request: string, ...values: unknown[]): Promise<Answer> {
    return this.answer(this.client, request, values)
  }

  askExtension<Answer>(extension: Extension, request: string, ...values: unknown[]): Promise<Answer> {
    return this.answer(extension, request, values)
  }

  private answer<Answer>(target: Extension, request: string, values: unknown[]): Promise<Answer> {
    return new Promise((resolve, reject) => {
      if (!this.isOpen) return reject(new Error('The connection to the display has ended'))
      const ended = () => reject(new Error('The connection to the display has ended'))
      this.client.once('end', ended)
      target[request](...values, (error: Error | null, answer: Answer) => {
        this.client.removeListener('end', ended)
        if (error) reject(error)
        else resolve(answer)
        return true
      })
    })
  }

  /** Null when the server lacks it. */
  extension(name: ExtensionName): Promise<Extension> {
    let found = this.extensions.get(name)
    if (!found) {
      found = new Promise((resolve) => this.client.require(name, (error, extension) => resolve(error ? null : extension)))
      this.extensions.set(name, found)
    }
    return found
  }

  atom(name: string): Promise<number> {
    let number = this.atoms.get(name)
    if (!number) {
      number = this.ask<number>('InternAtom', false, name)
      this.atoms.set(name, number)
    }
    return number
  }

  /** Empty when the window has no such property. */
  async property(window: number, name: string): Promise<Buffer> {
    const found = await this.ask<{ data: Buffer }>('GetProperty', 0, window, await this.atom(name), 0, 0, 4_000_000)
    return found.data
  }

  async numbers(window: number, name: string): Promise<number[]> {
    const data = await this.property(window, name)
    return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4))
  }

  geometry(drawable: number): Promise<DrawableGeometry> {
    return this.ask('GetGeometry', drawable)
  }

  /** The window without the shadow that some toolkits draw around it themselves. */
  async visibleArea(window: number): Promise<DrawableArea> {
    const [{ width, height }, [left = 0, right = 0, top = 0, bottom = 0]] =
      await Promise.all([this.geometry(window), this.numbers(window, '_GTK_FRAME_EXTENTS')])
    const isSensible = left + right < width && top + bottom < height
    return isSensible ? { x: left, y: top, width: width - left - right, height: height - top - bottom } : { x: 0, y: 0, width, height }
  }

  onEvent(listener: (event: XEvent) => void): () => void {
    this.client.on('event', listener)
    return () => this.client.removeListener('event', listener)
  }
}
