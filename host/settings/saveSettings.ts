import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { HostContext } from '../hostContext.ts'

/**
 * Saves the settings and notifies all windows. A window that wasn't notified would keep showing the old
 * settings.
 */
export function saveSettings(
  { settings, signals, events }: Pick<HostContext, 'settings' | 'signals' | 'events'>,
  next: SharedSettings,
): void {
  settings.write(next)
  signals.notifyWindows({ name: 'onSharedSettingsChanged', value: next })
  // This event only says that the settings have changed. It doesn't contain them, because paired clients may
  // see only a part of them, and request that part.
  events.publish({ type: 'remote-settings-changed' })
}

/**
 * Returns the scope in which the secret store keeps an agent's secret settings. The settings themselves only
 * contain masks.
 */
export const settingsSecretScope = (agentKind: string) => `settings:${agentKind}`
