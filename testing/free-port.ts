import { createServer } from 'node:net'

/** They lie below those that systems hand out by themselves, and each of the tests' processes has its own: one of the others could be another test's by then. */
const PORTS_OF_EACH = 500
const first = 10_000 + (Number(process.env.VITEST_POOL_ID ?? 0) % 20) * PORTS_OF_EACH
let drawn = Math.floor(Math.random() * PORTS_OF_EACH)

/** A port for a server that starts later. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = first + drawn++ % PORTS_OF_EACH
    const isFree = await new Promise<boolean>((done) => {
      const server = createServer().on('error', () => done(false)).listen(port, '127.0.0.1', () => server.close(() => done(true)))
    })
    if (isFree) return port
  }
}
