/*
 * Draws the card of one provider: a header with its controls, and below it either a short summary
 * or the full figures. The caller decides whether the row is collapsed and supplies the snapshot,
 * and clicks go back to it through callbacks. One summary of the snapshot decides which parts
 * appear, so the header, the collapsed line and the expanded body agree. The age of the snapshot
 * is checked separately, and affects only the projection and the default footer.
 */
import { useSortable } from '@dnd-kit/react/sortable'
import { ChevronDown, GripVertical, RefreshCw } from 'lucide-react'
import { type ReactNode } from 'react'
import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { formatFullTime } from '../../frame/controls/formatRelativeTime.ts'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { ContentSurface } from '../../shell/frame/ContentSurface.tsx'
import { UsageCostLine, UsageCreditsRow } from '../meters/UsageCostLine.tsx'
import { UsageWindowBars } from '../meters/UsageWindowBars.tsx'
import { useUsageClock } from '../reads/useUsageClock.ts'
import { usageStatusText } from '../usageFormat.ts'
import { summarizeUsageSnapshot } from './summarizeUsageSnapshot.ts'
import {
  rowButtonClass,
  UsageInlineSummary,
  UsagePlanAccount,
  UsageRefreshWarning,
} from './UsageRowParts.tsx'

/**
 * One hour in milliseconds. The comparison is strict, so a report that is exactly an hour old
 * still counts as current.
 */
const OLD_AFTER_MS = 60 * 60_000

/**
 * Serves as the type, the accepted type and the group of each row, so that usage rows are sorted
 * only among themselves.
 */
export const USAGE_ORDER_GROUP = 'usage-provider-order'

/**
 * The props that the list decides. `index` counts among the draggable rows, not among all rows on
 * screen.
 */
export type UsageRowPlace = {
  id: string
  label: string
  index: number
  compact?: boolean
  collapsed: boolean
  draggable?: boolean
  onToggleCollapse: (id: string) => void
}

type Props = UsageRowPlace & {
  snapshot: ProviderUsageSnapshot | undefined
  refreshing: boolean
  onRefresh: () => void
  refreshDisabled?: boolean
  /** Whether to show the account's name, because several accounts are listed. */
  showAccount?: boolean
  /**
   * Sits in the header, so it stays reachable while the row is collapsed.
   */
  credentialActions?: ReactNode
  /**
   * The controls for signing in while there is no usage. Shown below the text that explains why there is
   * none.
   */
  credentialEmptyBody?: ReactNode
  /**
   * Shown in the expanded body whether or not there is usage, unlike `credentialEmptyBody`.
   */
  credentialBody?: ReactNode
  /**
   * Takes the place of the note about the age of the figures. Null and undefined both leave that
   * note in.
   */
  footer?: ReactNode
}

/** Shows the limits, cost and credits of one provider, from any host. */
export const UsageProviderRow = memo(function UsageProviderRow(props: Props) {
  const { id, label, index, snapshot, collapsed, refreshing } = props
  const { compact = false, draggable = true, showAccount = false } = props
  const showEstimatedCost = useSharedSettingsStore(({ usage }) => usage.showEstimatedCost)
  const summary = summarizeUsageSnapshot(snapshot, showEstimatedCost)
  // Agents report limits only while they work. An old report may be wrong by now, because the account may
  // have been used elsewhere.
  const isOld = useUsageClock() - (snapshot?.fetchedAt ?? 0) > OLD_AFTER_MS
  // The note needs limits, so a row with only a cost or credits gets none. A missing snapshot
  // counts as fetched at time 0 and thus as old, which has no effect because both uses of `isOld`
  // also require a snapshot.
  const footer =
    props.footer ??
    (snapshot && summary.hasWindows && isOld
      ? t('As of {fetchedAt}', { fetchedAt: formatFullTime(new Date(snapshot.fetchedAt).toISOString()) })
      : undefined)
  // Hooks must run on every render, so a pinned row is registered too, but as disabled and without
  // its refs attached. The prefix sets the sortable id apart from the bare provider id, which
  // travels in `data`.
  const { ref, handleRef } = useSortable({
    id: `usage-order:${id}`,
    index,
    type: USAGE_ORDER_GROUP,
    accept: USAGE_ORDER_GROUP,
    group: USAGE_ORDER_GROUP,
    disabled: !draggable,
    data: { id },
  })
  const { plan, authenticatedAs: account } = snapshot ?? {}
  // Without a plan, the account fills the plan's place, unless `showAccount` already gives it a
  // line of its own. An empty plan counts as none. With a plan, the account becomes its tooltip
  // when `showAccount` is off.
  const planText = plan || (showAccount ? undefined : account)
  // Shared by the wide header button and the chevron, so both do the same.
  const toggle = () => props.onToggleCollapse(id)
  const toggleLabel = collapsed ? t('Show {label}', { label }) : t('Collapse {label}', { label })
  // Needed in two places: beside the label of a collapsed row without limits, and in the expanded
  // body when there is no usage at all.
  const status = usageStatusText(snapshot, { appName: label, providerId: id })

  // The two states test different flags. A snapshot with a cost but no limits or credits has
  // `hasUsage` true and `hasWindows` false: collapsed, it shows the status text in the header, and
  // expanded, it shows the cost line without a top margin, as nothing stands above it. The
  // provider id attribute on the surface is what the list searches for when it scrolls to a row,
  // so the two must change together.
  return (
    <ContentSurface ref={draggable ? ref : undefined} data-usage-provider-id={id}>
      <div className={`flex items-center gap-1 px-2 ${compact ? 'min-h-13' : 'min-h-toolbar'}`}>
        {draggable && (
          <button
            ref={handleRef}
            type="button"
            aria-label={t('Move {label}', { label })}
            aria-keyshortcuts="Space"
            className={`-ml-1 grid shrink-0 cursor-grab place-items-center rounded-sm text-muted ring-focus outline-none hover:text-foreground focus-visible:ring-2 ${compact ? 'size-11 touch-none' : 'h-5 w-4'}`}
          >
            <GripVertical aria-hidden className="size-3.5" />
          </button>
        )}
        <button
          type="button"
          aria-expanded={!collapsed}
          className="flex min-w-0 flex-1 flex-col justify-center self-stretch rounded-sm py-1.5 text-left ring-focus outline-none focus-visible:ring-2"
          onClick={toggle}
        >
          <span className="flex w-full min-w-0 items-center gap-2">
            <AgentProviderIcon kind={id} fallbackLabel={label} />
            <span className="min-w-0 shrink-0 truncate text-sm font-medium">{label}</span>
            {planText && <UsagePlanAccount plan={planText} account={showAccount ? undefined : account} />}
            {collapsed && !summary.hasWindows && (
              <span className="min-w-0 truncate text-xs text-muted">{status}</span>
            )}
          </span>
          {showAccount && account && (
            <span className="w-full truncate pl-6 text-xs text-muted">{account}</span>
          )}
        </button>
        {snapshot && summary.refreshFailed && (
          <UsageRefreshWarning
            id={id}
            label={label}
            snapshot={snapshot}
            hasUsage={summary.hasUsage}
            compact={compact}
          />
        )}
        <IconButton
          label={t('Refresh the usage of {label}', { label })}
          tooltip={t('Refresh')}
          isDisabled={refreshing || props.refreshDisabled === true}
          className={rowButtonClass(compact)}
          onPress={props.onRefresh}
        >
          <RefreshCw className={refreshing ? 'animate-spin' : ''} />
        </IconButton>
        {props.credentialActions}
        <IconButton
          label={toggleLabel}
          tooltip={false}
          aria-expanded={!collapsed}
          className={rowButtonClass(compact)}
          onPress={toggle}
        >
          <ChevronDown className={`transition-transform ${collapsed ? '-rotate-90' : ''}`} />
        </IconButton>
      </div>
      {collapsed && snapshot && summary.hasWindows && (
        <div className="px-3 pb-2">
          <UsageInlineSummary windows={snapshot.windows} credits={summary.credits} />
        </div>
      )}
      {!collapsed && (
        <div className="border-t border-separator px-3 py-2.5">
          {snapshot && summary.hasUsage ? (
            <>
              {/* Hide the projection for old figures, because it would be wrong by now. */}
              {summary.hasWindows && <UsageWindowBars windows={snapshot.windows} showPace={!isOld} />}
              {summary.credits && (
                <UsageCreditsRow credits={summary.credits} showSeparator={summary.hasWindows} />
              )}
              {summary.showCost && (
                <UsageCostLine
                  snapshot={snapshot}
                  className={`text-xs text-muted ${summary.hasWindows || summary.credits ? 'mt-2' : ''}`}
                />
              )}
            </>
          ) : (
            <>
              <p className="text-xs text-muted">{status}</p>
              {props.credentialEmptyBody}
            </>
          )}
          {props.credentialBody}
          {footer && <div className="mt-2 text-2xs text-muted">{footer}</div>}
        </div>
      )}
    </ContentSurface>
  )
})
