import * as z from 'zod'
import { lazy, textUnits } from '../../kit.ts'

/** Identifies the user interface that an MCP tool returned with its result. */
export const McpAppDescriptorSchema = lazy(() =>
  z.object({
    version: z.literal(1),
    sessionId: z.uuid(),
    toolName: textUnits(1, 256),
    resourceUri: textUnits(0, 4096).refine((uri) => uri.startsWith('ui://'), 'must start with ui://'),
  }),
)
export type McpAppDescriptor = z.infer<typeof McpAppDescriptorSchema>

/**
 * Returns the descriptor of the user interface that a tool call came with. Undefined if there is none that
 * the client can show.
 */
export function readMcpAppDescriptor(tool: unknown): McpAppDescriptor | undefined {
  const meta = member(tool, '_meta')
  const parsed = McpAppDescriptorSchema.safeParse(member(meta, 'com.quorvane/mcp-app'))
  return parsed.success ? parsed.data : undefined
}

function member(value: unknown, name: string): unknown {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined
}
