import { withoutAgentSecrets } from '../../renderer/contracts/settings/agentSecrets.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { HostContext } from '../hostContext.ts'

/** A window that was not told would write the old document back with its next change. */
export function saveSettings({ settings, signals }: HostContext, next: SharedSettings): void {
  settings.write(next)
  signals.tellWindows({ name: 'onSharedSettingsChanged', value: forWindows(next) })
}

/** The whole document, for this machine's own windows. Credentials stay here even so. */
export function forWindows(stored: SharedSettings): SharedSettings {
  return { ...stored, agentSettings: withoutAgentSecrets(stored.agentSettings) }
}
