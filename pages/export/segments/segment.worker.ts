/*
 * Runs a `SegmentMaker` in the worker and turns its calls to the page into messages. A call that
 * needs an answer keeps the resolver of its promise until that answer arrives in `onmessage`. The
 * `film` message must come first, because it creates the maker that `make` uses.
 */
import { errorText } from '../../../bridge/error-text'
import type { DrawnOver } from '../../render/processor/prepared-frame'
import { SegmentMaker, type PageSide } from './segment-maker'
import type { FrameAhead, SegmentReply, SegmentRequest } from './segment-messages'

const port = self as unknown as {
  onmessage: ((event: MessageEvent<SegmentRequest>) => void) | null
  postMessage(reply: SegmentReply, moved?: Transferable[]): void
}

/**
 * Several preparations may be open at once, and an answer settles the oldest. `drawn` and
 * `extended` have room for one resolver, so their requests must not overlap.
 */
const preparing: ((frame: FrameAhead) => void)[] = []
let drawn: (picture: VideoFrame) => void = () => {}
let extended: (over: DrawnOver | null) => void = () => {}

/** The page answers in the order in which it is asked. */
const page: PageSide = {
  prepare: (frame, takenMs) =>
    new Promise((resolve) => {
      preparing.push(resolve)
      port.postMessage({ kind: 'prepare', frame, takenMs })
    }),
  draw: (request) =>
    new Promise((resolve) => {
      drawn = resolve
      // A missing film picture cannot stand in the list of moved objects.
      const films = Object.values(request.films).filter((film) => film != null)
      port.postMessage({ kind: 'draw', ...request }, [request.recording, ...films])
    }),
  extend: (frame, picture) =>
    new Promise((resolve) => {
      extended = resolve
      port.postMessage({ kind: 'extend', frame, picture }, [picture])
    }),
  take: ({ output, moved }) => port.postMessage({ kind: 'chunk', ...output }, moved),
}

let maker: SegmentMaker | null = null

port.onmessage = async ({ data: request }) => {
  try {
    switch (request.kind) {
      case 'film':
        maker = new SegmentMaker(request.film, page)
        return
      case 'make':
        // While this waits, further messages are still received, among them the answers that the
        // maker needs to go on.
        await maker!.make(request.segment)
        return port.postMessage({ kind: 'made', figures: maker!.figures })
      case 'prepared':
        return preparing.shift()!(request)
      case 'drawn':
        return drawn(request.picture)
      case 'extended':
        return extended(request.over)
    }
  } catch (error) {
    port.postMessage({ kind: 'error', message: errorText(error) })
  }
}
