/*
 * Gives the loading code one interface for requesting statistics, whether they come from the
 * window's own host or, through the store of remote servers, from a paired one.
 */
import type {
  ProfileCoreStats,
  ProfileStatsRequest,
  ProfileTokenStats,
} from '../../../contracts/records/usage/profile.ts'
import { stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'
import { findRemoteServer } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import { callHost } from '../../../runtime/bridge.ts'

export type StatsSource = {
  core(request: ProfileStatsRequest): Promise<ProfileCoreStats>
  tokens(request: ProfileStatsRequest): Promise<ProfileTokenStats>
  /** The name that the user has given to the machine, if known. */
  label?(): string | undefined
}

/**
 * Has no `label`, so the merged summaries show the name that the device itself reports.
 */
export const ownSource: StatsSource = {
  core: (request) => callHost('getProfileCoreStats', request),
  tokens: (request) => callHost('getProfileTokenStats', request),
}

export function pairedSource(connectionKey: string): StatsSource {
  const { withClient } = useRemoteServersStore.getState()
  return {
    core: (request) => withClient(connectionKey, (client) => client.profileCoreStats(request)),
    tokens: (request) => withClient(connectionKey, (client) => client.profileTokenStats(request)),
    // Reads the store at each call, so it returns the current name. If the server is no longer
    // found, the caller falls back to the reported name.
    label() {
      const server = findRemoteServer(useRemoteServersStore.getState(), connectionKey)
      return server && stripDesktopLabelPrefix(server.label)
    },
  }
}
