import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import type { CallToolResult, Client } from '@modelcontextprotocol/client'
import type { Turn } from './turn.ts'

/** Makes the practice agent list the tools of an MCP server in its answer. */
export async function tellMcpTools(turn: Turn, serverName: string): Promise<void> {
  const tools = await withServer(turn, serverName, async (client) => (await client.listTools()).tools)
  await turn.say(`${serverName} offers ${tools.map(({ name }) => name).join(', ') || 'nothing'}.`)
}

/** Calls a tool of one of the user's servers, like any agent does, and says the result. */
export async function callMcpTool(
  turn: Turn,
  serverName: string,
  name: string,
  input: Record<string, unknown>,
): Promise<void> {
  const call = { title: name, name: `mcp__${serverName}__${name}`, kind: 'other' as const, input }
  const answer = turn.call(call, async () => {
    const { content, isError } = await withServer(turn, serverName, (client) =>
      client.callTool({ name, arguments: input }, { signal: turn.signal }),
    )
    const output = textOf(content)
    if (isError) throw new Error(output)
    return { result: output, output }
  })
  await turn.say(await answer.catch((error: Error) => `It failed: ${error.message}`))
}

const textOf = (content: CallToolResult['content']) =>
  content.map((part) => (part.type === 'text' ? part.text : `[${part.type}]`)).join('\n')

async function withServer<Result>(
  { session }: Turn,
  name: string,
  work: (client: Client) => Promise<Result>,
): Promise<Result> {
  const server = session.mcpServers.find((entry) => entry.name === name)
  if (!server) throw new Error(`I was given no MCP server "${name}".`)
  const { Client } = await import('@modelcontextprotocol/client')
  const client = new Client({ name: 'practice', version: '1.0.0' })
  await client.connect(await transportTo(server))
  try {
    return await work(client)
  } finally {
    await client.close()
  }
}

async function transportTo(server: McpServer) {
  const valuesOf = (pairs: { name: string; value: string }[]) =>
    Object.fromEntries(pairs.map(({ name, value }) => [name, value]))
  if ('url' in server) {
    const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
    return new StreamableHTTPClientTransport(new URL(server.url), {
      requestInit: { headers: valuesOf(server.headers) },
    })
  }
  if (!('command' in server)) throw new Error('I only know servers that are programs or have an address.')
  const { StdioClientTransport } = await import('@modelcontextprotocol/client/stdio')
  const env = { ...(process.env as Record<string, string>), ...valuesOf(server.env) }
  return new StdioClientTransport({ command: server.command, args: server.args, env, stderr: 'inherit' })
}
