import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { HostContext } from '../hostContext.ts'

/** A window that was not told would write the old document back with its next change. */
export function saveSettings(
  { settings, signals }: Pick<HostContext, 'settings' | 'signals'>,
  next: SharedSettings,
): void {
  settings.write(next)
  signals.tellWindows({ name: 'onSharedSettingsChanged', value: next })
}

/** Where the secret settings of an agent kind are. The document holds masks in their place. */
export const settingsSecretScope = (agentKind: string) => `settings:${agentKind}`
