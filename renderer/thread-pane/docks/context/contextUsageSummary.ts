/*
 * Turns the usage that an agent reports into the numbers and translated texts that the context
 * views show. The maximum comes from the report or else from the configured window size, and the
 * remaining tokens, percentage and labels all follow from it. Values that can't be known stay
 * undefined, and their labels have wording of their own. Nothing is stored, so the same input and
 * language give the same summary.
 */
import { resolveAgentStatusForPresentation } from '../../../agents/presentationStatus.ts'
import { parseTokenCount } from '../../../contracts/helpers/tokenCounts.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { ContextUsage } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { formatCount } from '../../../frame/text/formatCount.ts'
import { t } from '../../../frame/text/t.ts'

export type ContextUsageBreakdownEntry = NonNullable<ContextUsage['breakdown']>[number]

export type ContextUsageSummary = {
  usedTokens?: number
  maxTokens?: number
  remainingTokens?: number
  /** A whole number from 0 to 100. */
  percent?: number
  breakdown: ContextUsageBreakdownEntry[]
  usedLabel: string
  maxLabel: string
  remainingLabel: string
  percentLabel: string
  headline: string
  detail: string
}

type Input = {
  thread: Pick<Thread, 'config' | 'presentationMode' | 'sessionRef'>
  agentStatus: AgentStatus | undefined
  reportedUsage: Partial<ContextUsage> | undefined
}

/** How full the agent's context window is. */
export function contextUsageSummary({ thread, agentStatus, reportedUsage }: Input): ContextUsageSummary {
  const usedTokens = reportedUsage?.usedTokens
  // `??` keeps a reported maximum of 0 instead of falling back to the configured size. The
  // headline is then "Context of 0 tokens", without a percentage.
  const maxTokens = reportedUsage?.maxTokens ?? configuredWindowSize(thread, agentStatus)
  const areBothKnown = usedTokens !== undefined && maxTokens !== undefined
  const remainingTokens = areBothKnown ? Math.max(0, maxTokens - usedTokens) : undefined
  // 50,000 of 200,000 tokens gives 25. 250,000 of 200,000 gives 125, which is cut to 100, while
  // the remaining tokens stop at 0. A maximum of 0 is left out because the division would give
  // Infinity or NaN.
  const percent =
    areBothKnown && maxTokens > 0
      ? Math.min(100, Math.max(0, Math.round((usedTokens / maxTokens) * 100)))
      : undefined
  const [usedLabel, maxLabel] = [tokenLabel(usedTokens), tokenLabel(maxTokens)]
  // Stands in for a missing or empty breakdown, so that a known total still has a row.
  const usedEntry =
    usedTokens === undefined ? [] : [{ id: 'used', label: t('Used tokens'), tokens: usedTokens }]

  function headline(): string {
    if (percent !== undefined) return t('{percent}% of the context used', { percent })
    return maxTokens === undefined
      ? t('Context usage unknown')
      : t('Context of {max} tokens', { max: maxLabel })
  }
  function detail(): string {
    if (maxTokens !== undefined) return t('{used} of {max} tokens', { used: usedLabel, max: maxLabel })
    return usedTokens === undefined
      ? t("The agent hasn't reported any usage yet.")
      : t('{used} tokens used', { used: usedLabel })
  }

  return {
    usedTokens,
    maxTokens,
    remainingTokens,
    percent,
    breakdown: reportedUsage?.breakdown?.length ? reportedUsage.breakdown : usedEntry,
    usedLabel,
    maxLabel,
    remainingLabel: tokenLabel(remainingTokens),
    percentLabel: percent === undefined ? t('Context') : `${percent}%`,
    headline: headline(),
    detail: detail(),
  }
}

export type ContextTone = 'neutral' | 'warning' | 'danger'

/**
 * The percentage arrives already rounded, so a tone can start slightly early: 179,200 of 200,000
 * tokens is 89.6%, which becomes 90 and counts as danger.
 */
export function contextUsageTone(percent: number | undefined = 0): ContextTone {
  return percent >= 90 ? 'danger' : percent >= 70 ? 'warning' : 'neutral'
}

export function tokenLabel(tokens: number | undefined): string {
  return tokens === undefined ? '–' : formatCount(tokens)
}

/** Returns the configured context size in tokens. The settings contain it as a text, such as "200k". */
function configuredWindowSize(
  { config, presentationMode, sessionRef }: Input['thread'],
  status: AgentStatus | undefined,
) {
  const capabilities =
    status && resolveAgentStatusForPresentation(status, presentationMode, sessionRef).capabilities
  // The thread's own choice wins, then the first size listed for its model, then the agent's
  // default.
  const size =
    config.contextSize ??
    capabilities?.modelContextSizes?.[config.model]?.[0] ??
    capabilities?.defaultContextSize
  // An empty text or one that can't be parsed means an unknown window size, not 0.
  return size ? parseTokenCount(size)?.tokens : undefined
}
