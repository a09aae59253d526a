/*
 * Runs the real agent server on a port of this machine and asks it as a client of the protocol, as
 * web pages and as other programs. The port is taken at first by a plain server, which the first
 * test lets go. The table of requests after it needs that, so the first test has to run before it.
 * Only the desktop behind the server is a stub.
 */
import '../../testing/own-user-data'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Desktop } from '../../desktop/desktop'
import { askAlone } from '../../testing/ask-alone'
import { eventually } from '../../testing/eventually'
import { useDesktop } from '../running-desktop'

/**
 * Only a type here. The module itself is loaded in beforeAll, because it reads its port from the
 * environment once, while loading.
 */
let server: typeof import('./agent-server')
/**
 * The stubbed desktop reads this at each request, so a test can turn the caller into another user
 * without a new server.
 */
let isOwnProgram = true

/** Holds the port that the server is going to want. */
const holder = createServer()
beforeAll(async () => {
  // Port 0 lets the system choose a free one, which is known only once the holder listens.
  await once(holder.listen(0, '127.0.0.1'), 'listening')
  // Has to come before the import of the server, which would otherwise settle on its usual port.
  vi.stubEnv('TAVRIX_MCP_PORT', String((holder.address() as AddressInfo).port))
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  useDesktop({ system: { isOwnConnection: async () => isOwnProgram }, windows: () => [], boxes: () => [] } as unknown as Desktop)
  server = await import('./agent-server')
})
// Not after each test: a client keeps its connections, and would write to one that is just being closed.
afterAll(() => {
  server.stopAgentMcpServer()
  vi.restoreAllMocks()
})

/**
 * Starting returns before the port is open, so the status is asked until it says so.
 */
const whenListening = () => eventually(() => expect(server.getMcpServerStatus().listening).toBe(true))

test('a taken port leaves agents outside, and the status says so; once it is free they are served', async () => {
  server.startAgentMcpServer()
  // The warning is given in the server's error handler, so it shows that the attempt has failed
  // and is not just still under way.
  await eventually(() => expect(console.warn).toHaveBeenCalled())
  expect(server.getMcpServerStatus().listening).toBe(false)
  holder.close()
  // Works as a second attempt only because the failed one was forgotten. While a server is kept,
  // starting does nothing.
  server.startAgentMcpServer()
  await whenListening()
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StreamableHTTPClientTransport(new URL(server.getMcpServerStatus().url)))
  const { tools } = await client.listTools()
  expect(tools).toHaveLength(18)
  expect(tools.find(({ name }) => name === 'click')).toMatchObject({
    inputSchema: { properties: { ref: { type: 'string', description: 'Element ref from read_window, e.g. e12' }, x: { type: 'number' } } },
  })
  const call = async (name: string, input = {}) => await client.callTool({ name, arguments: input })
  // A tool that fails still answers: the error comes as marked text that the agent can read, and
  // the call does not reject.
  expect(await call('read_window', { windowId: 7 })).toEqual({ isError: true, content: [{ type: 'text', text: 'error: No window 7. Call list_windows.' }] })
  expect(await call('get_events')).toEqual({ content: [{ type: 'text', text: 'No captured steps yet.' }] })
  await client.close()
})

// 403, 404 and 405 are the server's own refusals. It never writes 406 itself: that comes from the
// protocol's transport, because the request does not accept the needed kinds of answer, and so
// shows that the caller was let in. The last row also shows that the query is no part of the path.
test.each([
  { who: 'a page', headers: { origin: 'https://example.com' }, path: '/mcp', status: 403 },
  { who: 'a page of this machine', headers: { origin: 'null' }, path: '/mcp', status: 403 },
  { who: 'a page under a name of its own', headers: { host: 'any.example' }, path: '/mcp', status: 403 },
  { who: 'a page that does not want to read the answer', headers: { 'sec-fetch-site': 'cross-site' }, path: '/mcp', status: 403 },
  { who: 'a page of another port of this machine', headers: { 'sec-fetch-site': 'same-site' }, path: '/mcp', status: 403 },
  { who: 'a program that waits to be told something', method: 'GET', headers: { accept: 'text/event-stream' }, path: '/mcp', status: 405 },
  { who: 'a program behind a forwarded port', headers: { host: 'localhost:9000' }, path: '/mcp', status: 406 },
  { who: 'another user', isOwn: false, path: '/mcp', status: 403 },
  { who: 'a program at another address', path: '/other', status: 404 },
  { who: 'a program that sends nothing to do', path: '/mcp?a=b', status: 406 },
])('$who gets $status', async ({ headers, isOwn = true, method = 'POST', path, status }) => {
  // Set for each row, with true where the row says nothing, so that "another user" does not carry
  // over to the next.
  isOwnProgram = isOwn
  server.startAgentMcpServer()
  await whenListening()
  // A GET request carries no body, so only POST sends the empty object.
  const response = await askAlone(new URL(path, server.getMcpServerStatus().url), { method, headers, body: method === 'POST' ? '{}' : undefined })
  expect(response.status).toBe(status)
})
