import { findUsageProvider } from '../../../renderer/contracts/records/usage/usage.ts'
import type { UsageSettings } from '../../../renderer/contracts/settings/settingsGroups.ts'
import type { HostContext } from '../../hostContext.ts'
import { providersWithReset } from './planLimits.ts'
import { publishProviderUsage, readProviderUsage } from './providerUsage.ts'

const MINUTE_MS = 60_000

/**
 * Sends the usage of each provider to the clients, as often as the user wants. The usage covers the last 30
 * days, so it changes even without new turns. Returns a function that stops the updates.
 */
export function keepUsageFresh(host: Pick<HostContext, 'store' | 'settings' | 'events'>): () => void {
  const toldAt = new Map<string, number>()
  let lookedAt = Date.now()
  const timer = setInterval(() => {
    const now = Date.now()
    // Don't wait for the user's update interval here: a limit that was reset must not show as used up.
    for (const provider of providersWithReset(host.store, lookedAt, now)) publishProviderUsage(host, provider)
    lookedAt = now
    const { usage } = host.settings.read()
    if (!usage.autoRefresh) return
    for (const { providerId } of readProviderUsage(host.store)) {
      const before = toldAt.get(providerId)
      if (before !== undefined && now - before < intervalOf(providerId, usage) * MINUTE_MS) continue
      toldAt.set(providerId, now)
      if (before !== undefined) publishProviderUsage(host, providerId)
    }
  }, MINUTE_MS)
  timer.unref()
  return () => clearInterval(timer)
}

/** Returns how often to refresh a provider's usage, in minutes. */
function intervalOf(providerId: string, usage: UsageSettings): number {
  const least = findUsageProvider(providerId)?.refreshPolicy?.defaultIntervalMinutes ?? 0
  return usage.providerRefreshIntervals[providerId] ?? Math.max(usage.refreshIntervalMinutes, least)
}
