import * as z from 'zod'
import { flag, lazy, text } from '../../../contracts/kit.ts'
import { MCP_SECRET_MASK, mapMcpSecrets } from '../../../contracts/records/extensions/mcpSecrets.ts'
import {
  type McpServerConfig,
  McpServerConfigSchema,
} from '../../../contracts/records/extensions/mcpServer.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'
import { type McpServerForm, mcpServerFormToConfig, mcpServerToForm } from './serverForm.ts'

/** Which server is edited, and of which list. None for a new one. */
export type EditedMcpServer = { server: McpServerConfig; originId: string }

const TypedSchema = lazy(() =>
  z.object({
    edited: z.object({ server: McpServerConfigSchema, originId: text }).optional(),
    destinationId: text,
    form: z.object({
      id: text,
      name: text,
      description: text,
      enabled: flag,
      timeoutMs: text,
      transportType: z.enum(['stdio', 'http', 'sse']),
      command: text,
      argsText: text,
      envText: text,
      url: text,
      headersText: text,
    }),
    /** Read from JSON, with members that no field shows. */
    base: McpServerConfigSchema.optional(),
  }),
)
export type TypedMcpServer = z.infer<typeof TypedSchema>

/** By host and project. */
export const typedMcpServer = createTypedForm('mcp-server', TypedSchema)

/** To be stored in the clear: the stored server's secrets have their masks, and those typed since are missing. */
export function withoutSecrets(form: McpServerForm, stored: McpServerConfig | undefined): McpServerForm {
  const known: Record<string, string> = {}
  if (stored) mapMcpSecrets(stored.transport, (value, name) => (known[name] = value))
  const typed = mcpServerFormToConfig(form)
  const transport = mapMcpSecrets(typed.transport, (value, name) =>
    value && value === known[name] ? MCP_SECRET_MASK : '',
  )
  const { argsText, envText, url, headersText } = mcpServerToForm({ ...typed, transport })
  return { ...form, argsText, envText, url, headersText }
}
