/*
 * Lays out the usage panel for either this machine or a paired host, depending on whether the
 * scope has an effective id. The scope yields the provider rows and the refresh action, and the
 * rows or the host's snapshots yield the time of the last update. The wide layout ends in a footer
 * with the host picker or that time. The compact one moves the time to the page header and floats
 * its controls over the list.
 */
import { RefreshCw, Settings2 } from 'lucide-react'
import { t } from '../../frame/text/t.ts'
import { RemoteServerPicker } from '../../projects/machines/RemoteServerPicker.tsx'
import { remoteServers } from '../../remote/servers/state.ts'
import { MobileCircleButton, MobilePageHeaderActions } from '../../shell/phone/pageSlots.tsx'
import { RemoteUsageStatus } from '../reads/RemoteUsageStatus.tsx'
import type { RemoteHostUsageView } from '../reads/useRemoteHostUsage.ts'
import type { UsagePanelScope } from '../reads/useUsagePanelScope.ts'
import { useProviderUsageStore } from '../snapshots/useProviderUsageStore.ts'
import { openUsageSettings, useUsagePanelStore } from '../useUsagePanelStore.ts'
import { formatUsageUpdatedAgo } from './formatUsageUpdatedAgo.ts'
import { UsageInfoButton } from './UsageInfoButton.tsx'
import { UsageProviderList } from './UsageProviderList.tsx'
import { useRefreshAllUsage } from './useRefreshAllUsage.ts'
import { useUsageRows } from './useUsageRows.ts'

type Props = {
  scope: UsagePanelScope
  hostView: RemoteHostUsageView
  compact: boolean
  now: number
  onOpenUsageSettings?: (() => void) | undefined
}

export function UsagePanelBody({
  scope,
  hostView,
  compact,
  now,
  onOpenUsageSettings = openUsageSettings,
}: Props) {
  const { effectiveId, remoteSession } = scope
  // Decides where the data comes from: a paired host adds its status line and is passed on to the
  // list, and the message about no providers appears only without one.
  const isPaired = effectiveId !== undefined
  const rows = useUsageRows(scope)
  const lastUpdate = useLastUpdate(rows, hostView, isPaired)
  // A last update of 0 means nothing has been fetched, so the label is left out instead of showing
  // an age counted from 1970.
  const updatedAgo = lastUpdate ? formatUsageUpdatedAgo(lastUpdate, now) : undefined
  const hasHosts = remoteServers(({ servers }) => servers.length > 0)
  // The picker also appears without listed servers while a host is selected, because it is then
  // the way back to this machine. A remote session has no local entry to go back to, so there it
  // needs servers.
  const hasPicker = hasHosts || (!remoteSession && isPaired)
  const refreshAll = useRefreshAllUsage(scope)

  // Used by both layouts. The wide one shows the update time as the picker's detail; the compact
  // one passes none, since its header already shows it. A choice goes to the panel store, not to
  // state in this component.
  const picker = (className?: string) => (
    <RemoteServerPicker
      opensUpward
      value={effectiveId}
      includeLocal={!remoteSession}
      detail={compact ? undefined : updatedAgo}
      buttonClassName={className ?? ''}
      onChange={(key) => useUsagePanelStore.getState().setDesktopId(key)}
    />
  )
  // The root is `relative` to anchor the floating compact controls. They cover the end of the
  // scroll area, which is why it gets extra bottom padding in that layout.
  return (
    <div className="relative flex size-full min-h-0 flex-col">
      {compact && (updatedAgo || isPaired) && (
        <MobilePageHeaderActions>
          {updatedAgo && (
            <span className="max-w-40 text-end text-xs text-balance text-muted">
              {t('Updated {time}', { time: updatedAgo })}
            </span>
          )}
          {isPaired && <UsageInfoButton className="size-11 min-w-11" />}
        </MobilePageHeaderActions>
      )}
      <div
        className={`min-h-0 flex-1 overflow-y-auto p-2 [scrollbar-gutter:stable] ${compact ? 'pb-20' : ''}`}
      >
        {isPaired && <RemoteUsageStatus view={hostView} className="px-1 pb-2" />}
        {rows.length > 0 && (
          <UsageProviderList
            rows={rows}
            compact={compact}
            pairedHost={isPaired ? { key: effectiveId, view: hostView } : undefined}
          />
        )}
        {rows.length === 0 && !isPaired && (
          <div className="flex flex-col items-center gap-1 px-4 py-10 text-center text-sm text-muted">
            <p>{t('No usage providers are turned on.')}</p>
            <button
              type="button"
              className="rounded-sm text-link ring-focus outline-none hover:underline focus-visible:ring-2"
              onClick={onOpenUsageSettings}
            >
              {t('Open usage settings')}
            </button>
          </div>
        )}
      </div>
      {!compact && (hasPicker || updatedAgo) && (
        <div className="flex h-toolbar shrink-0 items-center border-t border-border px-2 text-xs text-muted">
          {hasPicker ? picker() : <span className="px-1">{t('Updated {time}', { time: updatedAgo })}</span>}
        </div>
      )}
      {compact && (
        <div
          data-keep-clear-of-toasts
          className="absolute inset-x-3 bottom-[max(0.75rem,env(safe-area-inset-bottom))] z-10 flex items-center gap-2"
        >
          <MobileCircleButton
            aria-label={t('Usage settings')}
            className="quorvane-floating-chrome"
            onPress={onOpenUsageSettings}
          >
            <Settings2 />
          </MobileCircleButton>
          <div className="flex min-w-0 flex-1 *:flex-1">
            {hasPicker && picker('quorvane-floating-chrome w-full rounded-full')}
          </div>
          <MobileCircleButton
            aria-label={t('Refresh')}
            className="quorvane-floating-chrome"
            isDisabled={refreshAll.isDisabled}
            onPress={refreshAll.refresh}
          >
            <RefreshCw className={refreshAll.isRunning ? 'animate-spin' : ''} />
          </MobileCircleButton>
        </div>
      )}
    </div>
  )
}

/**
 * Returns the newest fetch time, or 0 if there is none.
 */
function useLastUpdate(
  rows: readonly { id: string }[],
  { usage }: RemoteHostUsageView,
  isPaired: boolean,
): number {
  // Runs for a paired host too, because hooks must be called in the same order on every render;
  // the result is just not used then. The leading 0 matters for an empty list, where Math.max
  // would otherwise give -Infinity. Rows fetched at 500 and never give max(0, 500, 0) = 500.
  const own = useProviderUsageStore(({ snapshots }) =>
    Math.max(0, ...rows.map(({ id }) => snapshots[id]?.fetchedAt ?? 0)),
  )
  // A paired host's times come from its own snapshots, since the local store is looked up by
  // provider id and would give this machine's times.
  return isPaired ? Math.max(0, ...usage.snapshots.map(({ fetchedAt }) => fetchedAt)) : own
}
