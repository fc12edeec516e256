import { chooseDraftAgent } from '../../../../agents/chooseDraftAgent.ts'
import { supportsPresentationMode } from '../../../../agents/choosePresentationMode.ts'
import {
  type LaunchPreferences,
  resolveAgentStartConfig,
  resolveLaunchConfig,
} from '../../../../agents/launch/resolveLaunchConfig.ts'
import { resolveAgentStatusForPresentation } from '../../../../agents/presentationStatus.ts'
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import {
  carefulPolicy,
  type ProviderCapabilities,
} from '../../../../contracts/records/agents/capabilities.ts'
import type { ProjectLocation } from '../../../../contracts/records/projects/location.ts'
import type { ThreadConfig } from '../../../../contracts/records/threads/threadConfig.ts'

type Options = LaunchPreferences & {
  agents: readonly AgentStatus[]
  disabledAgents: readonly string[]
  location: ProjectLocation
}

export type PrAskAgent = { agentKind: string; config: ThreadConfig }

/**
 * Chooses the agent that a new thread in the project would use, among those that can chat. The agent gets the
 * user's preferred model, but no permission to change anything.
 */
export function choosePrAskAgent({
  agents,
  disabledAgents,
  location,
  ...preferences
}: Options): PrAskAgent | undefined {
  const candidates = agents
    .filter((agent) => !disabledAgents.includes(agent.kind) && supportsPresentationMode(agent, 'gui'))
    .map((agent) => resolveAgentStatusForPresentation(agent, 'gui'))
    .filter(
      ({ installed, authState, capabilities }) =>
        installed && authState !== 'missing' && capabilities.models.length > 0,
    )
  const agent = chooseDraftAgent(candidates, preferences.lastDraftConfig?.agentKind)
  if (!agent) return undefined
  const start = resolveAgentStartConfig(agent, 'gui', preferences) ?? {}
  const config = resolveLaunchConfig(agent.capabilities, 'gui', readOnly(start, agent.capabilities), location)
  return config.model ? { agentKind: agent.kind, config } : undefined
}

const READ_ONLY = 'read-only'

/**
 * Removes the permissions that the user has given this agent elsewhere, because the prompt contains untrusted
 * text. Uses the policy under which the agent asks most, and the strictest modes that it offers.
 */
function readOnly(config: Partial<ThreadConfig>, capabilities: ProviderCapabilities): Partial<ThreadConfig> {
  const { approvalPolicy: _policy, sandboxMode: _sandbox, ...rest } = config
  const offers = (options: readonly { id: string }[]) => options.some(({ id }) => id === READ_ONLY)
  const isSandboxed = offers(capabilities.sandboxModes)
  const isGuarded = offers(capabilities.approvalPolicies)
  const approvalPolicy = carefulPolicy(capabilities)
  return {
    ...rest,
    browserMcp: false,
    chromeMcp: false,
    crossagentMcp: false,
    computerUse: false,
    ...(approvalPolicy && { approvalPolicy }),
    ...(isSandboxed && { sandboxMode: READ_ONLY }),
    ...(isGuarded && { approvalPolicy: READ_ONLY }),
    ...(!isSandboxed && !isGuarded && capabilities.modes.includes('plan') && { mode: 'plan' }),
  }
}
