/*
 * Subscribes to the stores and settings on which the line of news depends and hands their values
 * to one builder for each kind of news. The results stay separate lists, so this code doesn't
 * decide in which order items of different kinds appear. Everything is computed in one memo, which
 * runs again if one of its inputs changes. The highlights are returned beside the lists, because
 * the changelog items are built from the same value.
 */
import { useEffect, useMemo } from 'react'
import { useTextMemo } from '../../frame/text/memo.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { devicePlatform } from '../../runtime/bridge.ts'
import { useKeybindingStore } from '../../shell/keys/useKeybindingStore.ts'
import { getAppVersion, useWhatsNewStore } from '../../shell/news/useWhatsNewStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useProviderUsageStore } from '../../usage/snapshots/useProviderUsageStore.ts'
import { buildInsightItems } from './activity/insightItems.tsx'
import { buildUsageItems, pickUsageAlert } from './activity/usageAlertItems.tsx'
import { useActivityStats } from './activity/useActivityStats.ts'
import { buildChangelogItems } from './changelog/changelogItems.tsx'
import { buildChangelogHighlights, type ChangelogHighlight } from './changelog/highlights.ts'
import { buildDiscoveryItems } from './discovery/discoveryItems.tsx'
import { buildTipItems } from './discovery/tipItems.tsx'
import { useDiscoveryContext } from './discovery/useDiscoveryContext.ts'
import { buildAnnouncementItems } from './feed/announcementItems.tsx'
import { useNewsFeedStore } from './feed/useNewsFeedStore.ts'
import type { NewsSources } from './newsItem.ts'
import type { NewsLineVisit } from './newsVisits.ts'
import { buildPromotionItems } from './promotionItems.tsx'
import { useNewsLineStore } from './useNewsLineStore.ts'

/**
 * Returns all items that can be shown now. An item disappears immediately if the user hides it or uses its
 * feature, but doesn't expire while the line of news is shown.
 */
export function useNewsSources(visit: NewsLineVisit): {
  sources: NewsSources
  highlights: readonly ChangelogHighlight[]
} {
  // The start of the visit stands in for the current time. Reading the clock here would let items
  // expire midway and would give the memo below a new input at each render.
  const { seed, startedAt: now } = visit
  const stats = useActivityStats()
  const context = useDiscoveryContext(stats.core)
  const hiddenIds = useNewsLineStore((state) => state.hiddenIds)
  const sessionHiddenIds = useNewsLineStore((state) => state.sessionHiddenIds)
  // Merges both lists, so the builders don't need to tell apart what is hidden forever and what
  // for the session. The set is memoized because it's an input of the memo below: a new set at
  // each render would rebuild all sources.
  const hidden = useMemo(() => new Set([...hiddenIds, ...sessionHiddenIds]), [hiddenIds, sessionHiddenIds])
  const releases = useWhatsNewStore((state) => state.releases)
  const feed = useNewsFeedStore((state) => state.feed)
  const hasPanes = useAppStore(({ view }) => view.kind === 'thread')
  const bindings = useKeybindingStore((state) => state.keybindings)
  const hasActivity = useSharedSettingsStore((settings) => settings.newsLineActivity)
  const dismissed = useSharedSettingsStore((settings) => settings.dismissedPromotions)
  const disabledProviders = useSharedSettingsStore((settings) => settings.usage.disabledProviders)
  const snapshots = useProviderUsageStore((state) => state.snapshots)
  // Asks for the feed once after mounting. A new feed arrives through the subscription above.
  // `void` drops the return value, since an effect may return nothing but a cleanup function.
  useEffect(() => void useNewsFeedStore.getState().refresh(), [])

  return useTextMemo(() => {
    const appVersion = getAppVersion()
    const highlights = buildChangelogHighlights(releases, appVersion)
    // If activity news is turned off, no alert is picked here, and the insights below stay empty.
    const alert = hasActivity ? pickUsageAlert(Object.values(snapshots), disabledProviders) : undefined
    // Promotions don't receive `hidden`. They have their own list of dismissals in the shared
    // settings.
    const sources: NewsSources = {
      usage: buildUsageItems(alert, hidden, now),
      insights: hasActivity ? buildInsightItems(seed, stats, hidden) : [],
      announcements: buildAnnouncementItems({ feed, context, hidden, appVersion, now }),
      discovery: buildDiscoveryItems({ visit, context, hidden, releases, appVersion }),
      changelog: buildChangelogItems(highlights, visit, hidden),
      tips: buildTipItems(seed, hidden, bindings, devicePlatform(), hasPanes),
      promotions: buildPromotionItems(dismissed),
    }
    return { sources, highlights }
  }, [
    visit,
    seed,
    now,
    stats,
    context,
    hidden,
    releases,
    feed,
    bindings,
    hasPanes,
    hasActivity,
    dismissed,
    disabledProviders,
    snapshots,
  ])
}
