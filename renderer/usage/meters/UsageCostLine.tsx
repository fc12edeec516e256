/*
 * Two small text rows for what an account has spent and what credit it has. Both take their
 * figures from the usage data, format them through the shared usage helpers and keep no state.
 */
import type { ProviderUsageSnapshot, UsageCredits } from '../../contracts/records/usage/usageSnapshot.ts'
import { t } from '../../frame/text/t.ts'
import { creditsLabel, formatCompactNumber, formatUsageCredits, formatUsageMoney } from '../usageFormat.ts'

export function UsageCostLine(props: { snapshot: ProviderUsageSnapshot; className?: string }) {
  const { snapshot, className = 'text-xs text-muted' } = props
  // The default covers a snapshot without tokens, so `total` is then undefined instead of the
  // destructuring throwing.
  const { cost, tokens: { total } = {} } = snapshot
  if (!cost) return null
  const { amount, currency, estimated, period } = cost
  const money = formatUsageMoney(amount, currency)
  // The separator is part of the string, so both templates below can put it straight after the
  // money. A total of 0 or none leaves no stray dot.
  const tokens = total ? ` · ${t('{tokens} tokens', { tokens: formatCompactNumber(total) })}` : ''
  return (
    <p className={`truncate tabular-nums ${className}`}>
      {estimated
        ? t('About {money}{tokens} · {period}', { money, tokens, period })
        : `${money}${tokens} · ${period}`}
    </p>
  )
}

export function UsageCreditsRow(props: { credits: UsageCredits; showSeparator: boolean }) {
  const { credits, showSeparator } = props
  return (
    <p
      className={`flex justify-between gap-3 text-xs tabular-nums ${showSeparator ? 'mt-3 border-t border-separator pt-3' : ''}`}
    >
      <span className="truncate text-muted">{creditsLabel(credits)}</span>
      <span className="shrink-0">{credits.unlimited ? t('Unlimited') : formatUsageCredits(credits)}</span>
    </p>
  )
}
