import {
  SSEClientTransport,
  StreamableHTTPClientTransport,
  type FetchLike,
  type StreamableHTTPReconnectionOptions,
  type Transport,
} from '@modelcontextprotocol/client'
import type { McpServerTransport } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { withRepeatedHandshake } from './withRepeatedHandshake.ts'
import { McpSubprocessTransport } from './McpSubprocessTransport.ts'
import { renewSession } from './renewSession.ts'

type Options = {
  /** Where the error output of a stdio MCP server goes. */
  stderr?: 'inherit' | 'ignore'
  fetch?: FetchLike
  reconnectionOptions?: StreamableHTTPReconnectionOptions
}

/** Creates the connection to an MCP server of any type. */
export function createServerTransport(transport: McpServerTransport, options: Options = {}): Transport {
  if (transport.type === 'stdio') {
    // Pass the user's environment to the MCP server, as agents do, because many servers read a key or a
    // setting from it. Leave out our own variables.
    const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('QUORVANE_'))
    const env = { ...Object.fromEntries(inherited), ...transport.env }
    return new McpSubprocessTransport(transport, { env, stderr: options.stderr ?? 'inherit' })
  }
  const { fetch, reconnectionOptions } = options
  const requestInit = { headers: transport.headers }
  const url = new URL(transport.url)
  return transport.type === 'sse'
    ? new SSEClientTransport(url, { requestInit, fetch: withRepeatedHandshake(fetch ?? globalThis.fetch) })
    : new StreamableHTTPClientTransport(url, {
        requestInit,
        fetch: renewSession(fetch ?? globalThis.fetch),
        ...(reconnectionOptions && { reconnectionOptions }),
      })
}
