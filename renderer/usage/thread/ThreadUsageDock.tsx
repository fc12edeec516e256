/*
 * Renders the collapsible usage section of a thread from data that `useThreadUsageDockData` has
 * already prepared. The collapsed summary shows rings when the account has limits, and otherwise
 * one short text chosen from cost, credits and tokens. The expanded body lists the limits, the
 * credits, and then the token, cost and remote status lines. The component keeps no state of its
 * own.
 */
import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import { pickUsageRings } from '../../contracts/records/usage/usageRings.ts'
import { t } from '../../frame/text/t.ts'
import { CollapsibleDock } from '../../files/docks/CollapsibleDock.tsx'
import { ProviderUsageCircle } from '../meters/ProviderUsageCircle.tsx'
import { UsageCostLine, UsageCreditsRow } from '../meters/UsageCostLine.tsx'
import { UsageWindowBars } from '../meters/UsageWindowBars.tsx'
import { RemoteUsageStatus } from '../reads/RemoteUsageStatus.tsx'
import {
  formatCompactNumber,
  formatUsageCredits,
  formatUsageMoney,
  formatUsageWindowValue,
  usageToneColor,
  usageWindowLabel,
} from '../usageFormat.ts'
import type { ThreadUsageDockData } from './useThreadUsage.ts'

/** Shows the usage of the account behind a thread's agent. */
export function ThreadUsageDock({ usage }: { usage: ThreadUsageDockData }) {
  const { providerId, label, reported, view, hasWindows, credits, showCost } = usage
  const tokens = reported.tokens?.total
  // The token line gives way to the cost line, except when the count is 0. With costs shown, 1200
  // tokens give no separate line, but 0 tokens do. An unreported count is undefined and gives none
  // either.
  const hasTokenLine = tokens !== undefined && (!showCost || tokens === 0)
  return (
    <CollapsibleDock
      icon={<AgentProviderIcon kind={providerId} tone="active" fallbackLabel={label} />}
      title={t('Usage')}
      summary={
        hasWindows ? (
          <RingSummary usage={usage} />
        ) : (
          <span className="truncate text-muted tabular-nums">{summaryText(usage)}</span>
        )
      }
    >
      <div className="flex flex-col gap-2 text-xs">
        <p className="flex justify-between gap-3">
          <span className="truncate">{label}</span>
          <span className="shrink-0 text-muted">{reported.plan}</span>
        </p>
        {hasWindows && <UsageWindowBars windows={reported.windows} />}
        {credits && <UsageCreditsRow credits={credits} showSeparator={hasWindows} />}
        {(hasTokenLine || showCost || view) && (
          <div
            className={`space-y-1 text-muted empty:hidden ${hasWindows || credits ? 'border-t border-separator pt-2' : ''}`}
          >
            {hasTokenLine && (
              <p className="tabular-nums">
                {[tokensText(tokens), reported.tokens?.period].filter(Boolean).join(' · ')}
              </p>
            )}
            {showCost && <UsageCostLine snapshot={reported} />}
            {view && <RemoteUsageStatus view={view} />}
          </div>
        )}
      </div>
    </CollapsibleDock>
  )
}

/**
 * Shared by the body and the summary, so both shorten a count alike: 1,500,000 becomes 1.5M.
 */
const tokensText = (count: number) => t('{tokens} tokens', { tokens: formatCompactNumber(count) })

/**
 * Shows figures for at most two limits, while the tooltip and the screen reader text cover all of
 * them. The visible figures are hidden from screen readers, which would otherwise read them twice.
 */
function RingSummary({ usage }: { usage: ThreadUsageDockData }) {
  const { providerId, ringGroup, reported } = usage
  const { windows } = reported
  const { outer, inner } = pickUsageRings(providerId, windows, ringGroup)
  // Either ring can be missing. The filter keeps the outer one first, so the figures follow that
  // order. The text takes its color from the fuller ring: 40% and 92% give the danger color.
  // Without rings, the maximum is -Infinity, which `usageTone` treats as unknown.
  const rings = [outer, inner].filter((window) => window !== undefined)
  const details = windows
    .map((window) => `${usageWindowLabel(window)} ${formatUsageWindowValue(window)}`)
    .join(' · ')
  return (
    <span title={details} className="flex min-w-0 items-center gap-1.5 self-center tabular-nums">
      <ProviderUsageCircle
        kind={providerId}
        windows={windows}
        size={18}
        showProviderIcon={false}
        ringGroup={ringGroup}
      />
      <span
        aria-hidden
        className="truncate"
        style={{ color: usageToneColor(Math.max(...rings.map(({ usedPercent }) => usedPercent))) }}
      >
        {rings.map(formatUsageWindowValue).join(' · ')}
      </span>
      <span className="sr-only">{details}</span>
    </span>
  )
}

/**
 * Used when there are no limits to draw as rings. Cost comes first if it may be shown, then
 * credits, then tokens. A tilde marks an estimated cost.
 */
function summaryText({ reported, showCost, credits }: ThreadUsageDockData): string {
  const { cost, tokens } = reported
  if (cost && showCost) {
    return `${cost.estimated ? '~' : ''}${formatUsageMoney(cost.amount, cost.currency)}`
  }
  if (credits) return credits.unlimited ? t('Unlimited') : formatUsageCredits(credits)
  // Compares with undefined so that a reported 0 still appears as a count instead of an empty
  // text.
  return tokens?.total === undefined ? '' : tokensText(tokens.total)
}
