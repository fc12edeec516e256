/*
 * Finds the usage limit that is closest to being reached and turns it into at most one news item.
 * `pickUsageAlert` chooses among the windows of all enabled providers, and `buildUsageItems`
 * formats the choice unless the user has hidden it.
 */
import { Gauge } from 'lucide-react'
import type { ProviderUsageSnapshot, UsageWindow } from '../../../contracts/records/usage/usageSnapshot.ts'
import { t } from '../../../frame/text/t.ts'
import { InsightUsageBar } from '../../../usage/insightContent.tsx'
import { formatTimeToReset, usageWindowLabel } from '../../../usage/usageFormat.ts'
import { USAGE_PROVIDER_ROWS } from '../../../usage/usageProviders.ts'
import { revealUsageProvider } from '../../../usage/useUsagePanelStore.ts'
import type { NewsItem } from '../newsItem.ts'
import { useNewsLineStore } from '../useNewsLineStore.ts'

/**
 * Both thresholds are percentages of a limit and include the value itself: 50 gives an alert, and
 * 80 makes it urgent.
 */
const WORTH_TELLING = 50
const URGENT = 80

export type UsageAlert = { providerId: string; label: string; window: UsageWindow }

/** Returns the agents' usage limit that is closest to being reached, if at least half of it is used. */
export function pickUsageAlert(
  snapshots: readonly ProviderUsageSnapshot[],
  disabledProviders: readonly string[],
): UsageAlert | undefined {
  // A provider contributes nothing if it has no row with a label, its snapshot isn't `ok`, or the
  // user has disabled it.
  const candidates = snapshots.flatMap(({ providerId, status, windows }): UsageAlert[] => {
    const label = USAGE_PROVIDER_ROWS.find(({ id }) => id === providerId)?.label
    if (!label || status !== 'ok' || disabledProviders.includes(providerId)) return []
    return windows
      .filter(({ usedPercent }) => usedPercent >= WORTH_TELLING)
      .map((window) => ({ providerId, label, window }))
  })
  // On a tie the earlier window stays: of 60, 85 and 85, the first 85 wins. Without candidates,
  // the result is undefined.
  return candidates.reduce<UsageAlert | undefined>(
    (most, next) => (most && most.window.usedPercent >= next.window.usedPercent ? most : next),
    undefined,
  )
}

export function buildUsageItems(
  alert: UsageAlert | undefined,
  hidden: ReadonlySet<string>,
  now: number,
): NewsItem[] {
  if (!alert) return []
  const { providerId, label, window } = alert
  const { resetsAt, usedPercent } = window
  // Contains the window too, so hiding one limit of a provider doesn't hide its others.
  const id = `usage:${providerId}:${window.id}`
  if (hidden.has(id)) return []
  // A snapshot can be older than its reset time. A time that has passed is left out, as is a
  // missing one.
  const resets = resetsAt !== undefined && resetsAt > now
  return [
    {
      id,
      kind: 'usage',
      category: 'usage',
      subject: providerId,
      urgent: usedPercent >= URGENT,
      icon: <Gauge className="text-muted" />,
      content: (
        <>
          {`${label} · ${usageWindowLabel(window)} `}
          <InsightUsageBar usedPercent={usedPercent} />{' '}
          {t('{percent}% used', { percent: Math.round(usedPercent) })}
          {resets && ` · ${t('resets in {time}', { time: formatTimeToReset(resetsAt, now) })}`}
        </>
      ),
      action: { label: t('Usage'), onPress: () => revealUsageProvider(providerId, null) },
      onDismiss: () => useNewsLineStore.getState().hideItemForSession(id),
    },
  ]
}
