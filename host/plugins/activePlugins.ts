import { join } from 'node:path'
import type {
  McpServerConfig,
  McpServerTransport,
} from '../../renderer/contracts/records/extensions/mcpServer.ts'
import type { PluginEntry } from '../../renderer/contracts/records/extensions/plugin.ts'
import type { SkillEntry } from '../../renderer/contracts/records/extensions/skill.ts'
import type { OverrideMap } from '../../renderer/contracts/records/threads/threadConfig.ts'
import {
  type InstalledPlugin,
  type InstalledPlugins,
  isPluginAvailableOn,
  isPluginMcpServerEnabled,
  isPluginSkillEnabled,
  resolvePluginState,
} from '../../renderer/contracts/settings/installedPlugins.ts'
import { readSkillFile } from '../skills/scanSkills.ts'

/* What agents get from the plugins that the user has enabled. */

type Choice = { installed: InstalledPlugins; overrides?: OverrideMap | undefined }

function installedOf(
  plugins: readonly PluginEntry[],
  { installed, overrides }: Choice,
): { plugin: PluginEntry; state: InstalledPlugin }[] {
  return plugins.flatMap((plugin) => {
    const state = resolvePluginState(plugin, installed, overrides)
    return state && isPluginAvailableOn(plugin, process.platform) ? { plugin, state } : []
  })
}

export async function pluginSkills(plugins: readonly PluginEntry[], choice: Choice): Promise<SkillEntry[]> {
  const entries = installedOf(plugins, choice).flatMap(({ plugin, state }) =>
    plugin.skills.map(async ({ folder }): Promise<SkillEntry> => {
      const absolutePath = join(plugin.root, 'skills', folder)
      const skillFilePath = join(absolutePath, 'SKILL.md')
      const { text: _text, ...facts } = await readSkillFile(skillFilePath)
      const title = plugin.quorvane.title ?? plugin.name
      const scope = plugin.source === 'project' ? 'project' : 'global'
      return {
        id: `plugin:${plugin.name}:${folder}`,
        ...facts,
        name: facts.name ?? folder,
        valid: facts.invalidReason === undefined,
        enabled: isPluginSkillEnabled(plugin, state, folder),
        mutable: false,
        origin: 'plugin',
        linked: false,
        folderName: folder,
        absolutePath,
        skillFilePath,
        rootPath: join(plugin.root, 'skills'),
        scope,
        scopeLabel: scope === 'project' ? 'Project' : 'Global',
        providerId: `plugin:${plugin.name}`,
        providerLabel: title,
        providerGroupOrder: 1,
        pluginId: plugin.name,
        pluginName: title,
      }
    }),
  )
  return Promise.all(entries)
}

/** `accountOf` returns the account whose login is used for a server. */
export function pluginMcpServers(
  plugins: readonly PluginEntry[],
  choice: Choice & { accountOf?: (plugin: string, server: string, url: string) => string | undefined },
): McpServerConfig[] {
  return installedOf(plugins, choice).flatMap(({ plugin, state }) =>
    plugin.mcpServers
      .filter(({ name }) => isPluginMcpServerEnabled(plugin, state, name))
      .map(({ name, entry }): McpServerConfig => {
        const here = (text: string) => text.replaceAll('${PLUGIN_ROOT}', plugin.root)
        const account =
          entry.type === 'stdio' || plugin.source === 'project'
            ? undefined
            : choice.accountOf?.(plugin.name, name, entry.url)
        const transport: McpServerTransport & { account?: string } =
          entry.type === 'stdio'
            ? {
                ...entry,
                command: here(entry.command),
                args: entry.args.map(here),
                env: Object.fromEntries(Object.entries(entry.env).map(([key, value]) => [key, here(value)])),
              }
            : { ...entry, ...(account && { account }) }
        return {
          id: `plugin:${plugin.name}:${name}`,
          name,
          description: '',
          enabled: true,
          timeoutMs: 30_000,
          transport,
        }
      }),
  )
}
