/*
 * Holds the small parts from which a usage row is built: the size of its buttons, the warning
 * after a failed refresh, the one-line summary and the plan label. They keep no state and draw
 * what their props give them. Labels, values and colors for limits come from the shared format
 * helpers.
 */
import { TriangleAlert } from 'lucide-react'
import type {
  ProviderUsageSnapshot,
  UsageCredits,
  UsageWindow,
} from '../../contracts/records/usage/usageSnapshot.ts'
import { formatFullTime } from '../../frame/controls/formatRelativeTime.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import {
  creditsLabel,
  formatUsageCredits,
  formatUsageWindowValue,
  usageStatusText,
  usageToneColor,
  usageWindowLabel,
} from '../usageFormat.ts'

/**
 * The compact size of 2.75rem leaves room for a finger. The normal size also shrinks the icon,
 * which would otherwise crowd the small button.
 */
export const rowButtonClass = (isCompact: boolean): string =>
  isCompact ? 'size-11 min-w-11' : 'size-5 min-w-5 rounded-sm [&_svg]:size-3.5'

type WarningProps = {
  id: string
  label: string
  snapshot: ProviderUsageSnapshot
  /**
   * Whether earlier figures are still on display. Only then does the tooltip say how old they are.
   */
  hasUsage: boolean
  compact?: boolean
}

export function UsageRefreshWarning({ id, label, snapshot, hasUsage, compact = false }: WarningProps) {
  // The row shows this warning for a missing sign-in only while earlier figures remain, so the
  // text asks the user to sign in again.
  const reason =
    snapshot.status === 'auth-missing'
      ? t('Sign in again to refresh this usage.')
      : usageStatusText(snapshot, { appName: label, providerId: id })
  // The button has no press action. It makes the tooltip reachable by keyboard, and its label
  // names the problem for screen readers.
  return (
    <IconButton
      label={t("{label}: usage couldn't be refreshed", { label })}
      tooltipPlacement="top"
      tooltipDelay={0}
      tooltip={
        <div className="max-w-64 text-xs">
          <p>{reason}</p>
          {hasUsage && (
            <p className="text-muted">
              {t('Shown as of {lastUpdated}', {
                lastUpdated: formatFullTime(new Date(snapshot.fetchedAt).toISOString()),
              })}
            </p>
          )}
        </div>
      }
      className={`${rowButtonClass(compact)} text-warning`}
    >
      <TriangleAlert />
    </IconButton>
  )
}

type SummaryProps = { windows: readonly UsageWindow[]; credits?: UsageCredits | undefined }

/** Summarizes a collapsed row: a colored dot and a number for each limit. */
export function UsageInlineSummary({ windows, credits }: SummaryProps) {
  // Credits come last and get a neutral dot, because the tone of a limit is derived from its used
  // percentage.
  return (
    <p className="flex min-w-0 flex-wrap items-center gap-x-3 gap-y-0.5 text-xs tabular-nums">
      {windows.map((window) => (
        <UsageChip
          key={window.id}
          color={usageToneColor(window.usedPercent)}
          label={usageWindowLabel(window)}
          value={formatUsageWindowValue(window)}
        />
      ))}
      {credits && (
        <UsageChip
          color="var(--muted)"
          label={creditsLabel(credits)}
          value={credits.unlimited ? t('Unlimited') : formatUsageCredits(credits)}
        />
      )}
    </p>
  )
}

/**
 * When space is short, the label is cut and the value stays whole.
 */
function UsageChip({ color, label, value }: { color: string; label: string; value: string }) {
  return (
    <span className="inline-flex min-w-0 items-center gap-1.5">
      <span aria-hidden className="size-1.5 shrink-0 rounded-full" style={{ background: color }} />
      <span className="truncate text-muted">{label}</span>
      <span className="shrink-0">{value}</span>
    </span>
  )
}

/** Shows the plan, and its account as a tooltip. */
export function UsagePlanAccount({ plan, account }: { plan: string; account?: string | undefined }) {
  // UsageProviderRow may pass the account as the plan. The tooltip is then left out, as it would
  // repeat the visible text.
  return (
    <span className="min-w-0 truncate text-xs text-muted" title={account === plan ? undefined : account}>
      {plan}
    </span>
  )
}
