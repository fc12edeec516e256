import { agentRegistryClientForHost } from '../../../agents/agentRegistryClient.ts'
import { type AgentHostAdapter, createAgentHostAdapter } from './createAgentHostAdapter.ts'

/** This desktop's adapter, with whatever a test answers itself. */
export function testAdapter(overrides: Partial<AgentHostAdapter> = {}): AgentHostAdapter {
  const host = agentRegistryClientForHost(undefined)
  return {
    ...createAgentHostAdapter({ host, isOnline: true, machineLabel: 'Local', wslDistros: [] }),
    ...overrides,
  }
}
