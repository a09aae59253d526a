// Draws every picture of a card beside the page's main thread, for the host to make a film of them.

import { cardFrameCount, type IntroOutroSide } from '../model/cards'

/** A card as a film of pictures. */
export interface CardFilm {
  side: IntroOutroSide
  logoDataUrl: string
  width: number
  height: number
  frameRate: number
}

export interface CardRun {
  signal?: AbortSignal
  /** From 0 to 1. */
  onProgress?: (done: number) => void
}

/** The first message brings the film; each message asks for one picture. */
export interface CardFrameRequest {
  film?: CardFilm
  progress: number
}

export type CardFrameReply = { png: ArrayBuffer } | { error: string }

/** Each one holds a few pictures of the film's size. Two draw the largest card sooner than it plays. */
const painterCount = 2

class FramePainter {
  private readonly worker = new Worker(new URL('./card-frames.worker.ts', import.meta.url), { type: 'module', name: 'card-frames' })
  private film: CardFilm | undefined
  private giveUp: (reason: unknown) => void = () => {}

  constructor(film: CardFilm) {
    this.film = film
  }

  draw(progress: number): Promise<Uint8Array> {
    const { worker, film } = this
    this.film = undefined
    return new Promise((resolve, reject) => {
      this.giveUp = reject
      worker.onmessage = ({ data }: MessageEvent<CardFrameReply>) => {
        if ('png' in data) resolve(new Uint8Array(data.png))
        else reject(new Error(data.error))
      }
      worker.onerror = (event) => {
        event.preventDefault()
        reject(new Error(event.message || 'The card could not be drawn'))
      }
      worker.postMessage({ film, progress } satisfies CardFrameRequest)
    })
  }

  end(reason?: unknown): void {
    this.worker.terminate()
    this.giveUp(reason)
  }
}

/**
 * Yields the card's pictures as PNGs, in order and in small batches, so that no more than two of these are ever held. Breaks
 * off with the signal's reason.
 */
export async function* renderCardFrames(film: CardFilm, { signal, onProgress }: CardRun = {}): AsyncGenerator<Uint8Array[], void, void> {
  signal?.throwIfAborted()
  const count = cardFrameCount(film.side, film.frameRate)
  const painters = Array.from({ length: painterCount }, () => new FramePainter(film))
  const end = () => painters.forEach((painter) => painter.end(signal?.reason))
  signal?.addEventListener('abort', end)
  const drawFrom = (first: number) => {
    const batch = Promise.all(painters.slice(0, count - first).map((painter, index) => painter.draw((first + index) / Math.max(1, count - 1))))
    // One that nobody takes any more may fail unheard.
    batch.catch(() => {})
    return batch
  }
  try {
    let next = drawFrom(0)
    for (let first = 0; first < count; ) {
      const batch = await next
      signal?.throwIfAborted()
      first += batch.length
      // The next one is drawn while this one travels.
      if (first < count) next = drawFrom(first)
      yield batch
      onProgress?.(first / count)
    }
  } finally {
    signal?.removeEventListener('abort', end)
    end()
  }
}
