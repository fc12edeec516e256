import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../contracts/records/agents/practiceAgentKind.ts'

/**
 * Returns the agent for a new draft: the last used one, otherwise the one that needs the least setup. The
 * built-in practice agent can't do real work, so it is only chosen if there is no other, even if it was used
 * last.
 */
export function chooseDraftAgent(
  agents: readonly AgentStatus[],
  lastKind: string | undefined,
): AgentStatus | undefined {
  const real = agents.filter(({ kind }) => kind !== PRACTICE_AGENT_KIND)
  const candidates = real.length > 0 ? real : agents
  return (
    candidates.find(({ kind }) => kind === lastKind) ??
    candidates.find(isAgentReady) ??
    // An installed agent that only lacks its adapter, which connects it to the host, needs little setup: the
    // adapter is installed with the first message, and the composer offers a sign-in if necessary.
    candidates.find(({ requiredRegistryAgentId }) => requiredRegistryAgentId) ??
    candidates.find(({ authState }) => authState === 'missing') ??
    candidates[0]
  )
}

/**
 * Whether the agent can start immediately. An agent without models didn't answer the host, and may even be
 * another program with the same name.
 */
export const isAgentReady = ({ authState, requiredRegistryAgentId, capabilities }: AgentStatus): boolean =>
  authState !== 'missing' && !requiredRegistryAgentId && capabilities.models.length > 0
