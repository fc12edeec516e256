/*
 * Decides whether an agent gets each of the app's tools at launch, and holds the icons and texts
 * that represent them. The decision combines the agent's capabilities, the presentation mode and
 * the project's location. `scopeOf` builds the basic rule for one server id, and `desktopScopeOf`
 * puts a WSL check in front of it. Computer use shares the descriptor type and the desktop rule,
 * but is kept apart from the list of toggles.
 */
import { AppWindow, Globe, type LucideIcon, MousePointerClick, Network } from 'lucide-react'
import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import {
  type ProviderCapabilities,
  resolveMcpScopeForMode,
} from '../contracts/records/agents/capabilities.ts'
import type { BuiltInMcpServerId } from '../contracts/records/extensions/builtInMcp.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import type { PresentationMode } from '../contracts/records/threads/threadConfig.ts'
import { type Message, msg } from '../frame/text/t.ts'

/* The app's own tools that a thread can get when it is launched. */

export type BuiltinToolDescriptor = {
  icon: LucideIcon
  label: Message
  enabledTitle: Message
  disableLabel: Message
}
export type BuiltinToolConfigKey = 'browserMcp' | 'crossagentMcp' | 'chromeMcp' | 'computerUse'

/**
 * Gives 'launch' if the agent gets the tool, otherwise 'none'. Without a location, a rule can't
 * tell that the project is in WSL and treats it as outside.
 */
type ScopeRule = (
  capabilities: Pick<ProviderCapabilities, 'mcpScope' | 'builtInMcpServers'>,
  mode: PresentationMode,
  location?: ProjectLocation,
) => 'launch' | 'none'

export type BuiltinAgentToolToggle = BuiltinToolDescriptor & {
  id: 'browser' | 'crossagents' | 'chrome'
  configKey: Exclude<BuiltinToolConfigKey, 'computerUse'>
  /**
   * Looks at the location only. `getScope` also considers the agent and the mode, so an available
   * tool can still have the scope 'none'.
   */
  isAvailable: (location?: ProjectLocation) => boolean
  getScope: ScopeRule
}

const isOutsideWsl = (location?: ProjectLocation) => location?.kind !== 'wsl'
/**
 * Only a server list that lacks the id rules the tool out. If the agent reports no list at all,
 * `includes` isn't called and the result depends on the mode's MCP scope alone.
 */
const scopeOf =
  (serverId: BuiltInMcpServerId): ScopeRule =>
  ({ mcpScope, builtInMcpServers }, mode) =>
    builtInMcpServers?.includes(serverId) === false || resolveMcpScopeForMode(mcpScope, mode) === 'none'
      ? 'none'
      : 'launch'

/**
 * Returns the rule that decides whether an agent gets a tool for the user's desktop. An agent inside WSL
 * doesn't, because it can't reach the desktop.
 */
const desktopScopeOf =
  (serverId: BuiltInMcpServerId): ScopeRule =>
  (capabilities, mode, location) =>
    isOutsideWsl(location) ? scopeOf(serverId)(capabilities, mode) : 'none'

export const BUILTIN_AGENT_TOOL_TOGGLES: readonly BuiltinAgentToolToggle[] = [
  {
    id: 'browser',
    configKey: 'browserMcp',
    icon: Globe,
    label: msg('Browser'),
    enabledTitle: msg('The agent can use the built-in browser'),
    disableLabel: msg('Turn off the browser'),
    isAvailable: () => true,
    getScope: scopeOf('browser'),
  },
  {
    id: 'crossagents',
    configKey: 'crossagentMcp',
    icon: Network,
    label: msg('Crossagents'),
    enabledTitle: msg('The agent can delegate tasks to other agents'),
    disableLabel: msg('Turn off crossagents'),
    isAvailable: () => true,
    getScope: scopeOf('crossagents'),
  },
  {
    id: 'chrome',
    configKey: 'chromeMcp',
    icon: AppWindow,
    label: msg('Chrome'),
    enabledTitle: msg('The agent can use your Chrome'),
    disableLabel: msg('Turn off Chrome'),
    isAvailable: isOutsideWsl,
    getScope: desktopScopeOf('chrome'),
  },
]

export const COMPUTER_USE_SCOPE = 'computer-use'
/**
 * Takes the same arguments as `getScope` of a toggle. For a WSL project it gives 'none' whatever
 * the capabilities are.
 */
export const computerUseLaunchMode = desktopScopeOf(COMPUTER_USE_SCOPE)

export const COMPUTER_USE_DESCRIPTOR: BuiltinToolDescriptor = {
  icon: MousePointerClick,
  label: msg('Computer use'),
  enabledTitle: msg('The agent can see and control this computer'),
  disableLabel: msg('Turn off computer use'),
}

/**
 * Whether the agent reads its MCP servers from its own settings. They can't be enabled for a single thread
 * then.
 */
export function usesAgentSettingsMcpConfig(status: Pick<AgentStatus, 'capabilities'> | undefined): boolean {
  // While the status is still undefined, the result is false.
  return status?.capabilities.mcpConfigSource === 'agentSettings'
}
