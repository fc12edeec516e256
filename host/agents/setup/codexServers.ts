import { join } from 'node:path'
import { parse as parseToml } from 'smol-toml'
import { readForeignText } from '../../files/readForeignFile.ts'
import { isRecord, type Fields } from '../../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { userEnvironment } from '../../terminals/userEnvironment.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { codexHome } from './codexHome.ts'

/** What a process of Codex is told of servers that it has itself, and how ours are called there, by their own names. */
export type ReplacedServers = { env: Record<string, string>; aliases: ReadonlyMap<string, string> }

/**
 * Of two MCP servers with one name Codex takes that of its own settings, whatever has changed in ours since, and reports the
 * other as failed. So its own is switched off for this process. It would still be mixed with one of the same name, so that ours
 * gets one that reads the same: with its first letter in the other case. Beside the servers that come with the host, its own go
 * on: the user has put none in their place.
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
    // With a place of its own, as the user may take the entry out of the file meanwhile: Codex refuses one without.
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

/** To its model "a.b" and "a_b" are one name. */
const asCalled = (name: string) => name.replaceAll('.', '_')

const inOtherCase = (name: string) =>
  name.replace(/[a-z]/i, (letter) => (letter < 'a' ? letter.toLowerCase() : letter.toUpperCase()))

/** None for a file that isn't there or can't be understood: Codex tells of that better. */
async function readServers(path: string): Promise<Fields> {
  try {
    const { mcp_servers: servers } = parseToml(await readForeignText(path))
    return isRecord(servers) ? servers : {}
  } catch {
    return {}
  }
}
