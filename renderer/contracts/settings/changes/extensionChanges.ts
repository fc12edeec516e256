/*
 * Builds the changes to crews, built-in MCP switches, plugins and cross-agent options. Each
 * function reads the current settings and returns just the one top-level setting that it replaces,
 * so the caller has to merge the result into the full settings. The rules for nested data are
 * mostly left to the imported helpers. The given settings aren't modified.
 */
import type { BuiltInMcpServerId } from '../../records/extensions/builtInMcp.ts'
import type { PluginEntry } from '../../records/extensions/plugin.ts'
import type { Crew } from '../../records/threads/threadConfig.ts'
import { normalizeDisabledBuiltInMcpServers, withBuiltInMcpToolEnabled } from '../builtInMcpSwitches.ts'
import { withMembership } from '../collections.ts'
import { withCrew, withCrewLastUsedAt } from '../crewList.ts'
import {
  withoutPlugin,
  withPluginEnabled,
  withPluginInstalled,
  withPluginMcpServerEnabled,
  withPluginRenamed,
  withPluginSkillEnabled,
} from '../installedPlugins.ts'
import type { SharedSettings } from '../sharedSettings.ts'

type Change = Partial<SharedSettings>
type NamedPlugin = Pick<PluginEntry, 'name'>

export const extensionChanges = {
  // An invalid crew, or a new one when the list is full, leaves the list as it is without an
  // error.
  upsertCrew: (settings: SharedSettings, crew: Crew): Change => ({ crews: withCrew(settings.crews, crew) }),
  deleteCrew: (settings: SharedSettings, id: string): Change => ({
    crews: settings.crews.filter((crew) => crew.id !== id),
  }),
  // Doesn't touch `updatedAt`, unlike `upsertCrew`.
  setCrewFavorite: (settings: SharedSettings, id: string, favorite: boolean): Change => ({
    crews: settings.crews.map((crew) => (crew.id === id ? { ...crew, favorite } : crew)),
  }),
  setCrewLastUsedAt: (settings: SharedSettings, id: string, time: number | null): Change => ({
    crews: withCrewLastUsedAt(settings.crews, id, time),
  }),
  // Replaces the whole list of this distribution, so `crews` must include those to keep.
  setWslCrews: (settings: SharedSettings, distro: string, crews: Crew[]): Change => ({
    wslCrews: { ...settings.wslCrews, [distro]: crews },
  }),

  setBuiltInMcpServerDisabled: (
    settings: SharedSettings,
    server: BuiltInMcpServerId,
    disabled: boolean,
  ): Change => ({
    disabledBuiltInMcpServers: normalizeDisabledBuiltInMcpServers({
      ...settings.disabledBuiltInMcpServers,
      [server]: disabled,
    }),
  }),
  setBuiltInMcpToolEnabled: (
    settings: SharedSettings,
    server: BuiltInMcpServerId,
    tool: string,
    enabled: boolean,
  ): Change => ({
    disabledBuiltInMcpTools: withBuiltInMcpToolEnabled(
      settings.disabledBuiltInMcpTools,
      server,
      tool,
      enabled,
    ),
  }),

  // Also drops the disabled skills, disabled servers and project folders, so a later installation
  // starts from the defaults.
  uninstallPlugin: (settings: SharedSettings, plugin: NamedPlugin): Change => ({
    installedPlugins: withoutPlugin(settings.installedPlugins, plugin.name),
  }),
  // Without an entry under `former`, nothing changes. An existing entry under the new name is
  // overwritten.
  renamePlugin: (settings: SharedSettings, former: string, plugin: InstallablePlugin): Change => ({
    installedPlugins: withPluginRenamed(settings.installedPlugins, former, plugin),
  }),
  // Has no effect on a plugin without an entry. As only the name is passed on, the lookup skips
  // its check of project folders.
  setPluginEnabled: (settings: SharedSettings, plugin: NamedPlugin, enabled: boolean): Change => ({
    installedPlugins: withPluginEnabled(settings.installedPlugins, plugin, enabled),
  }),
  // The entry lists what is disabled: enabling "lint" removes it from `disabledSkillIds`,
  // disabling adds it.
  setPluginSkillEnabled: (
    settings: SharedSettings,
    plugin: NamedPlugin,
    skillFolder: string,
    enabled: boolean,
  ): Change => ({
    installedPlugins: withPluginSkillEnabled(settings.installedPlugins, plugin, skillFolder, enabled),
  }),
  setPluginMcpServerEnabled: (
    settings: SharedSettings,
    plugin: NamedPlugin,
    serverName: string,
    enabled: boolean,
  ): Change => ({
    installedPlugins: withPluginMcpServerEnabled(settings.installedPlugins, plugin, serverName, enabled),
  }),

  setCrossagentProviderPaused: (settings: SharedSettings, kind: string, paused: boolean): Change => ({
    crossagentPausedProviders: withMembership(settings.crossagentPausedProviders, kind, paused),
  }),
  setCrossagentHiddenModels: (settings: SharedSettings, kind: string, modelIds: string[]): Change => ({
    crossagentHiddenModels: { ...settings.crossagentHiddenModels, [kind]: modelIds },
  }),
}

export type InstallablePlugin = Parameters<typeof withPluginInstalled>[1]

/**
 * Installing the stored version again returns the same record, except for a project plugin in a
 * new folder, which gets that folder added. Another version keeps the user's switches.
 */
export function installPluginChange(settings: SharedSettings, plugin: InstallablePlugin): Change {
  return { installedPlugins: withPluginInstalled(settings.installedPlugins, plugin) }
}
