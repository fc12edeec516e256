import * as z from 'zod'
import { flag, lazy, text } from '../../../contracts/kit.ts'
import { MCP_SECRET_MASK, mapMcpSecrets } from '../../../contracts/records/extensions/mcpSecrets.ts'
import {
  type McpServerConfig,
  McpServerConfigSchema,
} from '../../../contracts/records/extensions/mcpServer.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'
import { type McpServerForm, mcpServerFormToConfig, mcpServerToForm } from './serverForm.ts'

/** The edited server and the list that it comes from. */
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
    /**
     * The server as last read from the JSON editor. It also contains settings for which the form has no
     * field.
     */
    base: McpServerConfigSchema.optional(),
  }),
)
export type TypedMcpServer = z.infer<typeof TypedSchema>

/** Keeps what the user has typed into the server's form but not saved. Keyed by host and project. */
export const typedMcpServer = createTypedForm('mcp-server', TypedSchema)

/**
 * Removes secrets, because the form is kept unencrypted. Stored secrets are replaced by their masks, and
 * newly typed ones are dropped.
 */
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
