import { homedir } from 'node:os'
import { join, relative } from 'node:path'
import { parse as parseToml } from 'smol-toml'
import { readForeignText } from '../files/readForeignFile.ts'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import type { ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import { readForeignTransport } from '../../renderer/contracts/records/extensions/mcpJson.ts'
import {
  MCP_SERVER_NAME_PATTERN,
  McpServerTransportSchema,
  toMcpServerName,
} from '../../renderer/contracts/records/extensions/mcpServer.ts'
import { withoutByteOrderMark } from '../files/textEncoding.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'

type Groups = ProcedureResult<'discoverExternalMcpServers'>['groups']
type Found = Groups[number]['servers'][number]
type Entry = Record<string, unknown>

type Source = {
  providerId: string
  providerLabel: string
  /**
   * The path of the settings file, relative to the user's home folder (`user`) or to a project (`project`).
   */
  user?: string
  project?: string
  /** The environment variable with which users move the agent's settings folder out of their home. */
  movable?: { by: string; folder: string }
  /** The key under which the file lists its MCP servers. */
  key: string
  /** Returns a single project's settings from the agent's settings file in the user's home. */
  ofProject?(settings: unknown, project: string): unknown
  /** Converts a server from this agent's format to the common one. */
  normalize?(entry: Entry): Entry
}

/** Where agents keep their MCP servers, according to their documentation. */
const SOURCES: readonly Source[] = [
  {
    providerId: 'claude',
    providerLabel: 'Claude',
    user: '.claude.json',
    movable: { by: 'CLAUDE_CONFIG_DIR', folder: '' },
    project: '.mcp.json',
    key: 'mcpServers',
    // `claude mcp add` stores a project's servers in the settings file in the user's home by default.
    ofProject: (settings, project) =>
      isRecord(settings) && isRecord(settings.projects) ? settings.projects[project] : undefined,
  },
  {
    providerId: 'codex',
    providerLabel: 'Codex',
    user: '.codex/config.toml',
    movable: { by: 'CODEX_HOME', folder: '.codex' },
    project: '.codex/config.toml',
    key: 'mcp_servers',
    normalize: ({ http_headers, tool_timeout_sec, ...entry }) => ({
      ...entry,
      ...(http_headers !== undefined && { headers: http_headers }),
      ...(typeof tool_timeout_sec === 'number' && { timeout: Math.ceil(tool_timeout_sec * 1000) }),
    }),
  },
  {
    providerId: 'copilot',
    providerLabel: 'Copilot',
    user: '.copilot/mcp-config.json',
    key: 'mcpServers',
    normalize: ({ type, ...entry }) => ({ ...entry, type: type === 'local' ? 'stdio' : type }),
  },
  {
    providerId: 'cursor',
    providerLabel: 'Cursor',
    user: '.cursor/mcp.json',
    project: '.cursor/mcp.json',
    key: 'mcpServers',
  },
  {
    providerId: 'factory',
    providerLabel: 'Factory',
    user: '.factory/mcp.json',
    project: '.factory/mcp.json',
    key: 'mcpServers',
  },
  {
    providerId: 'gemini',
    providerLabel: 'Gemini',
    user: '.gemini/settings.json',
    project: '.gemini/settings.json',
    key: 'mcpServers',
    // In Gemini's settings, a server with only a `url` uses the older SSE transport.
    normalize: (entry) => ({
      ...entry,
      type: entry.type ?? (entry.url && !entry.httpUrl ? 'sse' : undefined),
    }),
  },
  {
    providerId: 'opencode',
    providerLabel: 'OpenCode',
    user: '.config/opencode/opencode.json',
    movable: { by: 'XDG_CONFIG_HOME', folder: '.config' },
    project: 'opencode.json',
    key: 'mcp',
    normalize({ type, command, environment, ...entry }) {
      const [program, ...args] = Array.isArray(command) ? (command as unknown[]) : []
      return type === 'local' ? { ...entry, command: program, args, env: environment } : entry
    },
  },
  {
    providerId: 'qwen',
    providerLabel: 'Qwen',
    user: '.qwen/settings.json',
    project: '.qwen/settings.json',
    key: 'mcpServers',
  },
]

/**
 * Returns the MCP servers in the settings of other agent programs, either those of the user or those of a
 * project. Only reads these settings.
 */
export async function discoverServers(project?: string): Promise<{ groups: Groups }> {
  const groups = await Promise.all(
    SOURCES.map(async (source) => {
      const { providerId, providerLabel } = source
      const userPath = userFile(source)
      const read = async (sourcePath: string | undefined, choose = (settings: unknown) => settings) => {
        if (!sourcePath) return []
        const servers = readServers(choose(await readSettings(sourcePath)), source)
        return servers.length > 0 ? [{ providerId, providerLabel, sourcePath, servers }] : []
      }
      if (project === undefined) return read(userPath)
      const { ofProject } = source
      return [
        ...(await read(source.project && join(project, source.project))),
        ...(ofProject ? await read(userPath, (settings) => ofProject(settings, project)) : []),
      ]
    }),
  )
  return { groups: groups.flat() }
}

function userFile({ user, movable }: Source): string | undefined {
  if (!user) return undefined
  const folder = movable && userEnvironment()[movable.by]
  return folder ? join(folder, relative(movable.folder, user)) : join(homedir(), user)
}

/**
 * Reads an agent's settings file. Returns undefined if it is missing or invalid, because the agent itself
 * reports such errors better.
 */
async function readSettings(path: string): Promise<unknown> {
  const variants = path.endsWith('opencode.json') ? [path, `${path}c`] : [path]
  for (const variant of variants) {
    try {
      const text = withoutByteOrderMark(await readForeignText(variant))
      return variant.endsWith('.toml') ? parseToml(text) : parseJsonWithComments(text)
    } catch {
      continue
    }
  }
  return undefined
}

/**
 * Matches comments, and commas before a closing bracket, but not inside strings. An unclosed string or
 * comment extends to the end of the file. Searching for the end again from each position would block the host
 * for minutes, and these files are untrusted.
 */
const NOT_JSON = /("(?:\\[\s\S]|[^"\\])*"?)|\/\/.*|\/\*[\s\S]*?(?:\*\/|$)|,(?=\s*[}\]])/g

/**
 * Removes comments and trailing commas. This takes two passes, because a comment may separate a trailing
 * comma from its bracket.
 */
const parseJsonWithComments = (text: string): unknown =>
  JSON.parse(text.replace(NOT_JSON, '$1').replace(NOT_JSON, '$1'))

function readServers(settings: unknown, { key, normalize = (entry) => entry }: Source): Found[] {
  const entries = isRecord(settings) ? settings[key] : undefined
  if (!isRecord(entries)) return []
  return Object.entries(entries).flatMap(([writtenName, raw]) => {
    const name = toMcpServerName(writtenName)
    if (!isRecord(raw) || !MCP_SERVER_NAME_PATTERN.test(name)) return []
    const entry = normalize(raw)
    const transport = McpServerTransportSchema.safeParse(readForeignTransport(entry)).data
    if (!transport) return []
    const timeoutMs =
      Number.isInteger(entry.timeout) && Number(entry.timeout) > 0 ? Number(entry.timeout) : 30_000
    const unsupportedReason = unsupportedReasonOf(entry)
    return {
      id: name,
      name,
      enabled: entry.enabled !== false && entry.disabled !== true,
      timeoutMs,
      transport,
      ...(unsupportedReason && { unsupportedReason }),
    }
  })
}

const SIGN_IN = ['oauth', 'auth', 'authProviderType', 'bearer_token_env_var']
const TOOL_LISTS = ['includeTools', 'excludeTools', 'enabled_tools', 'disabled_tools', 'alwaysAllow', 'tools']

/**
 * Returns why a server from another agent's settings can't be imported. Its login or secrets would be lost,
 * or agents could use tools that the original settings don't allow.
 */
function unsupportedReasonOf(entry: Entry): Found['unsupportedReason'] {
  const isSet = (key: string) => entry[key] !== undefined && entry[key] !== false
  if (SIGN_IN.some(isSet)) return 'authentication'
  const isAll = (list: unknown) => Array.isArray(list) && (list.length === 0 || list.includes('*'))
  if (TOOL_LISTS.some((key) => isSet(key) && !isAll(entry[key]))) return 'tool-restrictions'
  // A server with placeholders such as `${TOKEN}` can't be imported: their values are in a key store or
  // another program's environment, where the host can't look them up.
  const isElsewhere = isSet('env_http_headers') || /\$\{[^}]+\}|\{(?:env|file):/.test(JSON.stringify(entry))
  return isElsewhere ? 'sensitive-values' : undefined
}
