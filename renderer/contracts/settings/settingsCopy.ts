import { withoutAgentSecrets } from './agentSecrets.ts'
import { mapValues } from './collections.ts'
import type { SharedSettings } from './sharedSettings.ts'
import { readStoredJson, writeStoredJson } from './storedValues.ts'

/*
 * The copy of the settings in web storage. When the page starts, it reads the theme and language from here,
 * because it can't ask a host yet. In a plain browser, this copy also contains the settings that no paired
 * host stores.
 */

export const SETTINGS_COPY_KEY = 'quorvane-shared-settings'

/**
 * Settings that are never copied to web storage, because they contain keys and tokens, which any script of
 * the page's origin could read there. Only the host stores them.
 */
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
