import { useSyncExternalStore } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'

/** Raised when the user was asked here. Browsers that report changes of permissions raise it, too. */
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
      .catch(() => undefined) // Some browsers can't be asked: there only our own question counts.
  }
  return () => listeners.delete(listener)
}

export const useNotificationPermissionRevision = (): number => useSyncExternalStore(subscribe, () => revision)

/** Asks the user. Rejects unless the answer is yes. */
export async function enableBrowserNotifications(): Promise<void> {
  const permission = await Notification.requestPermission()
  noteChange()
  if (permission !== 'granted') throw new Error(t("Notifications weren't allowed."))
  useSharedSettingsStore.getState().setNotificationsEnabled(true)
}
