import { listUsageProviders } from '../../../renderer/contracts/records/usage/usage.ts'
import type {
  ProviderUsageRequest,
  ProviderUsageSnapshot,
} from '../../../renderer/contracts/records/usage/usageSnapshot.ts'
import type { HostContext } from '../../hostContext.ts'
import { procedure, type Procedure } from '../../http/procedure.ts'
import { AGENTS } from '../agentTable.ts'
import { readProviderUsage } from './providerUsage.ts'
import { addTokens, totalOf } from './turnMeter.ts'
import type { TurnUsage, UsageLog } from './usageLog.ts'

export function createUsageProcedures(
  { store, settings }: Pick<HostContext, 'store' | 'settings'>,
  usage: UsageLog,
): Procedure[] {
  // `fromCache` is always false, because the host records the usage itself. If the user has just enabled a
  // provider, the request names that provider, because the changed setting may arrive after the request.
  const readUsage = ({ providerIds = [] }: ProviderUsageRequest) => ({
    snapshots: [...readProviderUsage(store), ...notOffered()].filter(({ providerId }) =>
      providerIds.length > 0
        ? providerIds.includes(providerId)
        : !settings.read().usage.disabledProviders.includes(providerId),
    ),
    fromCache: false,
  })
  return [
    procedure('getProviderUsage', readUsage),
    procedure('refreshProviderUsage', readUsage),
    procedure('appendUsageEvents', ({ events }) => usage.append(events)),
    procedure('dbGetThreadTokenUsage', ({ threadId }) => {
      const members = sumByModel(usage.turnsOf(threadId))
      return members.length > 0 ? { version: 1 as const, members } : null
    }),
  ]
}

/** Clients list providers whose agents this host can't run. Say so, instead of leaving their usage empty. */
const notOffered = (): ProviderUsageSnapshot[] =>
  listUsageProviders()
    .filter(({ id }) => !AGENTS.some(({ kind }) => kind === id))
    .map(({ id }) => ({ providerId: id, status: 'unsupported', windows: [], fetchedAt: Date.now() }))

export function sumByModel(turns: readonly TurnUsage[]) {
  const groups = new Map<string, TurnUsage[]>()
  for (const turn of turns) {
    if (!turn.tokens && !turn.costUsd) continue
    const key = JSON.stringify([turn.member, turn.provider, turn.model])
    groups.set(key, [...(groups.get(key) ?? []), turn])
  }
  // Put the thread's own agent first. The agents to which it has delegated tasks were recorded before it,
  // because they end their turns earlier.
  const leadFirst = [...groups.values()].sort(
    ([a], [b]) => Number(Boolean(a!.member)) - Number(Boolean(b!.member)),
  )
  return leadFirst.map((group) => {
    const { member = 'lead', provider, model } = group[0]!
    const tokens = sumTokens(group)
    return {
      member,
      provider,
      ...(model && { model }),
      tokens,
      total: totalOf(tokens),
      costUsd: group.reduce((sum, { costUsd = 0 }) => sum + costUsd, 0),
      pricedTotal: totalOf(sumTokens(group.filter(({ costUsd }) => costUsd !== undefined))),
    }
  })
}

function sumTokens(turns: readonly TurnUsage[]) {
  return turns.reduce((sum, { tokens }) => addTokens(sum, tokens), {
    input: 0,
    output: 0,
    cacheRead: 0,
    cacheWrite: 0,
  })
}
