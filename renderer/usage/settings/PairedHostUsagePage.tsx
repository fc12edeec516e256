/*
 * Shows the usage of a paired machine, one row for each provider. `useRemoteHostUsage` loads the
 * data and keeps it current, and the refresh buttons send their own requests for the same
 * connection key, whose results come back through the same store entry. Order, collapsed rows and
 * display options come from the settings of this window, so changing them here doesn't touch the
 * other machine.
 */
import { RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { formatFullTime } from '../../frame/controls/formatRelativeTime.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { PAGE_ROWS } from '../../settings/search/rows/pages.ts'
import { settingsSectionLabel } from '../../settings/sectionList.tsx'
import { SETTINGS_HEADING_CLASS, SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import {
  areAllCollapsed,
  setProvidersCollapsed,
  toggleCollapsedProvider,
} from '../panel/collapsedProviders.ts'
import { UsageInfoButton } from '../panel/UsageInfoButton.tsx'
import { UsageProviderRow } from '../panel/UsageProviderRow.tsx'
import { fetchRemoteProviderUsage } from '../reads/remoteUsage.ts'
import { RemoteUsageStatus } from '../reads/RemoteUsageStatus.tsx'
import { useRemoteHostUsage } from '../reads/useRemoteHostUsage.ts'
import { usageRowsFromSnapshots } from '../usageProviders.ts'
import { UsageDisplaySettings } from './UsageDisplaySettings.tsx'

export function PairedHostUsagePage(props: { connectionId: string; selector?: ReactNode }) {
  const { connectionId } = props
  // With the default options the hook reads on mount and then every 30 seconds while the host is
  // online and may be read, so the page needs no effect of its own.
  const view = useRemoteHostUsage(connectionId)
  const usage = useSharedSettingsStore((state) => state.usage)
  const { canRead, canRefresh, agents } = view
  // `refreshing` belongs to the whole host, so refreshing one provider makes all rows and the
  // button at the top show it.
  const { snapshots, refreshing } = view.usage
  // Without the right to read, no rows appear, even if the store still has snapshots from before.
  const rows = canRead ? usageRowsFromSnapshots(snapshots, usage.providerOrder, agents) : []
  // Collapse all and expand all apply to the rows shown here, so providers that this host doesn't
  // report keep their state.
  const ids = rows.map(({ id }) => id)
  const areCollapsed = areAllCollapsed(usage, ids)
  // Without ids the property is left out completely, so the request covers the whole host. With
  // `['claude']` the answer is treated as partial, and the snapshots of other providers aren't
  // dropped.
  const refresh = (providerIds?: string[]) =>
    void fetchRemoteProviderUsage(connectionId, true, { force: true, ...(providerIds && { providerIds }) })
  return (
    <SettingsPage
      anchorId={PAGE_ROWS.usage.anchor}
      title={settingsSectionLabel('usage')}
      description={t('What the agents on this paired machine have used.')}
      actions={
        <>
          <UsageInfoButton />
          <IconButton label={t('Refresh')} isDisabled={!canRefresh || refreshing} onPress={() => refresh()}>
            <RefreshCw className={refreshing ? 'animate-spin' : ''} />
          </IconButton>
        </>
      }
    >
      {props.selector}
      <UsageDisplaySettings showHostNote />
      <section className="space-y-2 border-t border-separator pt-4">
        {rows.length > 0 && (
          <div className="flex h-row items-center justify-between">
            <h2 className={SETTINGS_HEADING_CLASS}>{t('Providers')}</h2>
            {rows.length > 1 && (
              <Button size="sm" variant="ghost" onPress={() => setProvidersCollapsed(ids, !areCollapsed)}>
                {areCollapsed ? t('Expand all') : t('Collapse all')}
              </Button>
            )}
          </div>
        )}
        <RemoteUsageStatus view={view} />
        {rows.map(({ id, label }, index) => {
          // Looked up by id, because the rows follow the order in the settings and their index
          // doesn't match the index in `snapshots`.
          const snapshot = snapshots.find(({ providerId }) => providerId === id)
          // `fetchedAt` is a time in milliseconds, while the formatter is given an ISO string.
          const fetchedAt = snapshot && formatFullTime(new Date(snapshot.fetchedAt).toISOString())
          return (
            <UsageProviderRow
              key={id}
              showAccount
              id={id}
              label={label}
              index={index}
              draggable={false}
              collapsed={usage.collapsedProviders.includes(id)}
              snapshot={snapshot}
              refreshing={refreshing}
              refreshDisabled={!canRefresh}
              footer={t('As of {fetchedAt}', { fetchedAt })}
              onToggleCollapse={toggleCollapsedProvider}
              onRefresh={() => refresh([id])}
            />
          )
        })}
      </section>
    </SettingsPage>
  )
}
