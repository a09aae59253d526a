/*
 * Runs ServedFile against a local HTTP server that answers range requests from bytes in memory.
 * Each call of serve starts a server and a file of its own and notes the ranges asked for, so that
 * traffic can be checked as well as content. A callback may take over an answer to break or refuse
 * it, and both ends are closed after each test.
 */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { ServedFile } from './served-file'

const MB = 1024 * 1024
/**
 * Bytes at the same place in two different 512 KB blocks never match, so a mixed-up block shows.
 * The last block holds just 123 bytes.
 */
const content = Uint8Array.from({ length: 5 * MB + 123 }, (_, index) => (index * 31 + (index >> 9)) % 251)
const ends: (() => void)[] = []
afterEach(() => ends.splice(0).forEach((end) => end()))

/** @param interfere answers a request by itself when it returns true */
async function serve(interfere: (response: ServerResponse, request: number) => boolean = () => false) {
  const asked: [number, number][] = []
  const server = createServer((request, response) => {
    const [start, end] = /(\d+)-(\d+)/.exec(request.headers.range!)!.slice(1).map(Number) as [number, number]
    // push returns the new length, so the first request is number 1.
    if (interfere(response, asked.push([start, end]))) return
    const part = content.subarray(start, end + 1)
    response.writeHead(206, { 'Content-Length': part.length, 'Content-Range': `bytes ${start}-${start + part.length - 1}/${content.length}` }).end(part)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const file = new ServedFile(`http://127.0.0.1:${(server.address() as AddressInfo).port}/video`)
  ends.push(() => {
    file.close()
    server.close()
    server.closeAllConnections()
  })
  return { file, asked }
}

test('reads a file on and here and there, and asks for nothing twice on the way', async () => {
  const { file, asked } = await serve()
  expect(await file.getSize()).toBe(content.length)
  const read = async (start: number, end: number) => expect(Buffer.compare(await file.read(start, end), content.subarray(start, end))).toBe(0)
  for (let start = 0; start < content.length; start += 100_000) await read(start, Math.min(content.length, start + 100_000))
  expect(new Set(asked.map(([start]) => start)).size).toBe(asked.length)
  expect(asked.reduce((sum, [start, end]) => sum + end + 1 - start, 0)).toBe(content.length)
  // The first range crosses from one block into the next; the last touches nine blocks and is
  // loaded by a single request.
  for (const [start, end] of [[MB - 5, MB + 5], [0, 1], [content.length - 1, content.length], [7, 4 * MB + 7]] as const) await read(start, end)
})

test('reads again after a broken connection, and says what the server refuses', async () => {
  // Request 1 fetches the size. Request 2, the first try at the block, is cut off, and load asks
  // again after 0.2 seconds.
  const broken = await serve((response, request) => request === 2 && !!response.destroy())
  await broken.file.getSize()
  expect(Buffer.compare(await broken.file.read(2 * MB, 2 * MB + 9), content.subarray(2 * MB, 2 * MB + 9))).toBe(0)

  const refusing = await serve((response) => !!response.writeHead(404, 'Not Found').end())
  await expect(refusing.file.getSize()).rejects.toThrow(/^Error fetching http.*\/video: 404 Not Found$/)
  // A refusal ends the retries at once.
  expect(refusing.asked).toHaveLength(1)
})
