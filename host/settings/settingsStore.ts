import { parseSharedSettings } from '../../renderer/contracts/settings/parseSharedSettings.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

/** The host's one settings document. Old and damaged ones are read as far as they go. */
export type SettingsStore = {
  read(): SharedSettings
  write(settings: SharedSettings): void
}

export function createSettingsStore(store: Store): SettingsStore {
  // Reading checks a hundred members, and settings are read with every call to git.
  let current: SharedSettings | undefined
  return {
    read: () => (current ??= parseSharedSettings(readHostValue(store, 'settings'))),
    write(settings) {
      writeHostValue(store, 'settings', settings)
      current = settings
    },
  }
}
