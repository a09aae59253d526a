import { drawCardBackground, drawCardGroup, type CardFrame } from './card-renderer'

/** Draws a card as `drawIntroOutroCard` does, again and again: the background is painted once and then copied. */
export class CardPainter {
  private readonly background = new OffscreenCanvas(1, 1)
  private key = ''

  draw(frame: CardFrame): void {
    const { ctx, width, height, side } = frame
    const key = JSON.stringify([width, height, side.background])
    if (key !== this.key) {
      Object.assign(this.background, { width, height })
      drawCardBackground(this.background.getContext('2d')!, width, height, side)
      this.key = key
    }
    ctx.clearRect(0, 0, width, height)
    ctx.drawImage(this.background, 0, 0)
    drawCardGroup(frame)
  }
}
