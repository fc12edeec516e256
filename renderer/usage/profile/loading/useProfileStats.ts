/*
 * Provides the profile page with devices, identity and statistics for the current selection. The
 * selection forms a cache key, and an effect starts loading for it. The loaders write the figures
 * to the shared cache, from which the hook reads them, and report only progress and errors to
 * local state. Figures that are already cached for a selection therefore appear at once while they
 * are loaded again.
 */
import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type {
  ProfileDevice,
  ProfileIdentity,
  ProfileStatsRequest,
} from '../../../contracts/records/usage/profile.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { selectBrowserBridgeClientServer } from '../../../remote/browserClient/selectBoundServer.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useOnlineGeneration } from '../../../remote/servers/useOnlineGeneration.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServerStatus } from '../../../remote/servers/types.ts'
import { callHost, readBridge } from '../../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import type { CoreStats, EnvironmentSummary, TokenStats } from '../../statistics/records.ts'
import { loadAllStats, loadDeviceStats, type LoadProgress, saveProfileIdentity } from './loadProfileStats.ts'
import { connectionKeyOfDevice, buildRemoteProfileDevices } from './profileDevices.ts'
import { ownSource, pairedSource } from './statsSources.ts'
import { changeProfileCache, readProfileCache, useProfileCacheEntry } from './useProfileStatsCache.ts'

export type StatsWindow = '7d' | '30d' | 'all'

export type ProfileStatsSelection = {
  scope: 'all' | 'device'
  /**
   * Picks a device only if `scope` is `device`. Without it, this device is meant.
   */
  deviceId?: string
  /** The account by which the statistics are filtered. */
  provider?: string
  window: StatsWindow
}

export type ProfileStats = {
  devices: readonly ProfileDevice[]
  currentDeviceId: string | undefined
  identity: ProfileIdentity | undefined
  /**
   * Contains only paired hosts. A device without an entry here is reported by the window's own
   * host.
   */
  remoteStatusByDeviceId: Readonly<Record<string, RemoteServerStatus>>
  selection: ProfileStatsSelection
  setSelection: (selection: ProfileStatsSelection) => void
  core: CoreStats | undefined
  coreLoading: boolean
  tokens: TokenStats | undefined
  tokensLoading: boolean
  /** If the statistics of several devices are merged, contains one entry for each of them. */
  envSummaries: readonly EnvironmentSummary[]
  error: string | undefined
  saveIdentity: (identity: ProfileIdentity) => Promise<void>
  retry: () => void
}

/**
 * A shared constant, so that the result keeps the same array between renders while there are no
 * summaries.
 */
const NO_ENVS: readonly EnvironmentSummary[] = []

/** Loads the data of the profile page: the user's activity with agents, on one device or on all of them. */
export function useProfileStats(): ProfileStats {
  const locale = useActiveLocale()
  const ownHostKey = useOwnHostKey()
  // Each host that a browser is connected to has its own part of the cache, so their figures don't
  // mix.
  const scope = ownHostKey === undefined ? 'local' : `remote-bridge:${ownHostKey}`
  const entry = useProfileCacheEntry(scope)
  const paired = usePairedDevices()
  const [selection, setSelection] = useState<ProfileStatsSelection>({ scope: 'all', window: 'all' })
  const [retries, setRetries] = useState(0)
  // `key` holds the `displayKey` of the load that reported, so that the state of an earlier load
  // can be told apart.
  const [progress, setProgress] = useState<LoadProgress & { key?: string }>({})

  const { deviceId, provider, window } = selection
  // Missing parts keep their place as empty strings. Device `x` without a provider and provider
  // `x` without a device thus get different keys.
  const keyFor = (span: StatsWindow) =>
    [scope, selection.scope, deviceId ?? '', provider ?? '', span, locale].join('\0')
  const key = keyFor(window)
  // Lets a shorter period take over longer streaks from the merged all-time statistics, if these
  // are cached.
  const wholeKey = window === 'all' ? undefined : keyFor('all')
  // Changes when the host reconnects, so that the statistics are loaded again.
  const connection = useOnlineGeneration(ownHostKey)
  // A retry or reconnect changes this key and so runs the effect again. The cache key stays the
  // same, so the known figures remain visible meanwhile.
  const displayKey = `${key}\0${retries}\0${connection ?? ''}`
  const currentDeviceId = entry.devices?.currentDeviceId
  // Undefined for a device that the window's own host reports. Such a device is requested from
  // that host by its ID.
  const selectedHost = selection.scope === 'device' ? connectionKeyOfDevice(deviceId) : undefined
  // Hosts that are offline or don't permit reading are left out of the sum, but still appear in
  // `devices`.
  const readable = paired.filter(({ status, canRead }) => status === 'online' && canRead)
  // Join the hosts in a string. A new array in each render would make the effect load the statistics again.
  const sourceList =
    selection.scope === 'all' ? readable.map(({ connectionKey }) => connectionKey).join() : ''

  useDevices(scope, connection)

  useEffect(() => {
    // `getTimezoneOffset` is negative east of UTC, so the sign is turned: at UTC+2 it returns
    // -120, and the request contains 120. The scope is `device` even if all devices are selected,
    // because `loadAllStats` does the merging.
    const request: ProfileStatsRequest = {
      utcOffsetMinutes: -new Date().getTimezoneOffset(),
      scope: 'device',
      window,
      ...(provider && { provider }),
    }
    // The first report under a new `displayKey` discards the former state. Later ones are merged,
    // because core and token statistics report separately.
    const report = (news: LoadProgress) =>
      setProgress((known) => ({ ...(known.key === displayKey && known), ...news, key: displayKey }))
    const load = { scope, key, report }
    // Each branch returns the loader's stop function as the effect's cleanup, so answers for a
    // former selection are ignored.
    if (selection.scope === 'all') {
      const others = sourceList === '' ? [] : sourceList.split(',').map(pairedSource)
      return loadAllStats({ ...load, wholeKey, request }, [ownSource, ...others], currentDeviceId)
    }
    // No `deviceId` is sent, because the prefixed ID is made up in this window. `false` keeps the
    // host's identity from being cached as the user's own.
    if (selectedHost) return loadDeviceStats({ ...load, request }, pairedSource(selectedHost), false)
    const isThisDevice = deviceId === undefined || deviceId === currentDeviceId
    return loadDeviceStats({ ...load, request: { ...request, deviceId } }, ownSource, isThisDevice)
  }, [
    displayKey,
    key,
    wholeKey,
    scope,
    selection.scope,
    deviceId,
    provider,
    window,
    currentDeviceId,
    sourceList,
    selectedHost,
  ])

  const core = entry.coreByKey[key]
  const tokens = entry.tokensByKey[key]
  // Before the first report of a load, the loading flags below depend only on whether the cache
  // has figures for the key.
  const shown = progress.key === displayKey ? progress : {}
  return {
    devices: useMemo(
      () => [...(entry.devices?.devices ?? []), ...paired.map(({ device }) => device)],
      [entry.devices, paired],
    ),
    currentDeviceId,
    identity: selectedHost ? core?.identity : entry.identity,
    remoteStatusByDeviceId: Object.fromEntries(paired.map(({ device, status }) => [device.id, status])),
    selection,
    setSelection,
    core,
    coreLoading: shown.isCoreLoading ?? !core,
    tokens,
    tokensLoading: shown.areTokensLoading ?? !tokens,
    envSummaries: entry.envsByKey[key] ?? NO_ENVS,
    error:
      shown.error === undefined
        ? undefined
        : translateErrorMessage(shown.error) || t("The statistics couldn't be loaded."),
    // Saves on the selected paired host, or else on the window's own host. Nothing is sent to a
    // paired host before its statistics are there, because the identity shown for it comes from
    // them. If sending fails, the promise rejects and the cached identity stays as it was.
    async saveIdentity(identity) {
      if (selectedHost && !core) return
      const { withClient } = useRemoteServersStore.getState()
      await saveProfileIdentity(scope, identity, !selectedHost, (changed) =>
        selectedHost
          ? withClient(selectedHost, (client) => client.setProfileIdentity(changed))
          : callHost('setProfileIdentity', changed),
      )
    },
    retry: () => setRetries((count) => count + 1),
  }
}

/** Returns the connection key of a browser's own host. Undefined in the desktop app. */
function useOwnHostKey(): string | undefined {
  // Stands before the early return because React needs the same hooks in each render.
  const server = useRemoteServersStore(selectBrowserBridgeClientServer)
  if (!isRemoteHttpWebsocketTransport()) return undefined
  // `default` keeps a browser whose server isn't known out of the `local` part of the cache.
  return server ? remoteServerConnectionKey(server) : 'default'
}

function usePairedDevices() {
  const servers = useRemoteServersStore((state) => state.servers)
  // Select only the status, because the other runtime data changes all the time.
  const statuses = useRemoteServersStore(
    useShallow(({ runtime }) =>
      Object.fromEntries(Object.entries(runtime).map(([key, host]) => [key, host?.status])),
    ),
  )
  const client = useRemoteServersStore(selectBrowserBridgeClientServer)
  // In the desktop app no server is the window's own host, so none is left out of the list.
  const own = isRemoteHttpWebsocketTransport() ? client : undefined
  return useMemo(() => buildRemoteProfileDevices(servers, statuses, own), [servers, statuses, own])
}

/**
 * Loads the user's devices and identity. Ignores failures, because the statistics also contain the identity,
 * and the page works without the list of devices.
 */
function useDevices(scope: string, connection: number | undefined): void {
  useEffect(() => {
    let isWanted = true
    const ignore = () => undefined
    callHost('getProfileDevices').then((devices) => {
      if (isWanted) changeProfileCache(scope, { devices })
    }, ignore)
    // The user may save a new identity while the request runs. The revision then differs, and the
    // older answer is ignored.
    const revision = readProfileCache(scope).identityRevision
    if (!isRemoteHttpWebsocketTransport() && readBridge()?.getProfileIdentity) {
      callHost('getProfileIdentity').then(({ identity }) => {
        const isCurrent = readProfileCache(scope).identityRevision === revision
        if (isWanted && isCurrent) changeProfileCache(scope, { identity })
      }, ignore)
    }
    return () => void (isWanted = false)
  }, [scope, connection])
}
