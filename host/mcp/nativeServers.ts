import { createHash } from 'node:crypto'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { parse as parseToml } from 'smol-toml'
import { readForeignText } from '../files/readForeignFile.ts'
import { canonicalJson } from '../../renderer/contracts/helpers/canonicalJson.ts'
import { isRecord, type Fields } from '../../renderer/contracts/helpers/isRecord.ts'
import type { ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import { mapMcpSecrets } from '../../renderer/contracts/records/extensions/mcpSecrets.ts'
import type {
  McpServerConfig,
  McpServerTransport,
} from '../../renderer/contracts/records/extensions/mcpServer.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { runAgentCommand } from '../agents/own/runAgentCommand.ts'
import { codexHome } from '../agents/setup/codexHome.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import { mcpServersIn } from './serverLists.ts'
import { requireSecrets } from './serverSecrets.ts'

type NativeSetup = ProcedureResult<'getNativeMcpSetup'>

/**
 * How an agent's own configuration is read and changed. Changes use the agent's own commands, because a
 * running agent writes the same file, and only the commands avoid conflicts with that.
 */
type NativeAgent = {
  file(definition: AgentDefinition): string
  key: string
  parse(text: string): unknown
  /**
   * Returns undefined if the agent's configuration can't represent the server, or if a secret of the server
   * would be visible in a command line.
   */
  add(server: McpServerConfig): { args: string[]; input?: string } | undefined
  remove(name: string): string[]
}

/**
 * The default time limit of servers in Quorvane. It isn't copied to Claude's configuration, because Claude
 * itself has no limit for tools.
 */
const UNTOUCHED_LIMIT_MS = 30_000

const NATIVE: Record<string, NativeAgent | undefined> = {
  claude: {
    file: ({ home, env }) => {
      const folder = home?.path ?? env?.CLAUDE_CONFIG_DIR ?? userEnvironment().CLAUDE_CONFIG_DIR
      return join(folder ?? homedir(), '.claude.json')
    },
    key: 'mcpServers',
    parse: (text) => JSON.parse(text) as unknown,
    add({ name, transport, timeoutMs }) {
      if (transport.type === 'stdio' && transport.cwd) return undefined
      const limit = timeoutMs !== UNTOUCHED_LIMIT_MS && { timeout: timeoutMs }
      const input = JSON.stringify({ ...transport, ...limit })
      return { args: ['mcp', 'add-json', '--scope', 'user', name, '-'], input }
    },
    remove: (name) => ['mcp', 'remove', '--scope', 'user', name],
  },
  codex: {
    file: (definition) => join(codexHome(definition), 'config.toml'),
    key: 'mcp_servers',
    parse: parseToml,
    add({ name, transport }) {
      if (mayShowSecret(transport)) return undefined
      if (transport.type === 'http') return { args: ['mcp', 'add', name, '--url', transport.url] }
      if (transport.type !== 'stdio' || transport.cwd) return undefined
      return { args: ['mcp', 'add', name, '--', transport.command, ...transport.args] }
    },
    remove: (name) => ['mcp', 'remove', name],
  },
}

/**
 * Whether the command that adds the server shows a secret, or anything that could be one. Other users of the
 * machine can read all command lines.
 */
function mayShowSecret(transport: McpServerTransport): boolean {
  let hasSecret = false
  mapMcpSecrets(transport, (value) => {
    hasSecret = true
    return value
  })
  if (hasSecret) return true
  if (transport.type !== 'stdio') return !HARMLESS_URL.test(transport.url)
  const { command, args } = transport
  // Commands such as `npx` take the package as the first argument after `-y`. Any later argument may be the
  // value of an option, and so a secret.
  const first = RUNS_PACKAGE.test(command) ? args.findIndex((arg) => arg !== '-y' && arg !== '--yes') : -1
  return args.some((arg, index) => {
    if (HARMLESS_ARGUMENT.test(arg) || (index === first && PACKAGE.test(arg))) return false
    // A word after an option may be a password, as in `-p hunter`.
    return !HARMLESS_WORD.test(arg) || args[index - 1]?.startsWith('-')
  })
}

/** Matches URLs without a query or password, and whose path consists of plain words and versions. */
const HARMLESS_URL = /^https?:\/\/[\w.:-]+(\/(v\d+|[a-z._-]+))*\/?$/
/** Matches options, short numbers and paths. */
const HARMLESS_ARGUMENT = /^(-[A-Za-z]|--[A-Za-z][A-Za-z-]*|\d{1,5}|([A-Za-z]:|\.{1,2}|~)?[\\/][\w\\/. -]*)$/
const HARMLESS_WORD = /^@?[a-z][a-z/_-]*$/
/** Matches commands that run a package. The arguments of all others are checked without exception. */
const RUNS_PACKAGE = /(^|[\\/])(npx|uvx|bunx)(\.\w+)?$/
/** Matches the name of a published package, with or without its version. Addresses can contain a secret. */
const PACKAGE = /^(@[\w.-]+\/)?\w[\w.-]*((@|==)[\w.^~*-]+)?$/

/**
 * Returns the command that adds a server to the agent's own configuration. Returns undefined if the user has
 * disabled some of the server's tools, because the agent would enable them all.
 */
const additionOf = (native: NativeAgent, server: McpServerConfig) =>
  server.disabledTools?.length ? undefined : native.add(server)

/**
 * The hash of each server entry that we have written to an agent's configuration. Keyed by agent, then by
 * server name.
 */
type Written = Record<string, Record<string, string>>
const WRITTEN = 'native-mcp-servers'
const hashOf = (value: unknown) => createHash('sha256').update(canonicalJson(value)).digest('hex')

export async function readNativeSetup(
  host: HostContext,
  definition: AgentDefinition | undefined,
): Promise<NativeSetup> {
  const nothing = { candidates: [], installedNames: [], modifiedNames: [] }
  const native = definition && NATIVE[definition.kind]
  if (!native || !definition.interactive) return { supported: false, ...nothing }
  const configPath = native.file(definition)
  const entries = await readEntries(native, configPath)
  if (!entries)
    return { supported: true, configPath, issue: `${definition.label} can't read this file.`, ...nothing }
  const written = readHostValue<Written>(host.store, WRITTEN)?.[definition.kind] ?? {}
  const installedNames = Object.keys(written).filter((name) => entries[name] !== undefined)
  const servers = mcpServersIn(host, { kind: 'global' })
  return {
    supported: true,
    configPath,
    revision: hashOf([entries, servers, written]),
    candidates: servers.map((server) => {
      const { id, name } = server
      const installed = installedNames.includes(name)
      const conflict = !installed && entries[name] !== undefined
      return {
        id,
        name,
        target: `${native.key}.${name}`,
        eligible: additionOf(native, server) !== undefined,
        conflict,
        installed,
      }
    }),
    installedNames,
    modifiedNames: installedNames.filter((name) => hashOf(entries[name]) !== written[name]),
  }
}

export async function changeNativeSetup(
  host: HostContext,
  definition: AgentDefinition | undefined,
  wanted: { revision: string; installIds: readonly string[]; removeNames: readonly string[] },
  signal: AbortSignal,
): Promise<NativeSetup> {
  const setup = await readNativeSetup(host, definition)
  const native = definition && NATIVE[definition.kind]
  if (!native || !definition.interactive || setup.revision !== wanted.revision)
    throw new HostError(409, 'native_mcp_changed', "The agent's configuration has changed. Review it again.")
  const program = { ...definition, command: definition.interactive }
  const run = (args: string[], input?: string) => runAgentCommand(program, args, signal, input)
  const forget = (name: string) => note(host, definition.kind, name, undefined)
  const added = mcpServersIn(host, { kind: 'global' })
    .filter(({ id }) => wanted.installIds.includes(id))
    .map((server) => requireSecrets(host, server))

  for (const name of wanted.removeNames.filter((each) => setup.installedNames.includes(each))) {
    await run(native.remove(name))
    forget(name)
  }
  for (const server of added) {
    const candidate = setup.candidates.find(({ id }) => id === server.id)
    const addition = additionOf(native, server)
    if (!addition || candidate?.conflict) continue
    if (candidate?.installed) await run(native.remove(server.name))
    await run(addition.args, addition.input)
    const entries = await readEntries(native, native.file(definition))
    note(host, definition.kind, server.name, hashOf(entries?.[server.name]))
  }
  return readNativeSetup(host, definition)
}

function note({ store }: HostContext, kind: string, name: string, hash: string | undefined): void {
  const all = readHostValue<Written>(store, WRITTEN) ?? {}
  const { [name]: _before, ...others } = all[kind] ?? {}
  writeHostValue(store, WRITTEN, { ...all, [kind]: hash ? { ...others, [name]: hash } : others })
}

/** Returns undefined for a file that can't be read. A missing file has no servers. */
async function readEntries({ key, parse }: NativeAgent, path: string): Promise<Fields | undefined> {
  try {
    const settings = parse(await readForeignText(path))
    const entries = isRecord(settings) ? settings[key] : undefined
    return isRecord(entries) ? entries : {}
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? {} : undefined
  }
}
