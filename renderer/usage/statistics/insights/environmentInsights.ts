/*
 * Compares the user's machines: how many were active, which one leads, which ones favor different
 * providers and which one grew most. With fewer than two machines nothing is yielded. The cards
 * work from each machine's own statistics.
 */
import type { EnvironmentSummary } from '../records.ts'
import { sumBy } from '../sums.ts'
import { isNews, trendOf } from './insightRules.ts'
import type { UsageInsight } from './usageInsight.ts'

/** Insights about the user's activity on their different machines. */
export function* environmentInsights(envs: readonly EnvironmentSummary[]): Iterable<UsageInsight> {
  if (envs.length < 2) return
  // A machine without recent figures counts as inactive yesterday.
  const isActiveYesterday = ({ core }: EnvironmentSummary) => (core.recent?.yesterday.prompts ?? 0) > 0
  const activeYesterday = envs.filter(isActiveYesterday).length
  const active = envs.filter((env) => weekPrompts(env) > 0)
  // Yesterday takes precedence if two machines were active then; otherwise the card counts those
  // of the week.
  if (Math.max(activeYesterday, active.length) >= 2) {
    yield {
      id: 'insight:envs-active',
      category: 'env',
      subject: 'envs',
      priority: 81,
      ...(activeYesterday >= 2
        ? { count: activeYesterday, period: 'yesterday' }
        : { count: active.length, period: '7d' }),
    }
  }

  const total = sumBy(active, weekPrompts)
  const top = active.toSorted((a, b) => weekPrompts(b) - weekPrompts(a))[0]
  const percent = top ? Math.round((weekPrompts(top) / total) * 100) : 0
  // From 98% on, the other machines hardly matter and the card is left out. With 20 of 29 prompts
  // the leader has 69% and is shown.
  if (top && active.length >= 2 && total >= 8 && percent >= 45 && percent < 98) {
    yield {
      id: 'insight:env-top',
      category: 'env',
      subject: `env:${top.id}`,
      priority: 75,
      envLabel: top.label,
      percent,
    }
  }

  yield* specialization(envs)
  yield* surge(envs)
}

/**
 * Without recent figures, the last seven heatmap cells serve as the week, but only if they count
 * prompts; another metric gives 0.
 */
function weekPrompts({ core: { recent, promptHeatmap } }: EnvironmentSummary): number {
  if (recent) return recent.last7d.prompts
  return promptHeatmap.metric === 'prompts' ? sumBy(promptHeatmap.cells.slice(-7), ({ count }) => count) : 0
}

function* specialization(envs: readonly EnvironmentSummary[]): Iterable<UsageInsight> {
  const candidates = envs
    .flatMap(({ label, core }) => {
      const { prompts = 0, providers = [] } = core.recent?.last7d ?? {}
      const provider = providers[0]
      return provider && prompts >= 5 && provider.percent >= 45 ? [{ label, prompts, provider }] : []
    })
    .sort((a, b) => b.prompts - a.prompts)
  const [a] = candidates
  // The partner is the busiest remaining machine whose leading provider differs from that of `a`.
  // If all candidates share one provider, there is no split to report.
  const b = candidates.find(({ provider }) => provider.key !== a?.provider.key)
  if (!a || !b) return
  yield {
    id: 'insight:env-specialization',
    category: 'env',
    subject: 'env-split',
    priority: 83,
    envA: a.label,
    providerA: a.provider.label,
    envB: b.label,
    providerB: b.provider.label,
  }
}

function* surge(envs: readonly EnvironmentSummary[]): Iterable<UsageInsight> {
  const [most] = envs
    .flatMap(({ id, label: envLabel, core: { recent } }) => {
      if (!recent) return []
      const [current, previous] = [recent.last7d.prompts, recent.prev7d.prompts]
      // `isNews` ignores the direction of a change, so the first comparison is what excludes
      // declines.
      const hasRisen =
        current > previous && isNews(current, previous, { baseline: 5, difference: 4, percent: 30 })
      return hasRisen ? [{ id, envLabel, percent: trendOf(current, previous).percent }] : []
    })
    .sort((a, b) => b.percent - a.percent)
  if (!most) return
  // `id` is taken out because `risen` is spread last and would otherwise overwrite the card's own
  // id.
  const { id, ...risen } = most
  yield { id: `insight:env-surge:${id}`, category: 'env', subject: `env:${id}`, priority: 79, ...risen }
}
