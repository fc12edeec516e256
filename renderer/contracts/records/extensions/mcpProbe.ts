import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

export const MCP_PROBE_ERROR_CODES = [
  'timeout',
  'auth-required',
  'command-not-found',
  'protocol-error',
  'connection-failed',
  'invalid-config',
  'probe-unavailable',
] as const
export type McpProbeErrorCode = (typeof MCP_PROBE_ERROR_CODES)[number]

export const McpProbeEnvironmentSchema = lazy(() =>
  z.object({ runtime: z.enum(['host', 'wsl']), projectScoped: flag }),
)
export type McpProbeEnvironment = z.infer<typeof McpProbeEnvironmentSchema>

/** Whether an MCP server can be reached, and which tools it offers. */
export const McpProbeResultSchema = lazy(() =>
  z.object({
    status: z.enum(['available', 'auth-required', 'unavailable']),
    toolCount: count,
    tools: z.array(text).optional(),
    latencyMs: z.number().nonnegative(),
    environment: McpProbeEnvironmentSchema,
    serverInfo: z.object({ name: text.optional(), version: text.optional() }).optional(),
    error: z
      .object({
        code: z.enum(MCP_PROBE_ERROR_CODES),
        message: nonEmpty,
        authScheme: z.enum(['oauth', 'bearer', 'other', 'unknown']).optional(),
      })
      .optional(),
  }),
)
export type McpProbeResult = z.infer<typeof McpProbeResultSchema>
