import * as z from 'zod'
import { flag, text } from '../kit.ts'
import type { ProjectLocation } from '../records/projects/location.ts'
import type { PluginEntry } from '../records/extensions/plugin.ts'
import type { OverrideMap } from '../records/threads/threadConfig.ts'

/**
 * The user's choices for a plugin. Its skills and servers are enabled unless they are listed here as
 * disabled.
 */
export const InstalledPluginSchema = z.looseObject({
  version: text.default(''),
  enabled: flag.default(true),
  disabledSkillIds: z.array(text).default([]),
  disabledMcpServers: z.array(text).default([]),
  /**
   * The folders in which the user has enabled a plugin that belongs to a project. In other folders it stays
   * disabled, because another repository could have a plugin with the same name.
   */
  projectRoots: z.array(text).optional(),
})
export type InstalledPlugin = z.infer<typeof InstalledPluginSchema>

/** Maps plugin names to the user's choices. */
export type InstalledPlugins = Record<string, InstalledPlugin>

type PlacedPlugin = Pick<PluginEntry, 'name'> & Partial<Pick<PluginEntry, 'source' | 'root'>>

/**
 * Returns the user's choices for a plugin. If the project overrides whether the plugin is enabled, `enabled`
 * has the project's value.
 */
export function findInstalledPlugin(
  plugin: PlacedPlugin,
  installed: InstalledPlugins,
  projectOverrides?: OverrideMap,
): InstalledPlugin | undefined {
  const state = Object.hasOwn(installed, plugin.name) ? installed[plugin.name] : undefined
  if (plugin.source === 'project' && !state?.projectRoots?.includes(plugin.root ?? '')) return undefined
  const enabled = projectOverrides?.[plugin.name]
  return state && enabled !== undefined && enabled !== state.enabled ? { ...state, enabled } : state
}
export { findInstalledPlugin as resolvePluginState }

/** Built-in servers that control programs on Windows, which can't be reached from inside WSL. */
const SERVERS_OUTSIDE_WSL = ['chrome', 'computer-use']

export function isPluginAvailableOn(
  plugin: Pick<PluginEntry, 'quorvane'>,
  platform: string,
  location?: ProjectLocation,
): boolean {
  const { platforms, builtInMcpServerIds = [] } = plugin.quorvane
  const reachable =
    location?.kind !== 'wsl' || !builtInMcpServerIds.some((id) => SERVERS_OUTSIDE_WSL.includes(id))
  return reachable && (platforms?.includes(platform) ?? true)
}

/**
 * Whether the plugin can't be turned on or off for a single project. True if it is defined in a project
 * itself, or if it has no contents.
 */
export function isPluginOutsideProjectOverrides(
  plugin: Pick<PluginEntry, 'source' | 'skills' | 'mcpServers'>,
): boolean {
  return plugin.source === 'project' || (plugin.skills.length === 0 && plugin.mcpServers.length === 0)
}

/** Returns the skill that stands for the whole plugin: the one with the same name, or the only one. */
export function pluginCoreSkill<Skill extends { folder: string }>(plugin: {
  name: string
  skills: readonly Skill[]
}): Skill | undefined {
  return (
    plugin.skills.find((skill) => skill.folder === plugin.name) ??
    (plugin.skills.length === 1 ? plugin.skills[0] : undefined)
  )
}

export function isPluginSkillEnabled(
  plugin: Pick<PluginEntry, 'skills'>,
  state: InstalledPlugin,
  folder: string,
): boolean {
  return (
    state.enabled &&
    !state.disabledSkillIds.includes(folder) &&
    plugin.skills.some((skill) => skill.folder === folder)
  )
}

export function isPluginMcpServerEnabled(
  plugin: Pick<PluginEntry, 'mcpServers'>,
  state: InstalledPlugin,
  serverName: string,
): boolean {
  return (
    state.enabled &&
    !state.disabledMcpServers.includes(serverName) &&
    plugin.mcpServers.some((server) => server.name === serverName)
  )
}

/*
 * Functions that change the state of plugins. They return the same record if nothing changes, so that nothing
 * is sent to a host.
 */

export function withPluginInstalled(
  installed: InstalledPlugins,
  plugin: PlacedPlugin & Pick<PluginEntry, 'manifest'>,
): InstalledPlugins {
  const { name, source, root = '' } = plugin
  const version = plugin.manifest.version ?? ''
  if (findInstalledPlugin(plugin, installed)?.version === version) return installed
  const state = findInstalledPlugin({ name }, installed)
  const known = state?.projectRoots ?? []
  return {
    ...installed,
    [name]: {
      ...InstalledPluginSchema.parse({}),
      ...state,
      version,
      ...(source === 'project' && { projectRoots: known.includes(root) ? known : [...known, root] }),
    },
  }
}

/** Moves the user's choices to the new name of a plugin whose next version was renamed. */
export function withPluginRenamed(
  installed: InstalledPlugins,
  former: string,
  plugin: Pick<PluginEntry, 'name' | 'manifest'>,
): InstalledPlugins {
  const state = findInstalledPlugin({ name: former }, installed)
  if (!state) return installed
  return {
    ...withoutPlugin(installed, former),
    [plugin.name]: { ...state, version: plugin.manifest.version ?? '' },
  }
}

export function withoutPlugin(installed: InstalledPlugins, name: string): InstalledPlugins {
  if (!Object.hasOwn(installed, name)) return installed
  const { [name]: _removed, ...others } = installed
  return others
}

export function withPluginEnabled(
  installed: InstalledPlugins,
  plugin: Pick<PluginEntry, 'name'>,
  enabled: boolean,
): InstalledPlugins {
  const state = findInstalledPlugin(plugin, installed)
  return !state || state.enabled === enabled
    ? installed
    : { ...installed, [plugin.name]: { ...state, enabled } }
}

export function withPluginSkillEnabled(
  installed: InstalledPlugins,
  plugin: Pick<PluginEntry, 'name'>,
  folder: string,
  enabled: boolean,
): InstalledPlugins {
  return withListed(installed, plugin.name, 'disabledSkillIds', folder, !enabled)
}

export function withPluginMcpServerEnabled(
  installed: InstalledPlugins,
  plugin: Pick<PluginEntry, 'name'>,
  serverName: string,
  enabled: boolean,
): InstalledPlugins {
  return withListed(installed, plugin.name, 'disabledMcpServers', serverName, !enabled)
}

function withListed(
  installed: InstalledPlugins,
  name: string,
  list: 'disabledSkillIds' | 'disabledMcpServers',
  item: string,
  listed: boolean,
): InstalledPlugins {
  const state = findInstalledPlugin({ name }, installed)
  if (!state || state[list].includes(item) === listed) return installed
  const items = listed ? [...state[list], item] : state[list].filter((other) => other !== item)
  return { ...installed, [name]: { ...state, [list]: items } }
}
