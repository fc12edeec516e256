/*
 * Builds the page for remote access from the state that `useRemoteAccess` returns. The parts below
 * get `take` or the whole `access`, so they hand the host's answers back to that hook instead of
 * keeping their own copies. A loading note shows until there is either `info` or an error, and the
 * pairing controls need `ready`. The environments lie outside this condition and so appear even if
 * remote access is off.
 */
import { Suspense } from 'react'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../frame/text/t.ts'
import { PAGE_ROWS } from '../../search/rows/pages.ts'
import { settingsSectionLabel } from '../../sectionList.tsx'
import { SettingsGroup, SettingsPage, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { HostEnvironmentsSection } from '../environments/deferred.ts'
import { PairedDevices } from './PairedDevices.tsx'
import { PairingPanel } from './PairingPanel.tsx'
import { ProxyRows } from './ProxyRows.tsx'
import { type RemoteAccess, useRemoteAccess } from './useRemoteAccess.ts'

/** Settings that let other devices use this desktop, with a list of the paired devices. */
export function RemoteAccessSettings() {
  const access = useRemoteAccess()
  const { info, ready, obstacle, error, isToggling, toggle, take } = access
  const title = settingsSectionLabel('remoteAccess')
  const status = info?.status
  // An obstacle counts as switched on, so the user can still turn the switch off, while Retry
  // calls `toggle(true)` again. The switch is locked during a change and during the start. In the
  // key of `PairingPanel`, a missing address counts as empty, so an address that appears or
  // vanishes also changes the key and discards the chosen tab.
  return (
    <SettingsPage
      anchorId={PAGE_ROWS.remoteAccess.anchor}
      title={title}
      description={<AccessStatus status={status} />}
      actions={
        (info || isToggling) && (
          <SwitchLabel
            aria-label={title}
            isSelected={status === 'ready' || status === 'starting' || obstacle !== undefined}
            isDisabled={isToggling || status === 'starting'}
            onChange={(enabled) => void toggle(enabled)}
          />
        )
      }
    >
      {!info && !error && (
        <p role="status" className="flex items-center gap-2 text-sm text-muted">
          <PixelLoader />
          {t('Loading remote access…')}
        </p>
      )}
      {error && (
        <p role="alert" className="rounded-md border border-danger p-3 text-sm">
          {error}
        </p>
      )}
      {obstacle && (
        <div role="alert" className="flex items-center gap-3 rounded-md border border-danger p-3 text-sm">
          <p className="min-w-0 flex-1 wrap-anywhere">{obstacle}</p>
          <Button size="sm" variant="secondary" isDisabled={isToggling} onPress={() => void toggle(true)}>
            {t('Retry')}
          </Button>
        </div>
      )}
      {ready && (
        <>
          <PairingPanel
            // Remount when the host's addresses change, so that the best one is selected again.
            key={[ready.lanHttpBaseUrl, ready.tailscaleHttpBaseUrl ?? ready.tailnetHttpBaseUrl].join()}
            info={ready}
            access={access}
          />
          <PairedDevices sessions={ready.sessions} take={take} />
          <ProxyRows take={take} />
          <PushRows />
        </>
      )}
      <Suspense>
        <HostEnvironmentsSection />
      </Suspense>
    </SettingsPage>
  )
}

function AccessStatus({ status }: { status: NonNullable<RemoteAccess['info']>['status'] | undefined }) {
  // There is no status until `info` has been loaded, so the general description takes its place.
  if (!status) return t('Use your projects and threads from other devices.')
  // Built in each render, so that `t` uses the current language. Each status needs an entry,
  // because the result is destructured and a missing one would throw.
  const [tone, name, meaning] = {
    ready: ['bg-success', t('Online'), t('Other devices can reach this host.')],
    starting: ['bg-accent', t('Starting'), t('Remote access is starting.')],
    disabled: ['border border-muted', t('Off'), t('Only this computer can reach this host.')],
  }[status]
  return (
    <span role="status" className="flex items-center gap-2">
      <span aria-hidden className={`size-2 shrink-0 rounded-full ${tone}`} />
      <span className="font-medium text-foreground">{name}</span>
      {meaning}
    </span>
  )
}

/**
 * Both switches hand their new value straight to the store's setters. With notifications off, the
 * second one is disabled but still shows its stored value.
 */
function PushRows() {
  // Subscribes to the whole store, so a change of any setting renders these rows again.
  const settings = useSharedSettingsStore()
  const { remotePushEnabled: isOn, remotePushRedactContent: isRedacted } = settings
  return (
    <SettingsGroup>
      <SettingsRow
        title={t('Notify paired devices')}
        description={t('Tells them when an agent has finished or needs you.')}
      >
        <SwitchLabel
          aria-label={t('Notify paired devices')}
          isSelected={isOn}
          onChange={settings.setRemotePushEnabled}
        />
      </SettingsRow>
      <SettingsRow
        title={t('Hide contents')}
        description={t("Notifications don't show thread names or messages.")}
      >
        <SwitchLabel
          aria-label={t('Hide contents')}
          isSelected={isRedacted}
          isDisabled={!isOn}
          onChange={settings.setRemotePushRedactContent}
        />
      </SettingsRow>
    </SettingsGroup>
  )
}
