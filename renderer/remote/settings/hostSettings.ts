import { useEffect, useMemo } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { DesktopSettings, DesktopSettingsPatch } from '../../contracts/settings/desktopSettings.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { settingsWrite } from '../../contracts/settings/settingsWrite.ts'
import { readSharedSettings, useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { boundHost } from '../browserClient/boundHost.ts'
import {
  mirrorDesktopSettingsEdit,
  readDesktopSettingsGeneration,
  refreshDesktopSettings,
} from '../browserClient/settingsMirror.ts'
import { withClient } from '../clients/withClient.ts'
import { remoteServers } from '../servers/state.ts'
import { useOnlineGeneration } from '../servers/useOnlineGeneration.ts'

/* The settings of paired hosts. Cached values are only valid for the connection over which they were read. */

export type HostSettingsEntry = { generation: number; settings?: DesktopSettings; error?: unknown }

/** Calculates a change from the host's current settings. Returns undefined if nothing has to change. */
export type HostSettingsPatch = (settings: DesktopSettings) => DesktopSettingsPatch | undefined

export const useHostSettingsCacheStore = create<Record<string, HostSettingsEntry | undefined>>(() => ({}))

/**
 * Changes to the settings of each host that are still being sent. They are shown immediately, since the host
 * may respond slowly.
 */
const useUnderWayStore = create<Record<string, readonly HostSettingsPatch[] | undefined>>(() => ({}))

/**
 * The last read or write for each host. They run one after the other, so that no change overwrites another.
 */
const lastTurns = new PerHost<Promise<unknown>>((_turn, hostId) =>
  useHostSettingsCacheStore.setState({ [hostId]: undefined }),
)
/** Identifies the connection for which a read of the host's settings is queued but hasn't started. */
const pendingReads = new PerHost<number>()

/** Returns the cached settings of a host. Undefined while the host is offline or hasn't responded. */
export function useHostSettings(hostId: string | undefined): HostSettingsEntry | undefined {
  const generation = useOnlineGeneration(hostId)
  const entry = useHostSettingsCacheStore((cache) => (hostId ? cache[hostId] : undefined))
  useEffect(() => {
    if (hostId && generation !== undefined) refreshHostSettings(hostId, generation)
  }, [hostId, generation])
  const underWay = useUnderWayStore((changes) => (hostId ? changes[hostId] : undefined))
  return useMemo(() => {
    if (entry?.generation !== generation) return undefined
    return entry?.settings && underWay?.length
      ? { ...entry, settings: underWay.reduce(withPatch, entry.settings) }
      : entry
  }, [entry, generation, underWay])
}

function withPatch(settings: DesktopSettings, patch: HostSettingsPatch): DesktopSettings {
  try {
    return { ...settings, ...patch(settings) }
  } catch {
    // Leave out the failed change. `updateHostSettings` reports the error to its caller.
    return settings
  }
}

export const useHostSetting = <Key extends keyof DesktopSettings & keyof SharedSettings>(
  hostId: string | undefined,
  key: Key,
): SharedSettings[Key] => useSettingsOfHost(hostId, (settings) => settings[key])

/**
 * Selects from the settings of a paired host, or of this window's own host if `hostId` is undefined. Until
 * the settings of a paired host are loaded, the defaults are used, or this window's copy if the page uses
 * that host.
 */
export function useSettingsOfHost<Value>(
  hostId: string | undefined,
  select: (settings: SharedSettings) => Value,
): Value {
  const own = useSharedSettingsStore(select)
  const paired = useHostSettings(hostId)?.settings as Partial<SharedSettings> | undefined
  if (!hostId) return own
  const known = boundHost()?.connectionKey === hostId ? readSharedSettings() : DEFAULT_SHARED_SETTINGS
  return select({ ...known, ...paired })
}

/** Returns the settings of a host as far as they are loaded, and the defaults for the rest. */
export function settingsOfHost(hostId: string | undefined): SharedSettings {
  if (!hostId || boundHost()?.connectionKey === hostId) return readSharedSettings()
  return { ...DEFAULT_SHARED_SETTINGS, ...(hostSettingsIfCurrent(hostId) as Partial<SharedSettings>) }
}

export function hostSettingsIfCurrent(hostId: string): DesktopSettings | undefined {
  const entry = useHostSettingsCacheStore.getState()[hostId]
  return entry && isHostGenerationCurrent(hostId, entry.generation) ? entry.settings : undefined
}

export function refreshHostSettings(hostId: string, generation: number): void {
  if (!isHostGenerationCurrent(hostId, generation) || pendingReads.get(hostId) === generation) return
  pendingReads.set(hostId, generation)
  void inTurn(hostId, async () => {
    // The read starts now, so it may miss later changes. Remove it from the pending reads, so that the next
    // change requests another one.
    if (pendingReads.get(hostId) === generation) pendingReads.end(hostId)
    try {
      remember(hostId, { generation, settings: await withClient(hostId, (client) => client.settings()) })
    } catch (error) {
      remember(hostId, { generation, error })
    }
  })
}

export async function updateHostSettings(hostId: string, patch: HostSettingsPatch): Promise<void> {
  const change = (changes: (before: readonly HostSettingsPatch[]) => readonly HostSettingsPatch[]) =>
    useUnderWayStore.setState((underWay) => ({ [hostId]: changes(underWay[hostId] ?? []) }))
  change((before) => [...before, patch])
  try {
    await sendChange(hostId, patch)
  } finally {
    change((before) => before.filter((each) => each !== patch))
  }
}

function sendChange(hostId: string, patch: HostSettingsPatch): Promise<void> {
  const generation = connectionGeneration(hostId)
  const mirrorGeneration = readDesktopSettingsGeneration()
  const assertCurrent = () => {
    if (!isHostGenerationCurrent(hostId, generation))
      throw new Error(t('The connection to this machine changed. Try again.'))
  }
  return inTurn(hostId, () => {
    assertCurrent()
    return withClient(hostId, async (client) => {
      assertCurrent()
      const before = await client.settings()
      assertCurrent()
      const change = patch(before)
      const settings = change ? await client.updateSettings(settingsWrite(change, before)) : before
      remember(hostId, { generation, settings })
      if (boundHost()?.connectionKey !== hostId) return
      if (change) mirrorDesktopSettingsEdit(settings, Object.keys(change), mirrorGeneration)
      // Nothing had to be changed, because the host already has this value, for example after installing a
      // plugin. Read the settings again, because this window's copy may be outdated.
      else ignoreFailure(refreshDesktopSettings(client))
    })
  })
}

export function isHostGenerationCurrent(hostId: string, generation: number): boolean {
  return (
    connectionGeneration(hostId) === generation &&
    remoteServers.getState().runtime[hostId]?.status === 'online'
  )
}

function remember(hostId: string, entry: HostSettingsEntry): void {
  if (!isHostGenerationCurrent(hostId, entry.generation)) return
  // The settings are read whenever a thread is shown and rarely change. Keeping the same object avoids
  // rendering.
  const known = useHostSettingsCacheStore.getState()[hostId]
  if (entry.settings && isSameData(known, entry)) return
  useHostSettingsCacheStore.setState({ [hostId]: entry })
}

function inTurn(hostId: string, work: () => Promise<void>): Promise<void> {
  const turn = (lastTurns.get(hostId) ?? Promise.resolve()).then(work)
  lastTurns.set(hostId, Promise.allSettled([turn]))
  return turn
}
