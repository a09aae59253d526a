import { errorText } from '../../bridge/error-text'
import type { IntroOutroSide } from '../model/cards'
import { loadCardFont } from './card-font'
import type { CardFilm, CardFrameReply, CardFrameRequest } from './card-frames'
import { loadCardLogo } from './card-logo'
import { drawCardBackground, drawCardGroup } from './card-renderer'

const port = self as unknown as {
  onmessage: ((event: MessageEvent<CardFrameRequest>) => void) | null
  postMessage(reply: CardFrameReply, moved?: Transferable[]): void
}

async function preparePainting({ side, logoDataUrl, width, height }: CardFilm) {
  const [logo] = await Promise.all([loadCardLogo(logoDataUrl), loadCardFont()])
  const canvas = new OffscreenCanvas(width, height)
  const ctx = canvas.getContext('2d', { willReadFrequently: true })!
  const background = paintBackground(side, width, height)
  return async (progress: number) => {
    ctx.drawImage(background, 0, 0)
    drawCardGroup({ ctx, width, height, logo, side, progress })
    const png = await canvas.convertToBlob({ type: 'image/png' })
    return png.arrayBuffer()
  }
}

/**
 * The same behind every picture. Gradients come with a fine grain against bands, which makes each PNG ten times as large and
 * eight times as slow. A slight blur takes it out; the host adds grain that lives through the film's encoding.
 */
function paintBackground(side: IntroOutroSide, width: number, height: number): OffscreenCanvas {
  const canvas = new OffscreenCanvas(width, height)
  const ctx = canvas.getContext('2d', { willReadFrequently: true })!
  drawCardBackground(ctx, width, height, side)
  ctx.filter = 'blur(4px)'
  ctx.drawImage(canvas, 0, 0)
  return canvas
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
