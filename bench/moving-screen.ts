// Fills a screen with scrolling content and counts its drawings in white squares at the lower left: what the recording
// benchmarks film. Arguments: width, height, size and number of the squares.

import x11, { type XClient } from 'x11'

const COUNTS_PER_SECOND = 120

const [width, height, square, bits] = process.argv.slice(2).map(Number)

function show(client: XClient, root: number): void {
  const [window, context, texture, counter] = [client.AllocID(), client.AllocID(), client.AllocID(), client.AllocID()]
  client.CreateWindow(window, root, 0, 0, width, height, 0, 0, 0, 0, { overrideRedirect: 1, backgroundPixel: 0xffffff })
  client.MapWindow(window)
  client.CreateGC(context, window, { foreground: 0xffffff, graphicsExposures: 0 })
  client.CreatePixmap(texture, window, 24, width + 256, height)
  client.PolyFillRectangle(texture, context, [0, 0, width + 256, height])
  client.CreatePixmap(counter, window, 24, bits * square, square)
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
      const top = height - square
      if (count % 2 === 0) client.CopyArea(texture, window, context, count % 256, 0, 0, 0, width, top)
      client.ChangeGC(context, { foreground: 0 })
      client.PolyFillRectangle(counter, context, [0, 0, bits * square, square])
      client.ChangeGC(context, { foreground: 0xffffff })
      const set = Array.from({ length: bits }, (_, bit) => bit).filter((bit) => (count >> bit) & 1)
      if (set.length > 0) client.PolyFillRectangle(counter, context, set.flatMap((bit) => [bit * square, 0, square, square]))
      // In one step: a half-drawn number would be taken for another.
      client.CopyArea(counter, window, context, 0, 0, 0, top, bits * square, square)
    }
    setTimeout(draw, 2)
  }
  draw()
}

x11.createClient({ shm: false }, (error, display) => {
  if (error) throw error
  show(display.client, display.screen[0].root)
})
