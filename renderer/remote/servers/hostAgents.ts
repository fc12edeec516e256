/*
 * Looks up which agents a host reported, for a single read or as React hooks that follow changes.
 * All three exported functions go through `selectAgentStatuses`, which settles whose entry in
 * `runtime` counts. The hooks also accept a folder and use its host if no connection key is given.
 */
import { useMemo } from 'react'
import {
  agentEnvironmentKey,
  agentStatusEnvironment,
  locationEnvironment,
} from '../../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { selectBrowserBridgeClientServer } from '../browserClient/selectBoundServer.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import { remoteServers } from './state.ts'
import type { RemoteAgentStatuses, RemoteServersState } from './types.ts'

/**
 * One shared object, so that the selector returns the same reference while nothing is known. A new
 * object each time would make the hooks render and filter again. It must not be modified.
 */
const none: RemoteAgentStatuses = { windows: [], wsl: [] }

/** The agents of a paired host; without one, those of the host that serves this page. */
export function hostAgentStatusLists(connectionKey: string | undefined): RemoteAgentStatuses {
  return selectAgentStatuses(remoteServers.getState(), connectionKey)
}

/** The agents that can work in a folder of the host. */
export function useHostAgentStatuses(
  connectionKey: string | undefined,
  location: ProjectLocation | undefined,
  { installedOnly = false }: { installedOnly?: boolean } = {},
): AgentStatus[] {
  // An explicit key wins over the folder's host. With no key and a folder on `desk`, the lists of
  // `desk` are read.
  const key = connectionKey ?? location?.remoteServerId
  const lists = remoteServers((state) => selectAgentStatuses(state, key))
  // Without a folder this is undefined, and agents of every environment pass the filter.
  const environment = location && agentEnvironmentKey(locationEnvironment(location))
  return useMemo(
    () =>
      [...lists.windows, ...lists.wsl].filter(
        (status) =>
          (!environment || agentEnvironmentKey(agentStatusEnvironment(status)) === environment) &&
          (!installedOnly || status.installed),
      ),
    [lists, environment, installedOnly],
  )
}

export function useHostAgentDetecting(
  connectionKey: string | undefined,
  location?: ProjectLocation,
): boolean {
  const key = connectionKey ?? location?.remoteServerId
  // A host that hasn't reported its agents counts as not detecting.
  return remoteServers((state) => selectAgentStatuses(state, key).detecting === true)
}

function selectAgentStatuses(
  state: RemoteServersState,
  connectionKey: string | undefined,
): RemoteAgentStatuses {
  // The host that serves the page is used only if no key is given and the page talks to it over
  // the remote transport. A given key is never replaced.
  const bound = !connectionKey && isRemoteHttpWebsocketTransport() && selectBrowserBridgeClientServer(state)
  const key = bound ? remoteServerConnectionKey(bound) : connectionKey
  return state.runtime[key ?? '']?.agentStatuses ?? none
}
