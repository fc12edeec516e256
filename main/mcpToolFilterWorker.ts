/*
 * Runs one of two proxies between the agent on standard input and output and the configured MCP
 * server. With `schemaOnly`, the proxy only adapts tool schemas and keeps the framing of the
 * agent's messages; otherwise the filter proxy handles the tools. Either one calls `end` when it
 * closes, which ends this process once startup has succeeded.
 */
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio'
import { followProxy } from '../host/proxy/followProxy.ts'
import {
  MCP_LAUNCH_CONFIG_VARIABLES,
  type McpToolFilterConfig,
} from '../renderer/contracts/wire/mcpLaunch.ts'
import { createServerTransport } from './mcp/createServerTransport.ts'
import { FramedStdioTransport } from './mcp/FramedStdioTransport.ts'
import { McpSubprocessTransport } from './mcp/McpSubprocessTransport.ts'
import { readFilterConfig } from './mcp/readLaunchConfig.ts'
import { runWorker } from './mcp/runWorker.ts'
import { startFilterProxy } from './mcp/startFilterProxy.ts'
import { startMcpSchemaProxy } from './mcp/startSchemaProxy.ts'

/* An MCP server that passes on another server's tools, except those that are disabled. */

const DEFAULT_TIMEOUT_MS = 60_000

await runWorker(async () => {
  const config = readFilterConfig(process.env)
  if (config.server.transport.type !== 'stdio') await followProxy()
  let hasStarted = false
  // A proxy that fails to start also calls this, before its error is thrown. Exiting with code 0
  // at that point would hide the error from `runWorker`.
  const end = () => hasStarted && process.exit(0)
  const { close } = config.schemaOnly
    ? await startSchemaOnly(config, end)
    : await startFilterProxy(
        config,
        createServerTransport(config.server.transport),
        new StdioServerTransport(),
        end,
      )
  hasStarted = true
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void close())
})

function startSchemaOnly({ server, ...config }: McpToolFilterConfig, onEnd: () => void) {
  const { transport, timeoutMs = DEFAULT_TIMEOUT_MS } = server
  // With neither setting, invalid patterns are removed. A depth limit alone, such as 5, leaves
  // them in place unless the configuration asks for their removal too.
  const { maxSchemaDepth, omitInvalidSchemaPatterns = maxSchemaDepth === undefined } = config
  const downstream = new FramedStdioTransport(process.stdin, process.stdout)
  const upstream =
    transport.type === 'stdio'
      ? new McpSubprocessTransport(transport, {
          env: withoutLaunchConfigs(transport.env),
          // A function, so that the framing is read from the agent's side when needed, not fixed
          // while nothing has been received yet.
          writeFraming: () => downstream.framing,
        })
      : createServerTransport(transport)
  return startMcpSchemaProxy({
    upstream,
    downstream,
    timeoutMs,
    removesPatterns: omitInvalidSchemaPatterns,
    maxSchemaDepth,
    onEnd,
  })
}

/**
 * Returns the environment for the MCP server: that of this process, which already has the server's variables,
 * but without our own launch configurations.
 */
function withoutLaunchConfigs(serverEnv: Readonly<Record<string, string>>): NodeJS.ProcessEnv {
  const env = { ...process.env }
  for (const name of MCP_LAUNCH_CONFIG_VARIABLES) {
    delete env[name]
    // A variable of the same name that the server's own configuration sets is kept, with that
    // value.
    if (serverEnv[name] !== undefined) env[name] = serverEnv[name]
  }
  return env
}
