import { parseSharedSettings } from '../../renderer/contracts/settings/parseSharedSettings.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

/** The host's settings document. From old or damaged documents, all valid parts are read. */
export type SettingsStore = {
  read(): SharedSettings
  write(settings: SharedSettings): void
}

export function createSettingsStore(store: Store): SettingsStore {
  // Cache the result: parsing checks a hundred properties, and the host reads the settings often, for
  // instance whenever it looks up an agent.
  let current: SharedSettings | undefined
  return {
    read: () => (current ??= parseSharedSettings(readHostValue(store, 'settings'))),
    write(settings) {
      writeHostValue(store, 'settings', settings)
      current = settings
    },
  }
}
