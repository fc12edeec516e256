import { join } from 'node:path'
import { parse as parseToml } from 'smol-toml'
import { readForeignText } from '../../files/readForeignFile.ts'
import { isRecord, type Fields } from '../../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { userEnvironment } from '../../terminals/userEnvironment.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { codexHome } from './codexHome.ts'

/**
 * Makes Codex use the host's MCP servers instead of its own with the same names. `env` disables Codex's, and
 * `aliases` has other names for the host's, because Codex would merge two servers of one name.
 */
export type ReplacedServers = { env: Record<string, string>; aliases: ReadonlyMap<string, string> }

/**
 * Makes a Codex process use the MCP servers that the user has set up in the host, even if Codex's own
 * settings have servers of the same names. Codex would prefer its own, which may be outdated, and report the
 * host's as failed.
 *
 * So Codex's own servers are disabled for this process. Codex would still merge two servers of one name, so
 * the host's server also gets another name: its first letter changes between upper and lower case. The host's
 * built-in servers are renamed, too, but disable none of Codex's, because the user hasn't replaced those.
 */
export async function replaceCodexServers(
  definition: AgentDefinition,
  cwd: string,
  { ofUser: wanted, builtIn }: { ofUser: readonly string[]; builtIn: readonly string[] },
): Promise<ReplacedServers | undefined> {
  const names = [...wanted, ...builtIn]
  if (names.length === 0) return undefined
  const files = [join(codexHome(definition), 'config.toml'), join(cwd, '.codex', 'config.toml')]
  const [ofUser, ofProject] = await Promise.all(files.map(readServers))
  const own = { ...ofUser, ...ofProject }
  const aliases = new Map<string, string>()
  const off: Record<string, object> = {}
  for (const [index, name] of names.entries()) {
    const entry = own[name]
    const alias = inOtherCase(name)
    const hasTwin = names.slice(0, index).some((earlier) => asCalled(earlier) === asCalled(name))
    if (!(isRecord(entry) || hasTwin) || alias === name || own[alias]) continue
    aliases.set(name, alias)
    if (!isRecord(entry) || index >= wanted.length) continue
    // Disable Codex's own server of this name. Codex rejects entries without a command or URL. Its own file
    // has one for this server, but the user may remove it before Codex reads the file, so add a dummy here.
    off[name] = {
      ...(entry.url === undefined ? { command: 'none' } : { url: 'http://localhost' }),
      enabled: false,
    }
  }
  if (aliases.size === 0) return undefined
  const laid = parseJson(definition.env?.CODEX_CONFIG ?? userEnvironment().CODEX_CONFIG ?? '{}')
  const config = isRecord(laid) ? laid : {}
  const servers = isRecord(config.mcp_servers) ? config.mcp_servers : {}
  return {
    env: { CODEX_CONFIG: JSON.stringify({ ...config, mcp_servers: { ...servers, ...off } }) },
    aliases,
  }
}

/** The server's name as Codex's model sees it. There, "a.b" and "a_b" are the same. */
const asCalled = (name: string) => name.replaceAll('.', '_')

const inOtherCase = (name: string) =>
  name.replace(/[a-z]/i, (letter) => (letter < 'a' ? letter.toLowerCase() : letter.toUpperCase()))

/** Returns nothing for a missing or invalid file, because Codex explains the error better. */
async function readServers(path: string): Promise<Fields> {
  try {
    const { mcp_servers: servers } = parseToml(await readForeignText(path))
    return isRecord(servers) ? servers : {}
  } catch {
    return {}
  }
}
