import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { boundHost } from '../browserClient/boundHost.ts'
import { refreshDesktopSettings } from '../browserClient/settingsMirror.ts'
import { withClient } from '../clients/withClient.ts'
import { refreshHostSettings, useHostSettingsCacheStore } from './hostSettings.ts'

/** A counter for each host that is incremented whenever its settings change, on any client. */
export const useSettingsNewsStore = create<Record<string, number | undefined>>(() => ({}))

/**
 * Wait this long before reading the settings. Fields are saved while the user types, so several changes can
 * follow each other quickly.
 */
const PAUSE_MS = 150
const timers = new PerHost<ReturnType<typeof setTimeout>>(clearTimeout)

/**
 * Reloads the cached settings when the host reports a change. Returns true if the event needs no further
 * handling.
 */
export function handleSettingsChange(connectionKey: string, { type }: { type: string }): boolean {
  if (type !== 'remote-settings-changed') return false
  timers.end(connectionKey)
  timers.set(connectionKey, setTimeout(readAgain, PAUSE_MS, connectionKey))
  return true
}

function readAgain(connectionKey: string): void {
  timers.end(connectionKey)
  if (useHostSettingsCacheStore.getState()[connectionKey])
    refreshHostSettings(connectionKey, connectionGeneration(connectionKey))
  // If reading the settings fails, they are read again on the next connection.
  if (boundHost()?.connectionKey === connectionKey)
    ignoreFailure(withClient(connectionKey, (client) => refreshDesktopSettings(client)))
  useSettingsNewsStore.setState((news) => ({ [connectionKey]: (news[connectionKey] ?? 0) + 1 }))
}
