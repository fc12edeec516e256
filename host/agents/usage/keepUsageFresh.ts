import { findUsageProvider } from '../../../renderer/contracts/records/usage/usage.ts'
import type { UsageSettings } from '../../../renderer/contracts/settings/settingsGroups.ts'
import type { HostContext } from '../../hostContext.ts'
import { providersWithReset } from './planLimits.ts'
import { publishProviderUsage, readProviderUsage } from './providerUsage.ts'

const MINUTE_MS = 60_000

/**
 * Tells clients each provider's usage again, as often as the user wants: turns leave the last 30 days without anything
 * happening. Returns the end of that.
 */
export function keepUsageFresh(host: Pick<HostContext, 'store' | 'settings' | 'events'>): () => void {
  const toldAt = new Map<string, number>()
  let lookedAt = Date.now()
  const timer = setInterval(() => {
    const now = Date.now()
    // However seldom the user wants news: a limit that is free again must not go on as used up.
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

/** In minutes. */
function intervalOf(providerId: string, usage: UsageSettings): number {
  const least = findUsageProvider(providerId)?.refreshPolicy?.defaultIntervalMinutes ?? 0
  return usage.providerRefreshIntervals[providerId] ?? Math.max(usage.refreshIntervalMinutes, least)
}
