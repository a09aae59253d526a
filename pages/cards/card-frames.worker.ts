import { errorText } from '../../bridge/error-text'
import { loadCardFont } from './card-font'
import type { CardFilm, CardFrameReply, CardFrameRequest } from './card-frames'
import { loadCardLogo } from './card-logo'
import { CardPainter } from './card-painter'

const port = self as unknown as {
  onmessage: ((event: MessageEvent<CardFrameRequest>) => void) | null
  postMessage(reply: CardFrameReply, moved?: Transferable[]): void
}

async function preparePainting(film: CardFilm) {
  const { side, width, height } = film
  const [logo] = await Promise.all([loadCardLogo(film.logoDataUrl), loadCardFont()])
  const canvas = new OffscreenCanvas(width, height)
  const ctx = canvas.getContext('2d', { willReadFrequently: true })!
  const painter = new CardPainter()
  return async (progress: number) => {
    painter.draw({ ctx, width, height, logo, side, progress })
    const png = await canvas.convertToBlob({ type: 'image/png' })
    return png.arrayBuffer()
  }
}

let painting: ReturnType<typeof preparePainting> | null = null

port.onmessage = async ({ data: { film, progress } }) => {
  try {
    painting ??= preparePainting(film!)
    const png = await (await painting)(progress)
    port.postMessage({ png }, [png])
  } catch (error) {
    port.postMessage({ error: errorText(error) })
  }
}
