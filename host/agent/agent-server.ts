// The local server through which agents drive the application, by the Model Context Protocol.

import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { errorText } from '../../bridge/error-text'
import { appApiOperations } from '../../bridge/operations'
import type { McpServerStatus } from '../../bridge/records'
import { handle } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { whyOutside } from '../local-door'

const MCP_PORT = Number(process.env.TAVRIX_MCP_PORT) || 7338
const MCP_PATH = '/mcp'
const MCP_URL = `http://127.0.0.1:${MCP_PORT}${MCP_PATH}`

let server: Server | null = null

const log = (text: string) => appendDebugLog('rec', text)

export const getMcpServerStatus = (): McpServerStatus => ({ listening: server?.listening ?? false, url: MCP_URL })

export function registerAgentIpc(): void {
  handle(appApiOperations.mcpStatus, getMcpServerStatus)
}

/** A port that is taken leaves agents without the application, and the application as it is. */
export function startAgentMcpServer(): void {
  if (server) return
  const starting = createServer((request, response) => void answer(request, response))
  server = starting
  starting.on('error', (error) => {
    log(`MCP server error: ${error}`)
    console.warn(`[agent] Agents cannot connect (${errorText(error)}). TAVRIX_MCP_PORT chooses another port.`)
    if (server === starting) server = null
  })
  starting.listen(MCP_PORT, '127.0.0.1', () => log(`MCP server on ${MCP_URL}`))
}

export function stopAgentMcpServer(): void {
  server?.close()
  server?.closeAllConnections()
  server = null
}

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  try {
    if (request.url?.split('?')[0] !== MCP_PATH) {
      response.writeHead(404).end()
      return
    }
    const { host, origin, 'sec-fetch-site': site } = request.headers
    const outside = await whyOutside(request)
    // What a page asks for without wanting to read the answer names no origin.
    if (outside === 'web page' || site === 'cross-site' || site === 'same-site') {
      return refuse(response, `host=${host} origin=${origin}`, 'browser requests are not allowed')
    }
    if (outside) return refuse(response, 'from no program of this user', 'only programs of the user who runs Tavrix are served')
    // Without sessions there is nothing to say unasked, and such a connection would stay open.
    if (request.method === 'GET') {
      response.writeHead(405, { allow: 'POST' }).end()
      return
    }
    await serve(request, response)
  } catch (error) {
    log(`MCP request failed: ${error}`)
    if (!response.headersSent) response.writeHead(500, { 'content-type': 'application/json' }).end(JSON.stringify({ error: errorText(error) }))
  }
}

function refuse(response: ServerResponse, who: string, error: string): void {
  log(`MCP request refused (${who})`)
  response.writeHead(403, { 'content-type': 'application/json' }).end(JSON.stringify({ error }))
}

/** No agent, no protocol: its many files are loaded with the first request. */
async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const [{ StreamableHTTPServerTransport }, { createAgentMcpServer }] = await Promise.all([
    import('@modelcontextprotocol/sdk/server/streamableHttp.js'), import('./agent-tools'),
  ]).catch((error) => {
    // Node remembers a file that could not be read once, as for want of handles, until the process ends.
    throw new Error(`Tavrix could not load what agents need (${errorText(error)}). Quit Tavrix and start it again.`)
  })
  const protocol = createAgentMcpServer()
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined })
  response.on('close', () => {
    void transport.close()
    void protocol.close()
  })
  await protocol.connect(transport)
  await transport.handleRequest(request, response)
}
