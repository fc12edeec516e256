import { homedir } from 'node:os'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { readForeignText } from '../../files/readForeignFile.ts'
import { isRecord } from '../../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import type { AgentPluginPackage } from '../../../renderer/contracts/records/extensions/plugin.ts'
import { replaceContents } from '../../files/replaceContents.ts'
import { HostError } from '../../http/hostError.ts'

/** The files in which OpenCode's own configuration lists the plugins of its server and of its terminal. */
const FILES = {
  server: ['opencode.jsonc', 'opencode.json', 'config.json'],
  terminal: ['tui.jsonc', 'tui.json'],
}

const configFolder = () => join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode')

type Config = { path: string; text: string; value: Record<string, unknown> }

export async function listOpencodePlugins(): Promise<AgentPluginPackage[]> {
  const packages = new Map<string, AgentPluginPackage>()
  for (const place of ['server', 'terminal'] as const) {
    for (const { value } of await readConfigs(FILES[place])) {
      for (const target of listOf(value.plugin).flatMap((entry) => nameOf(entry) ?? [])) {
        const { version } = splitTarget(target)
        const known = packages.get(target)
        const found = { target, status: 'installed', server: false, terminal: false, outdated: false }
        packages.set(target, { ...found, ...(version && { version }), ...known, [place]: true })
      }
    }
  }
  return [...packages.values()]
}

/** Splits a package into its name and the version that it's pinned to, if any. */
export function splitTarget(target: string): { name: string; version?: string } {
  const at = target.lastIndexOf('@')
  return at > 0 ? { name: target.slice(0, at), version: target.slice(at + 1) } : { name: target }
}

/**
 * Removes a plugin from OpenCode's configuration, since OpenCode has no command for that. Everything else in
 * the files stays, including comments.
 */
export async function removeOpencodePlugin(target: string): Promise<void> {
  for (const config of await readConfigs([...FILES.server, ...FILES.terminal])) {
    const plugin = listOf(config.value.plugin)
    const kept = plugin.filter((entry) => nameOf(entry) !== target)
    if (kept.length === plugin.length) continue
    await replaceContents(config.path, Buffer.from(without(config, target, kept)))
  }
}

function without({ path, text, value }: Config, target: string, plugin: unknown[]): string {
  const wanted = { ...value, plugin }
  const written = JSON.stringify(target).replace(/[.*+?^${}()|[\]\\/]/g, String.raw`\$&`)
  const edits = [`${written}\\s*,\\s*`, `,\\s*${written}`, written].map((pattern) =>
    text.replace(new RegExp(pattern), ''),
  )
  const edited = edits.find((edit) => isDeepStrictEqual(parseJsonc(edit), wanted))
  if (edited !== undefined) return edited
  if (parseJson(text) !== undefined) return `${JSON.stringify(wanted, null, 2)}\n`
  throw new HostError(
    422,
    'config_unclear',
    `Remove the plugin from ${path} yourself, because the file contains comments.`,
  )
}

async function readConfigs(names: readonly string[]): Promise<Config[]> {
  const configs = names.map(async (name) => {
    const path = join(configFolder(), name)
    const text = await readForeignText(path).catch(() => '')
    const value = parseJsonc(text)
    return isRecord(value) ? [{ path, text, value }] : []
  })
  return (await Promise.all(configs)).flat()
}

const STRING = String.raw`("(?:[^"\\]|\\.)*")`

/** Parses JSON with comments and trailing commas. */
function parseJsonc(text: string): unknown {
  const bare = text.replace(new RegExp(String.raw`${STRING}|//.*|/\*[^]*?\*/`, 'g'), '$1')
  return parseJson(bare.replace(new RegExp(String.raw`${STRING}|,(?=\s*[}\]])`, 'g'), '$1'))
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
/**
 * Returns the name of a plugin in OpenCode's configuration. An entry there is the name, or a list that begins
 * with the name, if the plugin has settings.
 */
const nameOf = (entry: unknown) => [entry].flat().find((name) => typeof name === 'string')
