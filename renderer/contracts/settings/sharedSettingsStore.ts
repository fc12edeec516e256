import { create } from 'zustand'
import { ports } from './ports.ts'
import { writeSettingsCopy } from './settingsCopy.ts'
import { pickSettings, SettingsSync, type FlushOptions } from './settingsSync.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from './sharedSettings.ts'
import { createSharedSettingsActions, type SharedSettingsActions } from './sharedSettingsActions.ts'

export type SharedSettingsState = SharedSettings &
  SharedSettingsActions & {
    /** Whether the host's document has been read. Until then every setting has its default. */
    sharedSettingsHydrated: boolean
  }

const sync = new SettingsSync(
  {
    read: readSharedSettings,
    write: (change, hydrated) =>
      useSharedSettingsStore.setState({ ...change, sharedSettingsHydrated: hydrated }),
  },
  () => ports.settingsHost,
)

/**
 * The settings of this window's host. An action changes them here at once; the host gets them right after, and what
 * it refuses is undone.
 */
export const useSharedSettingsStore = create<SharedSettingsState>()(() => ({
  ...DEFAULT_SHARED_SETTINGS,
  sharedSettingsHydrated: false,
  ...createSharedSettingsActions(sync, readSharedSettings, () => ports.settingsHost),
}))

/** The settings alone, without the store's actions. */
export function readSharedSettings(): SharedSettings {
  return pickSettings(useSharedSettingsStore.getState(), () => true) as SharedSettings
}

/** For start-up, once the host's calls are in `ports`. Resolves when the first read has ended, however it ended. */
export function startSharedSettings(): Promise<void> {
  return sync.start()
}

/** Resolves once the host's settings are here. Rejects when they could not be read; they are read again later. */
export function waitForSharedSettingsHydration(): Promise<void> {
  return sync.whenHydrated()
}

/** Resolves when the host has answered to everything changed so far. */
export function flushSharedSettings(options?: FlushOptions): Promise<void> {
  return sync.flush(options)
}

/** Takes over settings read from a paired desktop. They are not written back to it. */
export function applyDesktopSettingsPatch(patch: Partial<SharedSettings>): void {
  sync.applyHostValues(patch)
}

let settling = false
useSharedSettingsStore.subscribe((state) => {
  if (!state.sharedSettingsHydrated || settling) return
  settling = true
  // Several changes in a row become one write.
  queueMicrotask(() => {
    settling = false
    writeSettingsCopy(readSharedSettings())
    void sync.flush()
  })
})
