/*
 * Decides from a plugin's record and its saved state whether its core skill can be used right
 * away.
 */
import type { PluginEntry } from '../../../contracts/records/extensions/plugin.ts'
import {
  type InstalledPlugin,
  isPluginAvailableOn,
  isPluginMcpServerEnabled,
  isPluginSkillEnabled,
  pluginCoreSkill,
} from '../../../contracts/settings/installedPlugins.ts'

/** Whether everything that the plugin's core skill needs is available and enabled. */
export function isPluginReadyToTry(
  plugin: PluginEntry,
  hostPlatform: string,
  state: InstalledPlugin | undefined,
  disabledServers: Readonly<Record<string, boolean | undefined>>,
): boolean {
  // A plugin without a core skill is never ready. Having no servers is no obstacle, since every is
  // true for an empty list, and a built-in server missing from disabledServers counts as enabled.
  const core = pluginCoreSkill(plugin)
  return (
    state !== undefined &&
    core !== undefined &&
    isPluginAvailableOn(plugin, hostPlatform) &&
    isPluginSkillEnabled(plugin, state, core.folder) &&
    plugin.mcpServers.every(({ name }) => isPluginMcpServerEnabled(plugin, state, name)) &&
    !plugin.quorvane.builtInMcpServerIds?.some((id) => disabledServers[id])
  )
}
