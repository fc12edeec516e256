import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../contracts/records/agents/practiceAgentKind.ts'

/**
 * Returns the agent for a new draft: the last used one, otherwise the first one that works without further
 * setup. The built-in practice agent can't do real work, so it is only chosen if there is no other, even if
 * it was used last.
 */
export function chooseDraftAgent(
  agents: readonly AgentStatus[],
  lastKind: string | undefined,
): AgentStatus | undefined {
  const real = agents.filter(({ kind }) => kind !== PRACTICE_AGENT_KIND)
  const candidates = real.length > 0 ? real : agents
  return (
    candidates.find(({ kind }) => kind === lastKind) ??
    candidates.find((agent) => isSetUp(agent) && !lacksAccount(agent)) ??
    candidates.find(isSetUp) ??
    candidates.find(({ authState }) => authState === 'missing') ??
    candidates[0]
  )
}

/**
 * Whether the agent only needs the first message. With that, the host also installs a missing adapter, which
 * connects the agent to it.
 */
const isSetUp = (agent: AgentStatus) => Boolean(agent.requiredRegistryAgentId) || isAgentReady(agent)

/**
 * Whether the agent works without an account, as OpenCode does with free models. Its user may never have set
 * it up, and prefer another agent.
 */
const lacksAccount = ({ providerMetadata }: AgentStatus) => providerMetadata?.connectedProviders?.length === 0

/**
 * Whether the agent can start immediately. An agent without models didn't answer the host, and may even be
 * another program with the same name.
 */
export const isAgentReady = ({ authState, requiredRegistryAgentId, capabilities }: AgentStatus): boolean =>
  authState !== 'missing' && !requiredRegistryAgentId && capabilities.models.length > 0
