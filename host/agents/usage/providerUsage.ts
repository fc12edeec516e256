import type { ProviderUsageSnapshot } from '../../../renderer/contracts/records/usage/usageSnapshot.ts'
import type { HostContext } from '../../hostContext.ts'
import type { Store } from '../../store/openStore.ts'
import { planLimitsToldAt, readPlanLimits } from './planLimits.ts'

const DAY_MS = 86_400_000

/**
 * Returns what each agent has used in the last 30 days, and the limits of its plan, if the agent reports
 * them. Only for one agent if `provider` is given.
 */
export function readProviderUsage(store: Store, provider?: string): ProviderUsageSnapshot[] {
  const now = Date.now()
  return store
    .prepare(sumsByProvider)
    .all<ProviderSums>(now - 30 * DAY_MS, provider ?? null)
    .map(({ providerId, costUsd, ...tokens }) => {
      const windows = readPlanLimits(store, providerId, now)
      const toldAt = windows.length > 0 ? planLimitsToldAt(store, providerId) : undefined
      return {
        providerId,
        status: 'ok',
        windows,
        ...(tokens.total > 0 && { tokens: { ...tokens, period: '30d' } }),
        // The cost is an estimate from list prices, which agents calculate. Users with a plan pay something
        // else.
        ...(costUsd !== null && {
          cost: { currency: 'USD', amount: costUsd, period: '30d', estimated: true },
        }),
        fetchedAt: toldAt ?? now,
      }
    })
}

/** Sends the current usage of a provider to the clients, for instance after a turn. */
export function publishProviderUsage(
  { store, settings, events }: Pick<HostContext, 'store' | 'settings' | 'events'>,
  provider: string,
): void {
  if (settings.read().usage.disabledProviders.includes(provider)) return
  const [snapshot] = readProviderUsage(store, provider)
  if (snapshot) events.publish({ type: 'provider-usage', snapshot })
}

type ProviderSums = {
  providerId: string
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
  total: number
  costUsd: number | null
}

const sumOf = (path: string) => `coalesce(sum(record ->> '${path}'), 0)`
const sumsByProvider = `
  SELECT providerId, input, output, cacheRead, cacheWrite, costUsd,
    input + output + cacheRead + cacheWrite AS total
  FROM (
    SELECT record ->> 'provider' AS providerId, sum(record ->> 'costUsd') AS costUsd,
      ${sumOf('$.tokens.input')} AS input, ${sumOf('$.tokens.output')} AS output,
      ${sumOf('$.tokens.cacheRead')} AS cacheRead, ${sumOf('$.tokens.cacheWrite')} AS cacheWrite
    FROM usage_events
    WHERE kind = 'turn' AND at >= ?1 AND (?2 IS NULL OR record ->> 'provider' = ?2)
    GROUP BY providerId
  )
  ORDER BY providerId`
