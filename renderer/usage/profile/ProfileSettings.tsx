/*
 * Builds the statistics page around one useProfileStats result, which supplies the data, the
 * loading flags and the selection of period, scope and account. The filters write to that
 * selection, while the tab, the metric and the open dialog are local state. Core and token
 * statistics can arrive separately, so each tab judges by its own half whether loading has failed.
 * The metric is derived on each render from the user's choice and the available data, and the
 * activity view and the share dialog get the same one.
 */
import { Pencil } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../frame/text/t.ts'
import { useActiveLocale } from '../../frame/text/useActiveLocale.ts'
import { ActivityView } from './ActivityView.tsx'
import type { StatsMetric } from './activity/ProfileHeadlineCard.tsx'
import { ProfileCostView } from './costs/ProfileCostView.tsx'
import { ProfileSubscriptionUsage } from './costs/ProfileSubscriptionUsage.tsx'
import { ProfileIdentityEditor } from './identity/ProfileIdentityEditor.tsx'
import { ProfileShareDialog } from './identity/ProfileShareDialog.tsx'
import { AccountFilterMenu } from './lists/AccountFilterMenu.tsx'
import { type StatsWindow, useProfileStats } from './loading/useProfileStats.ts'
import { nameCountedDevices } from './nameCountedDevices.ts'
import { ProfileDeviceFilter } from './ProfileDeviceFilter.tsx'

type View = 'activity' | 'costs'

/** The profile page: the user's identity, and their activity with agents on their devices. */
export function ProfileSettings() {
  const stats = useProfileStats()
  const locale = useActiveLocale()
  const [view, setView] = useState<View>('activity')
  // Empty until the first switch of tabs, so the panel has no animation class when the page opens.
  const [motion, setMotion] = useState('')
  // Undefined until the user picks a metric. This lets the default follow the available data, and
  // ActivityView learns through hasChosenMetric whether a choice was made.
  const [chosenMetric, setChosenMetric] = useState<StatsMetric>()
  // One value for both dialogs, so they can't be open at the same time.
  const [openDialog, setOpenDialog] = useState<'identity' | 'share'>()

  const { core, tokens, selection, setSelection } = stats
  // False while tokens is still undefined, and also when the token statistics are there but say
  // that they have no counts.
  const hasTokens = tokens?.available === true
  // Without token counts the choice is ignored but not lost. If the user chose tokens and then
  // selects a device without counts, prompts are shown, and tokens return as soon as they are
  // available again.
  const metric = hasTokens ? (chosenMetric ?? 'tokens') : 'prompts'
  // A tab has failed if its data is missing and no longer loading. Data that is still there
  // therefore stays on screen even if stats.error is set, and missing token statistics don't
  // replace the activity tab with an error.
  const hasFailed = view === 'activity' ? !core && !stats.coreLoading : !tokens && !stats.tokensLoading

  function showView(next: View): void {
    // Without this check, choosing Activity on a freshly opened page would put an animation class
    // on a panel that doesn't change.
    if (next === view) return
    // Costs is the second tab, so its panel comes from the right and Activity comes from the left.
    // The panel has the view as its key, so React mounts a new element with this class on each
    // switch.
    setMotion(next === 'costs' ? 'quorvane-tab-panel-from-right' : 'quorvane-tab-panel-from-left')
    setView(next)
  }

  const closeDialog = () => setOpenDialog(undefined)
  // A device without a known status isn't listed here, only those that are offline or in error.
  // The notice itself appears only if the scope is all devices, because otherwise nobody expects
  // the others to be counted.
  const uncounted = stats.devices.filter(({ id }) =>
    ['offline', 'error'].includes(stats.remoteStatusByDeviceId[id] ?? ''),
  )

  // Called with undefined to clear the filter. The menu stays visible while a provider is
  // selected, even if at most one account is available, because the user couldn't clear the filter
  // otherwise.
  function chooseAccount(account: string | undefined): void {
    // Takes the provider out of the selection instead of setting it to undefined, so a cleared
    // filter leaves no such key behind. The other fields, such as the window and the scope, are
    // kept.
    const { provider: _before, ...kept } = selection
    setSelection(account ? { ...kept, provider: account } : kept)
  }

  // The panel's accessible name is looked up here too, and the lookup asserts that it finds an
  // entry. A new View therefore needs one in this list.
  const views = [
    { id: 'activity' as const, label: t('Activity') },
    { id: 'costs' as const, label: t('Costs') },
  ]
  return (
    <div className="@container mx-auto flex w-full max-w-270 flex-col gap-6">
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2 border-b border-separator pb-3">
        <div className="flex flex-wrap items-center gap-2">
          <SegmentedTabs<View>
            ariaLabel={t('What to show')}
            shape="rounded"
            tabs={views}
            active={view}
            onChange={showView}
          />
          <SegmentedTabs<StatsWindow>
            ariaLabel={t('Time range')}
            shape="rounded"
            equalWidth
            className="min-w-45 [&_[role=tab]]:px-1.5"
            active={selection.window}
            onChange={(window) => setSelection({ ...selection, window })}
            tabs={[
              { id: '7d', label: t('7 days') },
              { id: '30d', label: t('30 days') },
              { id: 'all', label: t('All time') },
            ]}
          />
        </div>
        <ProfileDeviceFilter
          devices={stats.devices}
          currentDeviceId={stats.currentDeviceId}
          remoteStatusByDeviceId={stats.remoteStatusByDeviceId}
          selection={selection}
          onSelect={setSelection}
          filter={
            core &&
            (core.availableAccounts.length > 1 || selection.provider !== undefined) && (
              <AccountFilterMenu
                value={selection.provider}
                options={core.availableAccounts}
                onChange={chooseAccount}
              />
            )
          }
          actions={
            <IconButton
              size="sm"
              label={t('Edit profile')}
              isDisabled={!stats.identity}
              onPress={() => setOpenDialog('identity')}
            >
              <Pencil aria-hidden />
            </IconButton>
          }
        />
      </div>
      {selection.scope === 'all' && uncounted.length > 0 && (
        <p role="status" className="text-sm text-muted">
          {t("Not included, because they can't be reached: {names}", {
            names: uncounted.map(({ label }) => label).join(', '),
          })}
        </p>
      )}
      {hasFailed ? (
        <div className="flex h-48 flex-col items-center justify-center gap-3 text-center text-sm text-muted">
          {stats.error ?? t('There are no statistics yet')}
          <Button size="sm" variant="secondary" onPress={stats.retry}>
            {t('Try again')}
          </Button>
        </div>
      ) : (
        <div
          key={view}
          role="tabpanel"
          aria-label={views.find(({ id }) => id === view)!.label}
          className={motion}
        >
          {view === 'activity' ? (
            <ActivityView
              stats={stats}
              metric={metric}
              hasChosenMetric={chosenMetric !== undefined}
              onMetricChange={setChosenMetric}
              onShare={() => setOpenDialog('share')}
            />
          ) : (
            <div className="flex flex-col gap-6">
              <ProfileCostView
                stats={tokens?.costs}
                loading={stats.tokensLoading && !tokens?.costs}
                locale={locale}
                allDevices={selection.scope === 'all' && stats.devices.length > 1}
                deviceNames={nameCountedDevices(stats)}
              />
              <ProfileSubscriptionUsage selection={selection} currentDeviceId={stats.currentDeviceId} />
            </div>
          )}
        </div>
      )}
      {stats.identity && (
        <ProfileIdentityEditor
          open={openDialog === 'identity'}
          identity={stats.identity}
          onClose={closeDialog}
          onSave={stats.saveIdentity}
        />
      )}
      {core && (
        <ProfileShareDialog
          open={openDialog === 'share'}
          core={core}
          tokens={tokens}
          metric={metric}
          window={selection.window}
          onClose={closeDialog}
        />
      )}
    </div>
  )
}
