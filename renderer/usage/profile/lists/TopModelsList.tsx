/*
 * Shows model shares by tokens if that metric is chosen and token statistics with at least one
 * model are available, and otherwise the shares by prompts from `coreModels`. Renders nothing once
 * loading is over and the chosen list is empty.
 */
import type { ShareEntry } from '../../../contracts/records/usage/profile.ts'
import { t } from '../../../frame/text/t.ts'
import { formatTokenCount } from '../../statistics/formatters.ts'
import type { TokenStats } from '../../statistics/records.ts'
import type { StatsMetric } from '../activity/ProfileHeadlineCard.tsx'
import { ShareBarList } from './ShareBarList.tsx'

type Props = {
  tokens: TokenStats | undefined
  coreModels: readonly ShareEntry[]
  tokensLoading: boolean
  metric: StatsMetric
}

/**
 * Sizes the placeholder like the known list: 2 entries give 2 rows and 9 give 4. An empty list
 * also gives 4, because `||` replaces the 0.
 */
export const loadingRowsFor = (known: readonly unknown[]): number => Math.min(4, known.length || 4)

export function TopModelsList({ tokens, coreModels, tokensLoading, metric }: Props) {
  const byTokens = metric === 'tokens' && tokens?.available && tokens.models.length > 0
  const entries = byTokens ? tokens.models : coreModels
  // Token statistics from an earlier load keep this false during a reload.
  const loading = tokensLoading && !tokens
  if (!loading && entries.length === 0) return null
  return (
    <ShareBarList
      title={t('Models')}
      caption={byTokens ? t('by tokens') : t('by prompts')}
      entries={entries}
      loading={loading}
      loadingRows={loadingRowsFor(coreModels)}
      formatValue={byTokens ? formatTokenCount : undefined}
      footer={
        byTokens &&
        tokens.providers.length > 0 && (
          <p className="text-xs text-muted">
            {t('Token counts from {providers}', {
              providers: tokens.providers.map(({ label }) => label).join(', '),
            })}
          </p>
        )
      }
    />
  )
}
