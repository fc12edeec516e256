import type { AgentHostAdapter } from './createAgentHostAdapter.ts'

/** After a profile was made or changed: resolves when its status shows that. */
export async function refreshProfileKind(host: AgentHostAdapter, profileKind: string): Promise<void> {
  await host.rediscoverAgents(undefined, { agentKinds: [profileKind] })
}
