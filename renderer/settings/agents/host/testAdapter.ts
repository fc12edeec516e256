import { agentRegistryClientForHost } from '../../../agents/agentRegistryClient.ts'
import { type AgentHostAdapter, createAgentHostAdapter } from './createAgentHostAdapter.ts'

/** Returns an `AgentHostAdapter` for this window's own host, in which a test can replace some members. */
export function testAdapter(overrides: Partial<AgentHostAdapter> = {}): AgentHostAdapter {
  const host = agentRegistryClientForHost(undefined)
  return {
    ...createAgentHostAdapter({ host, isOnline: true, machineLabel: 'Local', wslDistros: [] }),
    ...overrides,
  }
}
