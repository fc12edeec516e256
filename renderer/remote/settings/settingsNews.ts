import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { boundHost } from '../browserClient/boundHost.ts'
import { refreshDesktopSettings } from '../browserClient/settingsMirror.ts'
import { withClient } from '../clients/withClient.ts'
import { refreshHostSettings, useHostSettingsCacheStore } from './hostSettings.ts'

/** By host: rises whenever its settings have changed, whoever did it. */
export const useSettingsNewsStore = create<Record<string, number | undefined>>(() => ({}))

/** Fields are saved as they are typed, so several changes may follow each other closely. */
const PAUSE_MS = 150
const timers = new PerHost<ReturnType<typeof setTimeout>>(clearTimeout)

/** Reads the settings that this window knows again. True when that is all there was to the event. */
export function takeSettingsNews(connectionKey: string, { type }: { type: string }): boolean {
  if (type !== 'remote-settings-changed') return false
  timers.end(connectionKey)
  timers.set(connectionKey, setTimeout(readAgain, PAUSE_MS, connectionKey))
  return true
}

function readAgain(connectionKey: string): void {
  timers.end(connectionKey)
  if (useHostSettingsCacheStore.getState()[connectionKey])
    refreshHostSettings(connectionKey, connectionGeneration(connectionKey))
  // After a failure the next connection brings them.
  if (boundHost()?.connectionKey === connectionKey)
    ignoreFailure(withClient(connectionKey, (client) => refreshDesktopSettings(client)))
  useSettingsNewsStore.setState((news) => ({ [connectionKey]: (news[connectionKey] ?? 0) + 1 }))
}
