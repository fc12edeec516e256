import { withoutAgentSecrets } from './agentSecrets.ts'
import { mapValues } from './collections.ts'
import type { SharedSettings } from './sharedSettings.ts'
import { readStoredJson, writeStoredJson } from './storedValues.ts'

/*
 * The copy of the settings in web storage. The page reads theme and language from it before it has a host to ask,
 * and for a window in a plain browser it is the only home of the settings that are no paired host's business.
 */

export const SETTINGS_COPY_KEY = 'quorvane-shared-settings'

/** Never copied: keys and tokens, which any script of the page's origin could read. The host has them. */
export const SETTINGS_NOT_COPIED = ['agentSettings', 'agentInstances', 'mcpServers'] as const

export function readSettingsCopy(): unknown {
  return readStoredJson(SETTINGS_COPY_KEY)
}

export function writeSettingsCopy(settings: SharedSettings): void {
  const copy: Partial<SharedSettings> = {
    ...settings,
    machineSettings: mapValues(settings.machineSettings, (machine) =>
      machine.agentSettings
        ? { ...machine, agentSettings: withoutAgentSecrets(machine.agentSettings) }
        : machine,
    ),
  }
  for (const key of SETTINGS_NOT_COPIED) delete copy[key]
  writeStoredJson(SETTINGS_COPY_KEY, copy)
}
