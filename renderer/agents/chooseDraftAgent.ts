import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'

/** The agent that a new draft begins with: the one used last, else one that can work at once. */
export function chooseDraftAgent(
  agents: readonly AgentStatus[],
  lastKind: string | undefined,
): AgentStatus | undefined {
  return agents.find(({ kind }) => kind === lastKind) ?? agents.find(isAgentReady) ?? agents[0]
}

/** One that could not be asked has no models. Its name may even be that of another program. */
export const isAgentReady = ({ authState, requiredRegistryAgentId, capabilities }: AgentStatus): boolean =>
  authState !== 'missing' && !requiredRegistryAgentId && capabilities.models.length > 0
