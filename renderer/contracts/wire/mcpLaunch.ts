import * as z from 'zod'
import { isRecord } from '../helpers/isRecord.ts'
import { lazy } from '../kit.ts'
import { McpProbeEnvironmentSchema } from '../records/extensions/mcpProbe.ts'
import { McpServerConfigSchema, type McpServerConfig } from '../records/extensions/mcpServer.ts'

/*
 * The configurations of the programs that run between an agent and an MCP server. Each reads one environment
 * variable, which the host sets to a JSON document in base64url. Only the probe, which tests a server, reads
 * its request from standard input.
 */

export const MCP_STDIO_VARIABLE = 'QUORVANE_MCP_STDIO_CONFIG'
export const MCP_HTTP_RELAY_VARIABLE = 'QUORVANE_MCP_HTTP_RELAY_CONFIG'
export const COMMAND_CODE_MCP_VARIABLE = 'QUORVANE_COMMANDCODE_MCP'
export const PI_MCP_VARIABLE = 'QUORVANE_PI_MCP'

/**
 * The environment variables with the configuration of the filter between an agent and an MCP server, newest
 * format first. The filter uses the first one that is set, so it also accepts older formats.
 */
export const MCP_FILTER_VARIABLES = {
  QUORVANE_MCP_FILTER_CONFIG_V3: 3,
  QUORVANE_MCP_FILTER_CONFIG_V2: 2,
  QUORVANE_MCP_FILTER_CONFIG_V1: 1,
  QUORVANE_MCP_FILTER_CONFIG: undefined,
} as const
export type McpFilterVariable = keyof typeof MCP_FILTER_VARIABLES

/** These variables contain secrets of MCP servers, so they must not be passed to any server. */
export const MCP_LAUNCH_CONFIG_VARIABLES = [
  'QUORVANE_MCP_FILTER_CONFIG',
  'QUORVANE_MCP_FILTER_CONFIG_V1',
  'QUORVANE_MCP_FILTER_CONFIG_V2',
  'QUORVANE_MCP_FILTER_CONFIG_V3',
  MCP_STDIO_VARIABLE,
  MCP_HTTP_RELAY_VARIABLE,
] as const

export type McpStdioLaunchConfig = { version: 1; server: McpServerConfig }

export type McpHttpRelayConfig = {
  version: 1
  url: string
  headers: Record<string, string>
  timeoutMs: number
  disabledTools: string[]
}

export type McpToolFilterConfig = {
  version: number
  server: Pick<McpServerConfig, 'name' | 'transport'> & { timeoutMs?: number | undefined }
  disabledTools: string[]
  /** Replaces an unreachable server by a tool that reports the problem, so that the agent can still start. */
  isolateConnectionFailures?: boolean
  omitInvalidSchemaPatterns?: boolean
  maxSchemaDepth?: number
  /**
   * If set, the filter between the agent and the server only changes the schemas of tools, and passes all
   * other messages unchanged.
   */
  schemaOnly?: boolean
}

export type AgentMcpLaunchConfig = { version: 1; servers: McpServerConfig[] }

export const MCP_PROBE_INPUT_LIMIT = 2_097_152

export const McpProbeRequestSchema = lazy(() =>
  z.object({ server: McpServerConfigSchema, environment: McpProbeEnvironmentSchema }),
)
export type McpProbeRequest = z.infer<typeof McpProbeRequestSchema>

/**
 * Whether the tool is meant for this audience. Some tools are only for the model, others only for the app
 * that the server provides.
 */
export function isMcpToolVisible(tool: { _meta?: unknown }, audience: 'model' | 'app'): boolean {
  const ui = isRecord(tool._meta) ? tool._meta.ui : undefined
  if (ui === undefined) return true
  if (!isRecord(ui)) return false
  const { visibility } = ui
  if (visibility === undefined) return true
  if (!Array.isArray(visibility)) return false
  return visibility.every((entry) => entry === 'model' || entry === 'app') && visibility.includes(audience)
}
