import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import type { ProviderUsageSnapshot } from '../contracts/records/usage/usageSnapshot.ts'

type Account = Pick<NonNullable<AgentStatus['providerMetadata']>, 'authenticatedAs'>

/** Returns the current plan, unless the usage belongs to a different account than the agent. */
export function usagePlanLabel(
  account: Account | undefined,
  snapshot: ProviderUsageSnapshot | undefined,
): string | undefined {
  if (snapshot?.status !== 'ok') return undefined
  const nameOf = (identity: string | undefined) => identity?.trim().toLowerCase()
  const [agent, usage] = [nameOf(account?.authenticatedAs), nameOf(snapshot.authenticatedAs)]
  return agent && usage && agent !== usage ? undefined : snapshot.plan?.trim() || undefined
}
