import { createServer } from 'node:net'

/**
 * A port for a server that starts later. It lies below those that systems hand out by themselves: one of these could be
 * another test's by then.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = 10_000 + Math.floor(Math.random() * 10_000)
    const isFree = await new Promise<boolean>((done) => {
      const server = createServer().on('error', () => done(false)).listen(port, '127.0.0.1', () => server.close(() => done(true)))
    })
    if (isFree) return port
  }
}
