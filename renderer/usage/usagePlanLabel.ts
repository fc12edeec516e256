import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import type { ProviderUsageSnapshot } from '../contracts/records/usage/usageSnapshot.ts'

type Account = Pick<NonNullable<AgentStatus['providerMetadata']>, 'authenticatedAs'>

/**
 * Returns the account's plan. Undefined if the agent uses a different account than the one whose usage was
 * read.
 */
export function usagePlanLabel(
  account: Account | undefined,
  snapshot: ProviderUsageSnapshot | undefined,
): string | undefined {
  if (snapshot?.status !== 'ok') return undefined
  const nameOf = (identity: string | undefined) => identity?.trim().toLowerCase()
  const [agent, usage] = [nameOf(account?.authenticatedAs), nameOf(snapshot.authenticatedAs)]
  return agent && usage && agent !== usage ? undefined : snapshot.plan?.trim() || undefined
}
