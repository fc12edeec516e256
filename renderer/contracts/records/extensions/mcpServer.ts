import * as z from 'zod'
import { parseUrl } from '../../helpers/parseUrl.ts'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { BUILT_IN_MCP_SERVER_NAMES } from './builtInMcp.ts'

export const MCP_SERVER_NAME_PATTERN = /^[A-Za-z0-9][A-Za-z0-9_.-]*$/

/** Converts a name from another program, such as "My Notes", to a valid name for an MCP server. */
export const toMcpServerName = (name: string) =>
  name.replace(/[^A-Za-z0-9_.-]+/g, '-').replace(/^[^A-Za-z0-9]+|-+$/g, '')

/** Whether a built-in server has this name. Tool names start with it, so no other server may use it. */
export function isReservedMcpServerName(name: string): boolean {
  return Object.values(BUILT_IN_MCP_SERVER_NAMES).includes(name.trim().toLowerCase())
}

/** Rejects credentials in the URL, because URLs are logged and shown on screen. They belong in headers. */
export function isValidMcpServerUrl(value: string): boolean {
  const url = parseUrl(value.trim())
  return (
    url !== undefined &&
    (url.protocol === 'http:' || url.protocol === 'https:') &&
    !url.username &&
    !url.password &&
    !url.hash
  )
}

const remoteTransport = () => ({
  url: z.string().refine(isValidMcpServerUrl, 'must be an http or https address without credentials'),
  headers: z.record(text, text).default({}),
})

export const McpServerTransportSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({
      type: z.literal('stdio'),
      command: nonEmpty,
      args: z.array(text).default([]),
      env: z.record(text, text).default({}),
      cwd: nonEmpty.optional(),
    }),
    z.object({ type: z.literal('http'), ...remoteTransport() }),
    z.object({ type: z.literal('sse'), ...remoteTransport() }),
  ]),
)
export type McpServerTransport = z.infer<typeof McpServerTransportSchema>

/** Limits a timeout to 24 days, because timers with a much longer delay fire immediately. */
const withinTimers = (ms: number) => Math.min(ms, 24 * 24 * 3_600_000)

/** An MCP server that the user added, for all projects or for one. */
export const McpServerConfigSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    name: z
      .string()
      .regex(MCP_SERVER_NAME_PATTERN)
      .refine((name) => !isReservedMcpServerName(name), 'MCP server name is reserved by a built-in server'),
    description: text.default(''),
    enabled: flag.default(true),
    timeoutMs: z.int().positive().transform(withinTimers).default(30_000),
    disabledTools: z.array(nonEmpty).optional(),
    transport: McpServerTransportSchema,
  }),
)
export type McpServerConfig = z.infer<typeof McpServerConfigSchema>
