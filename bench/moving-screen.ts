// Fills a screen with scrolling content and counts its drawings in white squares at the lower left: what the recording
// benchmarks film. Arguments: width, height.

import x11, { type XClient } from 'x11'

const SQUARE = 16
export const COUNTER_BITS = 16
const COUNTS_PER_SECOND = 120

const [width, height] = process.argv.slice(2).map(Number)

function show(client: XClient, root: number): void {
  const [window, context, texture] = [client.AllocID(), client.AllocID(), client.AllocID()]
  client.CreateWindow(window, root, 0, 0, width, height, 0, 0, 0, 0, { overrideRedirect: 1, backgroundPixel: 0xffffff })
  client.MapWindow(window)
  client.CreateGC(context, window, { foreground: 0xffffff, graphicsExposures: 0 })
  client.CreatePixmap(texture, window, 24, width + 256, height)
  client.PolyFillRectangle(texture, context, [0, 0, width + 256, height])
  // Blocks the size of words, always the same ones.
  let seed = 1
  const random = (below: number) => Math.floor(((seed = (seed * 48271) % 0x7fffffff) / 0x7fffffff) * below)
  for (let word = 0; word < 3000; word++) {
    client.ChangeGC(context, { foreground: random(0xffffff) })
    client.PolyFillRectangle(texture, context, [random(width + 256), random(height), 4 + random(30), 3 + random(8)])
  }

  const startedAt = performance.now()
  let drawn = -1
  const draw = () => {
    const count = Math.floor(((performance.now() - startedAt) * COUNTS_PER_SECOND) / 1000)
    if (count !== drawn) {
      drawn = count
      const top = height - SQUARE
      if (count % 2 === 0) client.CopyArea(texture, window, context, count % 256, 0, 0, 0, width, top)
      client.ChangeGC(context, { foreground: 0 })
      client.PolyFillRectangle(window, context, [0, top, COUNTER_BITS * SQUARE, SQUARE])
      client.ChangeGC(context, { foreground: 0xffffff })
      const set = Array.from({ length: COUNTER_BITS }, (_, bit) => bit).filter((bit) => (count >> bit) & 1)
      if (set.length > 0) client.PolyFillRectangle(window, context, set.flatMap((bit) => [bit * SQUARE, top, SQUARE, SQUARE]))
    }
    setTimeout(draw, 2)
  }
  draw()
}

x11.createClient({ shm: false }, (error, display) => {
  if (error) throw error
  show(display.client, display.screen[0].root)
})
