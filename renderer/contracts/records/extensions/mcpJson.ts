import { isRecord } from '../../helpers/isRecord.ts'
import { parseJson } from '../../helpers/parseJson.ts'
import {
  isReservedMcpServerName,
  MCP_SERVER_NAME_PATTERN,
  McpServerConfigSchema,
  type McpServerConfig,
} from './mcpServer.ts'

/*
 * MCP servers in the JSON form that other programs use, a map from name to server. The app's own export has
 * the same form.
 */

export const MCP_SERVERS_FILE_NAME = 'quorvane-mcp-servers.json'
export const MAX_MCP_SERVERS_FILE_BYTES = 1_048_576

export type McpServersJson =
  | { ok: true; servers: McpServerConfig[] }
  | { ok: false; code: 'invalid-json' | 'invalid-shape' }
  | {
      ok: false
      code: 'invalid-server'
      /** Names of the invalid servers. */
      names: string[]
      /** Whether the JSON is about servers at all: at least one entry has a command or an address. */
      describesServers: boolean
    }

/** Reads all servers of a document, or none if one is invalid: a partial import would be hard to notice. */
export function parseMcpServersJson(
  text: string,
  makeId: () => string = () => crypto.randomUUID(),
): McpServersJson {
  const document = parseJson(text)
  if (document === undefined) return { ok: false, code: 'invalid-json' }
  if (!isRecord(document)) return { ok: false, code: 'invalid-shape' }
  const { mcpServers } = document
  const entries = Object.entries(isRecord(mcpServers) && !looksLikeServer(mcpServers) ? mcpServers : document)
  if (entries.length === 0) return { ok: false, code: 'invalid-shape' }
  const seen = new Set<string>()
  const servers: McpServerConfig[] = []
  const names: string[] = []
  for (const [name, entry] of entries) {
    const server = normalizeForeignMcpServer(name, entry, makeId())
    if (server && !seen.has(name.toLowerCase())) servers.push(server)
    else names.push(name)
    seen.add(name.toLowerCase())
  }
  if (names.length === 0) return { ok: true, servers }
  const describesServers = entries.some(([, entry]) => isRecord(entry) && looksLikeServer(entry))
  return { ok: false, code: 'invalid-server', names, describesServers }
}

const URL_KEYS = ['httpUrl', 'url', 'serverUrl'] as const

const looksLikeServer = (entry: Record<string, unknown>) =>
  ['command', ...URL_KEYS].some((key) => typeof entry[key] === 'string')

export function normalizeForeignMcpServer(
  name: string,
  entry: unknown,
  id: string,
): McpServerConfig | undefined {
  if (!isRecord(entry) || !MCP_SERVER_NAME_PATTERN.test(name) || isReservedMcpServerName(name))
    return undefined
  const { description, enabled, disabled } = entry
  const isText = (value: unknown) => value === undefined || typeof value === 'string'
  const isFlag = (value: unknown) => value === undefined || typeof value === 'boolean'
  if (!isText(description) || !isFlag(enabled) || !isFlag(disabled)) return undefined
  const transport = readForeignTransport(entry)
  if (!transport) return undefined
  const server = {
    id,
    name,
    ...(typeof description === 'string' && { description: description.trim() }),
    enabled: enabled !== false && disabled !== true,
    timeoutMs: entry.timeoutMs ?? entry.timeout,
    transport,
  }
  return McpServerConfigSchema.safeParse(server).data
}

/** Returns the transport in the form of `McpServerTransport`, but not validated yet. */
export function readForeignTransport(entry: Record<string, unknown>): unknown {
  const { args, env, cwd, headers } = entry
  const type = /^streamable-?http$/i.test(String(entry.type)) ? 'http' : entry.type
  const command = typeof entry.command === 'string' ? entry.command.trim() : ''
  if (command) {
    if (type !== undefined && type !== 'stdio') return undefined
    return { type: 'stdio', command, args, env, cwd: typeof cwd === 'string' ? cwd.trim() : cwd }
  }
  const url = URL_KEYS.map((key) => entry[key])
    .find((value) => typeof value === 'string')
    ?.trim()
  if (!url || (type !== undefined && type !== 'http' && type !== 'sse')) return undefined
  // If the entry has no type, a URL that ends with `/sse` means the older transport.
  return { type: type ?? (/\/sse\/?(?:[?#]|$)/.test(url) ? 'sse' : 'http'), url, headers }
}

export type McpServerExportEntry = Record<string, unknown>

/** Includes secrets in plain text, because the file is meant for the user's own other machines. */
export function mcpServerToExportEntry(server: McpServerConfig): McpServerExportEntry {
  const { transport, timeoutMs, description, enabled } = server
  const filled = (name: string, map: Record<string, string>) => Object.keys(map).length > 0 && { [name]: map }
  return {
    type: transport.type,
    ...(transport.type === 'stdio'
      ? {
          command: transport.command,
          args: transport.args,
          ...filled('env', transport.env),
          ...(transport.cwd !== undefined && { cwd: transport.cwd }),
        }
      : { url: transport.url, ...filled('headers', transport.headers) }),
    timeoutMs,
    ...(description && { description }),
    ...(!enabled && { enabled }),
  }
}

export function formatMcpServersExport(servers: readonly McpServerConfig[]): string {
  const entries = servers.map((server) => [server.name, mcpServerToExportEntry(server)])
  return JSON.stringify({ mcpServers: Object.fromEntries(entries) }, null, 2)
}
