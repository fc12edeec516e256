import type { AgentHostAdapter } from './createAgentHostAdapter.ts'

/** Refreshes the status of a profile's agent kind. Call this after creating or changing a profile. */
export async function refreshProfileKind(host: AgentHostAdapter, profileKind: string): Promise<void> {
  await host.rediscoverAgents(undefined, { agentKinds: [profileKind] })
}
