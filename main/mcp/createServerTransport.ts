import {
  SSEClientTransport,
  StreamableHTTPClientTransport,
  type FetchLike,
  type StreamableHTTPReconnectionOptions,
  type Transport,
} from '@modelcontextprotocol/client'
import type { McpServerTransport } from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { greetAgain } from './greetAgain.ts'
import { McpSubprocessTransport } from './McpSubprocessTransport.ts'
import { renewSession } from './renewSession.ts'

type Options = {
  /** Where a stdio server's own error output goes. */
  stderr?: 'inherit' | 'ignore'
  fetch?: FetchLike
  reconnectionOptions?: StreamableHTTPReconnectionOptions
}

/** The way to a server, whatever its kind. */
export function createServerTransport(transport: McpServerTransport, options: Options = {}): Transport {
  if (transport.type === 'stdio') {
    // As agents start servers themselves: many take a key or a setting from the user's own environment.
    const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('QUORVANE_'))
    const env = { ...Object.fromEntries(inherited), ...transport.env }
    return new McpSubprocessTransport(transport, { env, stderr: options.stderr ?? 'inherit' })
  }
  const { fetch, reconnectionOptions } = options
  const requestInit = { headers: transport.headers }
  const url = new URL(transport.url)
  return transport.type === 'sse'
    ? new SSEClientTransport(url, { requestInit, fetch: greetAgain(fetch ?? globalThis.fetch) })
    : new StreamableHTTPClientTransport(url, {
        requestInit,
        fetch: renewSession(fetch ?? globalThis.fetch),
        ...(reconnectionOptions && { reconnectionOptions }),
      })
}
