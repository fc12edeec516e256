import { agentStatusEnvironment } from '../../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { agentRegistryClientForHost } from '../agentRegistryClient.ts'
import { refreshAgentStatusOn } from '../statuses/detectAgents.ts'

/**
 * Installs the program (adapter) through which a host communicates with an agent, then refreshes the agent's
 * status.
 */
export async function installAdapter(
  agentId: string,
  status: AgentStatus,
  hostId: string | undefined,
): Promise<void> {
  const host = agentRegistryClientForHost(hostId)
  const request = { agentId, target: agentStatusEnvironment(status) }
  const { installed } = await host.callProcedure('installAcpRegistryAgent', request)
  host.recordRegistryInstalls(installed, [agentId])
  await refreshAgentStatusOn(status, hostId)
}
