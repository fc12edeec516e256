import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { HostContext } from '../hostContext.ts'

/** A window that was not told would write the old document back with its next change. */
export function saveSettings(
  { settings, signals, events }: Pick<HostContext, 'settings' | 'signals' | 'events'>,
  next: SharedSettings,
): void {
  settings.write(next)
  signals.tellWindows({ name: 'onSharedSettingsChanged', value: next })
  // Paired clients may see only a part of it, and ask.
  events.publish({ type: 'remote-settings-changed' })
}

/** Where the secret settings of an agent kind are. The document holds masks in their place. */
export const settingsSecretScope = (agentKind: string) => `settings:${agentKind}`
