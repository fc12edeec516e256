import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'

/** The agent that a new draft begins with: the one used last, else one that can work at once. */
export function chooseDraftAgent(
  agents: readonly AgentStatus[],
  lastKind: string | undefined,
): AgentStatus | undefined {
  return agents.find(({ kind }) => kind === lastKind) ?? agents.find(isAgentReady) ?? agents[0]
}

export const isAgentReady = ({ authState, requiredRegistryAgentId }: AgentStatus): boolean =>
  authState !== 'missing' && !requiredRegistryAgentId
