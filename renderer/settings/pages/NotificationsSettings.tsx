/*
 * Renders the notification settings and, in a remote session, the state of the browser's own
 * permission. What appears above the switches depends on an asynchronous certificate check and on
 * the permission, which a hook reads and then follows. Turning the main switch on can also ask the
 * browser for permission. While that switch is off, the rows below it are inert but keep showing
 * their stored values.
 */
import { useEffect, useState } from 'react'
import { isCertificateTrusted } from '../../boot/offline/registerServiceWorker.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { installsByHand } from '../../runtime/values/platform.ts'
import { NOTIFICATION_ROWS as ROWS } from '../search/rows/notifications.ts'
import { settingsSectionLabel } from '../sectionList.tsx'
import { SettingsGroup, SettingsPage, SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { SelectRow, SwitchRow } from '../widgets/settingRows.tsx'

export function NotificationsSettings() {
  const settings = useSharedSettingsStore()
  const { notificationsEnabled: isOn, notificationStatuses: statuses, setNotificationStatuses } = settings
  const { permission, request } = useNotificationPermission()
  const isRemote = isRemoteHttpWebsocketTransport()
  // In a local session this stays true, so neither the warning nor the permission row appears.
  const isReachable = useIsReachable(isRemote)

  function handleEnable(enables: boolean) {
    // Only `default` leads to a prompt: after a grant or a denial the browser has its answer, and
    // with an undefined permission there is no `Notification` to call. The setting is saved
    // without waiting for the user's answer, so it can be on while the permission is denied.
    if (enables && isRemote && permission === 'default') request()
    settings.setNotificationsEnabled(enables)
  }
  return (
    <SettingsPage title={settingsSectionLabel('notifications')}>
      {isRemote && isReachable && <NotificationPermissionRow permission={permission} onRequest={request} />}
      {!isReachable && (
        <p className="text-sm">
          {t(
            "Notifications can't reach this device while Quorvane is closed: they need a certificate that the device trusts. Open Quorvane at an address that has one.",
          )}
        </p>
      )}
      <SwitchRow row={ROWS.enableNotifications} value={isOn} onChange={handleEnable} />
      <div inert={!isOn} className={`space-y-4 transition-opacity ${isOn ? '' : 'opacity-40'}`}>
        <SwitchRow
          row={ROWS.playNotificationSound}
          value={settings.notificationSound}
          onChange={settings.setNotificationSound}
        />
        <SelectRow
          row={ROWS.showNotifications}
          width={180}
          options={[
            { id: 'all', label: t('At any time') },
            { id: 'unfocused', label: t('In the background') },
          ]}
          value={settings.notificationFilter}
          onChange={settings.setNotificationFilter}
        />
        <SettingsGroup title={t('Notify when')}>
          <SwitchRow
            row={ROWS.notifyDone}
            value={statuses.done}
            onChange={(done) => setNotificationStatuses({ done })}
          />
          <SwitchRow
            row={ROWS.notifyNeedsAttention}
            value={statuses.needsAttention}
            onChange={(needsAttention) => setNotificationStatuses({ needsAttention })}
          />
          <SwitchRow
            row={ROWS.notifyError}
            value={statuses.error}
            onChange={(error) => setNotificationStatuses({ error })}
          />
          <SwitchRow row={ROWS.notifyL2Cli} value={settings.notifyL2Cli} onChange={settings.setNotifyL2Cli} />
        </SettingsGroup>
      </div>
    </SettingsPage>
  )
}

/**
 * Whether notifications reach this browser while the page is closed. They don't if the browser distrusts the
 * host's certificate.
 */
function useIsReachable(isRemote: boolean): boolean {
  // Starts as true, so the warning doesn't flash up in a remote session before the certificate
  // check has finished.
  const [isReachable, setReachable] = useState(true)
  useEffect(() => {
    if (isRemote) void isCertificateTrusted().then(setReachable)
  }, [isRemote])
  return isReachable
}

/** Undefined in a browser without support for notifications. */
type Permission = NotificationPermission | undefined

function NotificationPermissionRow({
  permission,
  onRequest,
}: {
  permission: Permission
  onRequest: () => void
}) {
  // Where the app is installed by hand, the text explains how to do that instead of calling the
  // browser unsupported.
  if (!permission)
    return (
      <p className="text-xs text-muted">
        {installsByHand()
          ? t('To get notifications, press Share, then Add to Home Screen.')
          : t("This browser doesn't support notifications.")}
      </p>
    )
  if (permission === 'granted') return null
  // Only `default` and `denied` get here. A page can't prompt again after a denial, so the button
  // is left out then and the text points to the browser's settings.
  return (
    <SettingsRow
      title={t('Browser notifications')}
      description={
        permission === 'denied'
          ? t("They are blocked. Allow them for this site in the browser's settings.")
          : t('The browser needs your permission to show them.')
      }
    >
      {permission === 'default' && <Button onPress={onRequest}>{t('Allow')}</Button>}
    </SettingsRow>
  )
}

/**
 * Goes through `globalThis` because a bare `Notification` throws a ReferenceError in a browser
 * that doesn't define it. Here the result is undefined instead.
 */
const readPermission = (): Permission => globalThis.Notification?.permission

function useNotificationPermission() {
  const [permission, setPermission] = useState(readPermission)
  useEffect(() => {
    // Ends the subscription on unmount. If that happens while the query is still pending, the
    // signal is already aborted when `addEventListener` runs, and the listener isn't added at all.
    const end = new AbortController()
    async function follow() {
      const status = await navigator.permissions.query({ name: 'notifications' })
      // The event only prompts a new read. The status object's own state says `prompt` where
      // `Notification.permission` says `default`, so it wouldn't fit the `Permission` type.
      status.addEventListener('change', () => setPermission(readPermission()), { signal: end.signal })
    }
    ignoreFailure(follow()) // Not supported everywhere. The row then updates only after its own request.
    return () => end.abort()
  }, [])
  // The answer goes straight into the state, so the row updates even if the query above failed.
  // `request` needs a browser that has `Notification`; both places that use it make sure of that
  // by testing for `default` first.
  return { permission, request: () => void Notification.requestPermission().then(setPermission, showFailure) }
}
