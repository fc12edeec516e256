/*
 * Turns the selected discovery hints into items for the news line. The visit supplies the time,
 * the history and the seed, so selection works from the values of that visit, not from a clock
 * read here. The callbacks write back to the news line store, which records showings and hidden
 * items.
 */
import { t } from '../../../frame/text/t.ts'
import type { ChangelogRelease } from '../../../shell/news/changelog.ts'
import type { NewsItem } from '../newsItem.ts'
import type { NewsLineVisit } from '../newsVisits.ts'
import { createRandom } from '../planner/random.ts'
import { useNewsLineStore } from '../useNewsLineStore.ts'
import { DISCOVERY_CATALOG } from './discoveryCatalog.tsx'
import { recentFeatureChanges, selectDiscoveryHints } from './selectDiscoveryHints.ts'
import type { DiscoveryContext } from './useDiscoveryContext.ts'

/**
 * Mixed into the visit's seed. The tips mix in another constant, so one seed doesn't give both
 * lists the same sequence.
 */
const SEED = 0x27d4eb2f

export function buildDiscoveryItems(options: {
  visit: NewsLineVisit
  context: DiscoveryContext
  hidden: ReadonlySet<string>
  releases: readonly ChangelogRelease[]
  appVersion: string
}): NewsItem[] {
  const { visit, context, hidden, releases, appVersion } = options
  const { startedAt: now, discoveryHistory: history, seed } = visit
  const { hideItem, markDiscoveryShown } = useNewsLineStore.getState()
  const recentChanges = recentFeatureChanges(releases, appVersion, now)
  const random = createRandom(seed ^ SEED)
  return selectDiscoveryHints({
    catalog: DISCOVERY_CATALOG,
    context,
    history,
    hidden,
    recentChanges,
    now,
    random,
  }).map(({ hint, recentChange }) => {
    // The prefix has to match the one that `selectDiscoveryHints` looks up in `hidden`, or
    // dismissed hints would return.
    const id = `discover:${hint.id}`
    const Icon = hint.icon
    return {
      id,
      kind: 'discovery',
      category: 'discovery',
      subject: hint.id,
      weight: recentChange ? 1.6 : 1,
      icon: <Icon />,
      content: recentChange
        ? t('New in {version}: {change}', {
            version: recentChange.version,
            change: recentChange.change.headline?.trim() || recentChange.change.text,
          })
        : t(hint.pitch),
      action: {
        label: t(hint.action),
        // Following the hint hides it too, whether or not the user goes on to use the feature.
        onPress() {
          hideItem(id)
          hint.open()
        },
      },
      onShown: () => markDiscoveryShown(hint.id),
      onDismiss: () => hideItem(id),
    }
  })
}
