import { agentRegistryClientForHost } from '../../../agents/agentRegistryClient.ts'
import { type AgentHostAdapter, createAgentHostAdapter } from './createAgentHostAdapter.ts'

/** Returns the adapter of this window's own host, with the given members replaced. */
export function testAdapter(overrides: Partial<AgentHostAdapter> = {}): AgentHostAdapter {
  const host = agentRegistryClientForHost(undefined)
  return {
    ...createAgentHostAdapter({ host, isOnline: true, machineLabel: 'Local', wslDistros: [] }),
    ...overrides,
  }
}
