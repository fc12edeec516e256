import {
  BUILTIN_AGENT_TOOL_TOGGLES,
  COMPUTER_USE_SCOPE,
  computerUseLaunchMode,
  usesAgentSettingsMcpConfig,
} from '../../composer/builtinAgentTools.ts'
import { useComposerBrowserKinds } from '../../composer/clientContextCapture.ts'
import { buildMcpServerToggles } from '../../composer/menus/buildMcpServerToggles.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useMcpServerLists } from '../../extensions/mcp/useMcpServerLists.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import type { DraftSelectionState } from './useDraftSelection.ts'

export type DraftTools = ReturnType<typeof useDraftTools>

/**
 * Returns the tools and MCP servers for a new thread. Agents receive them only at the start, so they are
 * selected here.
 */
export function useDraftTools(project: Project, { agent, tools, selection, patch }: DraftSelectionState) {
  const { location } = project
  const mode = selection?.presentationMode ?? 'gui'
  const browsers: readonly string[] = useComposerBrowserKinds()
  const lists = useMcpServerLists(project)
  const enabledByDefault = useHostSetting(project.remoteServerId, 'enabledMcpServers')
  const switchedOff = useHostSetting(project.remoteServerId, 'disabledBuiltInMcpServers')
  const isFixed = usesAgentSettingsMcpConfig(agent)
  const builtIn = BUILTIN_AGENT_TOOL_TOGGLES.filter(
    ({ id, getScope }) =>
      agent &&
      !switchedOff[id] &&
      getScope(agent.capabilities, mode, location) === 'launch' &&
      (id === 'crossagents' || browsers.includes(id)),
  ).map((descriptor) => ({
    descriptor,
    enabled: tools[descriptor.configKey] ?? enabledByDefault[descriptor.id] === true,
    onToggle: (isOn: boolean) => patch({ [descriptor.configKey]: isOn }),
  }))
  const computerUse = {
    visible:
      agent !== undefined &&
      !switchedOff[COMPUTER_USE_SCOPE] &&
      computerUseLaunchMode(agent.capabilities, mode, location) === 'launch',
    enabled: tools.computerUse === true,
    onToggle: (isOn: boolean) => patch({ computerUse: isOn }),
  }
  const servers = buildMcpServerToggles({
    servers: [
      ...lists.user.filter(({ id }) => !lists.project.some((own) => own.id === id)),
      ...lists.project,
    ],
    projectServers: lists.project,
    project,
    editable: !isFixed,
  })

  return {
    builtIn,
    computerUse,
    servers,
    /** Whether the agent uses the MCP servers from its own settings, so that none can be selected here. */
    isFixed,
    /**
     * Turns on a tool that the draft needs, for instance because its text mentions it. Does nothing if the
     * agent doesn't support it.
     */
    switchOn(toolId: string): void {
      const offered = [
        ...builtIn.map((tool) => ({ ...tool, id: tool.descriptor.id })),
        ...(computerUse.visible ? [{ ...computerUse, id: COMPUTER_USE_SCOPE }] : []),
        ...servers,
      ]
      const tool = offered.find(({ id }) => id === toolId)
      if (tool && !tool.enabled) tool.onToggle?.(true)
    },
  }
}
