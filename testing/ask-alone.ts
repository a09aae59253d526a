// A request on a connection of its own, with its path and headers as they are given: `fetch` would tidy them.

import { request, type IncomingMessage, type OutgoingHttpHeaders } from 'node:http'

export interface Answer { status: number; headers: IncomingMessage['headers']; body: Buffer }

export function askAlone(
  url: string | URL, { path, headers, method, body }: { path?: string; headers?: OutgoingHttpHeaders; method?: string; body?: string } = {},
): Promise<Answer> {
  return new Promise((settle, reject) => {
    request(url, { agent: false, headers, method, ...(path !== undefined && { path }) }, (response) => {
      const parts: Buffer[] = []
      response.on('data', (part: Buffer) => parts.push(part))
      response.on('end', () => settle({ status: response.statusCode!, headers: response.headers, body: Buffer.concat(parts) }))
    }).on('error', reject).end(body)
  })
}
