// An agent as any program can be one: the protocol's own client, connected to the running application.

import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { waitFor } from './screen'

/** Exports and recordings take their time on a busy machine. */
const PATIENCE_MS = 100_000

export class Agent {
  private constructor(private readonly client: Client) {}

  static async connect(port: number): Promise<Agent> {
    const client = new Client({ name: 'an agent', version: '1' })
    const address = new URL(`http://127.0.0.1:${port}/mcp`)
    await waitFor('the server for agents', () => client.connect(new StreamableHTTPClientTransport(address)).then(() => true))
    return new Agent(client)
  }

  /** The text that a tool answers, also when it says what went wrong. */
  async ask(tool: string, input: Record<string, unknown> = {}): Promise<string> {
    const patient = tool === 'wait_for_text' ? { timeoutMs: 60_000, ...input } : input
    const { content } = await this.client.callTool({ name: tool, arguments: patient }, undefined, { timeout: PATIENCE_MS }) as CallToolResult
    const [answer] = content
    return answer.type === 'text' ? answer.text : answer.type
  }

  /** Fails with the tool's own words. */
  async do(tool: string, input: Record<string, unknown> = {}): Promise<string> {
    const answer = await this.ask(tool, input)
    if (/^(error|not found)/.test(answer)) throw new Error(`${tool} ${JSON.stringify(input)}: ${answer}`)
    return answer
  }

  /** The reference of a control that is there or will soon be, by how its line in `read_window` begins. */
  refOf(line: string): Promise<string> {
    return waitFor(line, async () => {
      const lines = (await this.do('read_window')).split('\n')
      const ref = lines.find((each) => each.replace(/^\[e\d+\] /, '').startsWith(line))?.match(/^\[(e\d+)\]/)?.[1]
      if (!ref) throw new Error(`No ${line} among:\n${lines.join('\n')}`)
      return ref
    })
  }

  close(): Promise<void> {
    return this.client.close()
  }
}
