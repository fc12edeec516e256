import { followProxy } from '../host/proxy/followProxy.ts'
import {
  type McpProbeResult,
  McpProbeResultSchema,
} from '../renderer/contracts/records/extensions/mcpProbe.ts'
import { MCP_PROBE_INPUT_LIMIT, McpProbeRequestSchema } from '../renderer/contracts/wire/mcpLaunch.ts'
import { PROBE_MESSAGES, probeMcpServerConnection } from './mcp/probeServer.ts'

/*
 * Reads the description of an MCP server from standard input, and prints whether that server can be reached.
 */

async function readRequest(): Promise<unknown> {
  const pieces: Buffer[] = []
  let length = 0
  for await (const piece of process.stdin as AsyncIterable<Buffer>) {
    length += piece.length
    if (length > MCP_PROBE_INPUT_LIMIT) throw new Error('The request is too long.')
    pieces.push(piece)
  }
  return JSON.parse(Buffer.concat(pieces).toString('utf8'))
}

function failed(code: 'invalid-config' | 'probe-unavailable'): McpProbeResult {
  return {
    status: 'unavailable',
    toolCount: 0,
    latencyMs: 0,
    environment: { runtime: 'wsl', projectScoped: true },
    error: { code, message: PROBE_MESSAGES[code] },
  }
}

async function answer(): Promise<McpProbeResult> {
  const request = await readRequest().then(
    (value) => McpProbeRequestSchema.safeParse(value).data,
    () => undefined,
  )
  if (!request) return failed('invalid-config')
  await followProxy()
  return McpProbeResultSchema.parse(await probeMcpServerConnection(request))
}

const result = await answer().catch(() => failed('probe-unavailable'))
// Exit explicitly, because a server may have left timers and sockets behind.
process.stdout.write(JSON.stringify(result), () => process.exit(0))
