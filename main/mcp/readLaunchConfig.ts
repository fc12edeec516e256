/*
 * Turns environment values, which hold JSON encoded as base64url, into typed launch
 * configurations. The readers for stdio, relay and filter workers pick their variable themselves,
 * while the one for agents is given the value. Each decodes first, then checks the version and the
 * fields or combinations it depends on before returning the object unchanged.
 */
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import {
  MCP_FILTER_VARIABLES,
  MCP_HTTP_RELAY_VARIABLE,
  MCP_STDIO_VARIABLE,
  type AgentMcpLaunchConfig,
  type McpFilterVariable,
  type McpHttpRelayConfig,
  type McpStdioLaunchConfig,
  type McpToolFilterConfig,
} from '../../renderer/contracts/wire/mcpLaunch.ts'

/*
 * Reads the configuration of the MCP workers, the processes that connect agents to MCP servers. Throws if it
 * is missing or not supported.
 */

type Environment = Readonly<Record<string, string | undefined>>

/**
 * Returns `unknown`, so callers must check or cast the result. Text that isn't JSON makes
 * `JSON.parse` throw its own error.
 */
const decode = (value: string): unknown => JSON.parse(Buffer.from(value, 'base64url').toString('utf8'))

export function readStdioConfig(env: Environment): McpStdioLaunchConfig {
  const value = env[MCP_STDIO_VARIABLE]
  if (!value) throw new Error('Missing MCP stdio launch configuration')
  const config = decode(value)
  // Stays undefined if the configuration or its server isn't a record, so the check below fails
  // with the ordinary error.
  const transport = isRecord(config) && isRecord(config.server) ? config.server.transport : undefined
  if (isRecord(config) && config.version === 1 && isRecord(transport) && transport.type === 'stdio')
    return config as McpStdioLaunchConfig
  throw new Error('Unsupported MCP stdio launch configuration')
}

export function readRelayConfig(env: Environment): McpHttpRelayConfig {
  const value = env[MCP_HTTP_RELAY_VARIABLE]
  if (!value) throw new Error('Missing MCP relay configuration')
  const config = decode(value)
  const isSupported =
    isRecord(config) &&
    config.version === 1 &&
    typeof config.url === 'string' &&
    /^https?:$/.test(new URL(config.url).protocol) &&
    isRecord(config.headers) &&
    Object.values(config.headers).every((header) => typeof header === 'string') &&
    isPositiveInteger(config.timeoutMs) &&
    Array.isArray(config.disabledTools)
  if (isSupported) return config as McpHttpRelayConfig
  throw new Error('Unsupported MCP relay configuration')
}

export function readFilterConfig(env: Environment): McpToolFilterConfig {
  const variables = Object.keys(MCP_FILTER_VARIABLES) as McpFilterVariable[]
  // The first variable that is set wins, in the order of the table. One set to an empty string is
  // chosen too, and then counts as missing.
  const variable = variables.find((name) => env[name] !== undefined)
  const value = variable && env[variable]
  if (!value) throw new Error('Missing MCP filter configuration')
  const config = decode(value) as McpToolFilterConfig
  // The variable's name decides which version the content must have. Without a version in the
  // table, any is accepted.
  const version = MCP_FILTER_VARIABLES[variable]
  if (version !== undefined && config.version !== version)
    throw new Error('Unsupported MCP filter configuration version')
  const { maxSchemaDepth, schemaOnly, disabledTools, isolateConnectionFailures } = config
  if (maxSchemaDepth !== undefined && (version !== 3 || !isPositiveInteger(maxSchemaDepth)))
    throw new Error('Unsupported MCP schema depth limit')
  // Without disabled tools, the worker has nothing to filter and only schemas to change.
  // `schemaOnly` requires this, and a variable of version 2 or later.
  const canOnlyRewrite = version !== undefined && version >= 2 && disabledTools.length === 0
  if (schemaOnly && (!canOnlyRewrite || isolateConnectionFailures))
    throw new Error('Schema-only MCP configuration cannot filter tools or isolate failures')
  return config
}

/** Reads the configuration of an agent. Returns undefined if the agent was started without MCP servers. */
export function readAgentConfig(value: string | undefined): AgentMcpLaunchConfig | undefined {
  if (!value) return undefined
  const config = decode(value) as AgentMcpLaunchConfig
  if (config.version !== 1) throw new Error('Unsupported Quorvane MCP launch configuration')
  return config
}

/**
 * Refuses 0, 1.5, the string `'5'` and integers too large to be exact.
 */
const isPositiveInteger = (value: unknown) => Number.isSafeInteger(value) && (value as number) > 0
