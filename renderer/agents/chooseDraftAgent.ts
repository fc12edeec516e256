import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../contracts/records/agents/practiceAgentKind.ts'

/**
 * The agent that a new draft begins with: the one used last, else the one that is closest to work. The practice agent has no
 * model, so it is chosen only where there is no other, even if it was used last.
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
    // Its adapter is installed with the first message, and a sign-in is offered beside it.
    candidates.find(({ requiredRegistryAgentId }) => requiredRegistryAgentId) ??
    candidates.find(({ authState }) => authState === 'missing') ??
    candidates[0]
  )
}

/** One that could not be asked has no models. Its name may even be that of another program. */
export const isAgentReady = ({ authState, requiredRegistryAgentId, capabilities }: AgentStatus): boolean =>
  authState !== 'missing' && !requiredRegistryAgentId && capabilities.models.length > 0
