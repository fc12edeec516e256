/*
 * Turns activity statistics into news items that lead to the user's profile. The insights are
 * shuffled by a seed, those the user has hidden are left out, and the rest get a weight from their
 * priority.
 */
import { clamp } from '../../../frame/util/clamp.ts'
import { i18n } from '../../../frame/text/i18n.ts'
import { t } from '../../../frame/text/t.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import { renderInsightContent } from '../../../usage/insightContent.tsx'
import { buildUsageInsights } from '../../../usage/statistics/insights/buildUsageInsights.ts'
import type { NewsItem } from '../newsItem.ts'
import { createRandom, shuffled } from '../planner/random.ts'
import { useNewsLineStore } from '../useNewsLineStore.ts'
import type { ActivityStats } from './activityStats.ts'

/**
 * The priority that gives a weight of 1. A priority of 33 gives 33 / 55 = 0.6, the lower limit,
 * and from 110 on the weight stays at 2.
 */
const USUAL_PRIORITY = 55

export function buildInsightItems(
  seed: number,
  { core, tokens, envs }: ActivityStats,
  hidden: ReadonlySet<string>,
): NewsItem[] {
  const insights = buildUsageInsights({ core: core ?? null, tokens: tokens ?? null, envs })
  const { hideItem } = useNewsLineStore.getState()
  // Shuffles before filtering, so that with the same seed and insights, hiding one doesn't change
  // the order of the others.
  return shuffled(insights, createRandom(seed))
    .filter(({ id }) => !hidden.has(id))
    .map((insight): NewsItem => {
      const { id, category, subject, priority } = insight
      const { icon, content } = renderInsightContent(insight, {
        locale: i18n.locale,
        iconClass: 'text-warning',
      })
      return {
        id,
        kind: 'insight',
        category,
        subject,
        weight: clamp(priority / USUAL_PRIORITY, { min: 0.6, max: 2 }),
        icon,
        content,
        action: { label: t('Your profile'), onPress: openProfilePage },
        onDismiss: () => hideItem(id),
      }
    })
}

/**
 * A compact layout opens the profile as a utility page, other layouts as a section of the
 * settings.
 */
function openProfilePage(): void {
  const panels = usePanelStore.getState()
  if (isCompactLayout()) panels.openMobileUtilityPage('profile')
  else panels.openSettingsSection('profile')
}
