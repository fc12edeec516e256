import { useMemo } from 'react'
import type { PluginMention } from '../../composer/input/mentions/buildMentionResults.ts'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { SkillEntry } from '../../contracts/records/extensions/skill.ts'
import {
  isPluginAvailableOn,
  isPluginSkillEnabled,
  pluginCoreSkill,
  resolvePluginState,
} from '../../contracts/settings/installedPlugins.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { currentPlatform } from '../../runtime/values/platform.ts'
import { useLocalizedPlugins } from '../plugins/useLocalizedPlugins.ts'
import { skillToSlashCommand } from './skillToSlashCommand.ts'
import { type SkillScanRequest, useSkillScan } from './useSkillScan.ts'

type SkillRequest = Omit<SkillScanRequest, 'wslDistro'>

/** Returns an agent's skills as commands for the composer, and the skills that are turned off. */
export function useSkillCommands(request: SkillRequest): {
  commands: SlashCommandEntry[]
  switchedOff: readonly SkillEntry[]
  resolved: boolean
} {
  const { value: scan, isLoading, error } = useSkillScan(request)
  const plugins = useLocalizedPlugins(request.projectLocation)
  const commands = useMemo(() => {
    const style = scan?.invocation
    if (!style) return []
    return scan.skills
      .filter(({ id }) => scan.effectiveSkillIds.includes(id))
      .map((skill) => skillToSlashCommand(skill, style, plugins))
  }, [scan, plugins])
  const switchedOff = useMemo(() => {
    const offered = scan?.skills.filter(({ id }) => scan.effectiveSkillIds.includes(id)) ?? []
    const isOffered = ({ name }: SkillEntry) => offered.some((skill) => skill.name === name)
    return scan?.skills.filter((skill) => !skill.enabled && !isOffered(skill)) ?? []
  }, [scan])
  return { commands, switchedOff, resolved: !isLoading && (scan !== undefined || error !== undefined) }
}

/** Returns the plugins that the user can mention in a prompt. Mentioning a plugin runs its core skill. */
export function usePluginSkillCommands(request: SkillRequest): PluginMention[] {
  const { value: scan } = useSkillScan(request)
  const { projectLocation, pluginOverrides } = request
  const plugins = useLocalizedPlugins(projectLocation)
  const hostId = projectLocation?.remoteServerId
  const installed = useHostSetting(hostId, 'installedPlugins')
  const disabledServers = useHostSetting(hostId, 'disabledBuiltInMcpServers')
  return useMemo(() => {
    const style = scan?.invocation
    if (!style) return []
    return plugins.flatMap(({ plugin, name }) => {
      const { builtInMcpServerIds = [] } = plugin.quorvane
      const { keywords = [] } = plugin.manifest
      const state = resolvePluginState(plugin, installed, pluginOverrides)
      const core = pluginCoreSkill(plugin)
      if (!state || !core || !isPluginSkillEnabled(plugin, state, core.folder)) return []
      if (!isPluginAvailableOn(plugin, currentPlatform() ?? '', projectLocation)) return []
      if (builtInMcpServerIds.some((id) => disabledServers[id])) return []
      const skill = scan.skills.find(
        ({ pluginId, folderName, enabled, valid }) =>
          pluginId === plugin.name && folderName === core.folder && enabled && valid,
      )
      if (!skill) return []
      return {
        id: plugin.name,
        name,
        ...(keywords.length > 0 && { searchAliases: keywords }),
        command: {
          ...skillToSlashCommand(skill, style, plugins),
          pluginId: plugin.name,
          pluginName: name,
        },
        ...(builtInMcpServerIds.length > 0 && { enablesMcpServerIds: builtInMcpServerIds }),
      }
    })
  }, [scan, plugins, installed, disabledServers, projectLocation, pluginOverrides])
}
