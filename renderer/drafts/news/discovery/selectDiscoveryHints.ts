/*
 * Decides which features to recommend and in what order. `recentFeatureChanges` first reduces the
 * releases to one change per feature, and `selectDiscoveryHints` uses that map both to move hints
 * forward and to attach the change that replaces their usual text. Time and randomness are passed
 * in, so equal input gives equal output.
 */
import { type FeatureUsageKey, isFeatureUsageKey } from '../../../frame/telemetry/featureUsageKeys.ts'
import { type ChangelogRelease, compareVersions } from '../../../shell/news/changelog.ts'
import { shuffled } from '../planner/random.ts'
import type { DiscoveryHistory } from '../useNewsLineStore.ts'
import type { DiscoveryHint } from './discoveryCatalog.tsx'
import type { DiscoveryContext } from './useDiscoveryContext.ts'

const DAY_MS = 86_400_000
const RECENT_MS = 30 * DAY_MS
const REST_MS = 7 * DAY_MS
const MOST_SHOWINGS = 3

export type FeatureChange = { version: string; change: ChangelogRelease['changes'][number] }
export type SelectedHint = { hint: DiscoveryHint; recentChange?: FeatureChange | undefined }

/** Returns the latest change of each feature from the releases of the last month. */
export function recentFeatureChanges(
  releases: readonly ChangelogRelease[],
  appVersion: string,
  now: number,
): Map<FeatureUsageKey, FeatureChange> {
  const recent = releases
    .filter(({ version, date }) => {
      // A future date gives a negative age and an unreadable one gives NaN; both fail the checks
      // below, so the release is dropped.
      const age = now - Date.parse(date)
      return compareVersions(version, appVersion) <= 0 && age >= 0 && age <= RECENT_MS
    })
    .toSorted((a, b) => compareVersions(b.version, a.version))
  const changes = new Map<FeatureUsageKey, FeatureChange>()
  for (const { version, changes: all } of recent) {
    for (const change of all) {
      const { feature } = change
      // Releases run from newest to oldest, so the first change found wins: if 1.3 and 1.2 both
      // changed `skills`, the one from 1.3 stays.
      if (feature && isFeatureUsageKey(feature) && !changes.has(feature)) {
        changes.set(feature, { version, change })
      }
    }
  }
  return changes
}

/**
 * Selects features that the user hasn't tried, with recently changed ones first. Each is shown at most three
 * times, a week apart.
 */
export function selectDiscoveryHints(options: {
  catalog: readonly DiscoveryHint[]
  context: DiscoveryContext
  history: DiscoveryHistory
  hidden: ReadonlySet<string>
  recentChanges: ReadonlyMap<FeatureUsageKey, FeatureChange>
  now: number
  random: () => number
}): SelectedHint[] {
  const { catalog, context, history, hidden, recentChanges, now, random } = options
  const eligible = catalog.filter((hint) => {
    // A hint without history gets `-Infinity`, which makes its rest time infinite and lets it
    // pass.
    const { count = 0, lastShownAt = -Infinity } = history[hint.id] ?? {}
    const isRested = count < MOST_SHOWINGS && now - lastShownAt >= REST_MS
    const isOpen = !hidden.has(`discover:${hint.id}`) && !hint.isUsed(context)
    return isRested && isOpen && (hint.isRelevant?.(context) ?? true)
  })
  const hasNews = ({ id }: DiscoveryHint) => recentChanges.has(id)
  // Only hints without news are shuffled; those with news keep the catalog's order.
  const others = shuffled(
    eligible.filter((hint) => !hasNews(hint)),
    random,
  )
  return [...eligible.filter(hasNews), ...others].map((hint) => ({
    hint,
    recentChange: recentChanges.get(hint.id),
  }))
}
