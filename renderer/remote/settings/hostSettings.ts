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

/* The settings of paired hosts. What was read over one connection says nothing once that connection is lost. */

export type HostSettingsEntry = { generation: number; settings?: DesktopSettings; error?: unknown }

/** Gets the settings as the host has them at that moment, and gives nothing where nothing is to change. */
export type HostSettingsPatch = (settings: DesktopSettings) => DesktopSettingsPatch | undefined

export const useHostSettingsCacheStore = create<Record<string, HostSettingsEntry | undefined>>(() => ({}))

/** By host, what is on its way there. It shows already: the host may be far away. */
const useUnderWayStore = create<Record<string, readonly HostSettingsPatch[] | undefined>>(() => ({}))

/** The end of the last read or write. They take turns, so that no change overwrites another. */
const lastTurns = new PerHost<Promise<unknown>>((_turn, hostId) =>
  useHostSettingsCacheStore.setState({ [hostId]: undefined }),
)
/** The connection over which a read has yet to begin. */
const pendingReads = new PerHost<number>()

/** None while the host is offline or has not answered. */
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
    // Whoever sends it hears of this.
    return settings
  }
}

export const useHostSetting = <Key extends keyof DesktopSettings & keyof SharedSettings>(
  hostId: string | undefined,
  key: Key,
): SharedSettings[Key] => useSettingsOfHost(hostId, (settings) => settings[key])

/**
 * Of this window's own host when none is named. A paired host's settings have their defaults until they are known; those of
 * the bound one are in the store from the start.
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

/** As far as this window knows them: the defaults until a paired host has told. */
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
    // What changes from here on takes another read.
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
      // The host has it already, as after it installed a plugin. This window's own copy may not.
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
  // They are read whenever a thread is shown, and nearly always the same: nothing needs to be drawn anew.
  const known = useHostSettingsCacheStore.getState()[hostId]
  if (entry.settings && isSameData(known, entry)) return
  useHostSettingsCacheStore.setState({ [hostId]: entry })
}

function inTurn(hostId: string, work: () => Promise<void>): Promise<void> {
  const turn = (lastTurns.get(hostId) ?? Promise.resolve()).then(work)
  lastTurns.set(hostId, Promise.allSettled([turn]))
  return turn
}
