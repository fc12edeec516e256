import { useSyncExternalStore } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'

/** Incremented when the permission for notifications may have changed, so that components read it again. */
let revision = 0
const listeners = new Set<() => void>()
let isWatching = false

function noteChange(): void {
  revision++
  for (const listener of listeners) listener()
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  if (!isWatching) {
    isWatching = true
    navigator.permissions
      ?.query({ name: 'notifications' })
      .then((permission) => permission.addEventListener('change', noteChange))
      .catch(() => undefined) // Some browsers can't report changes.
  }
  return () => listeners.delete(listener)
}

export const useNotificationPermissionRevision = (): number => useSyncExternalStore(subscribe, () => revision)

/** Asks the user for permission to show notifications. Rejects unless they allow it. */
export async function enableBrowserNotifications(): Promise<void> {
  const permission = await Notification.requestPermission()
  noteChange()
  if (permission !== 'granted') throw new Error(t("Notifications weren't allowed."))
  useSharedSettingsStore.getState().setNotificationsEnabled(true)
}
