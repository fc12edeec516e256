/*
 * Works out which paired servers can take new projects right now, and looks up the label or
 * platform of a single one. The list joins the server records with their live statuses by
 * connection key. All hooks here subscribe to the same store, so they follow changes to it.
 */
import { useMemo } from 'react'
import { isRemoteServerUnavailable } from '../../remote/servers/availability.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServer, RemoteServerStatus } from '../../remote/servers/types.ts'
import { findServer } from './machine.ts'
import { stripDesktopLabelPrefix } from './machineLabels.ts'
import { useRemoteServerStatuses } from './useProjectMachines.ts'

export type ManageableMachine = { connectionKey: string; label: string; status: RemoteServerStatus }

export const canManageProjects = (server: RemoteServer) => server.scopes.includes('projects:manage')

/** Returns the paired machines to which this client can currently add projects. */
export function useManageableMachines(): ManageableMachine[] {
  const servers = remoteServers((state) => state.servers)
  const statuses = useRemoteServerStatuses()
  return useMemo(
    () =>
      servers.filter(canManageProjects).flatMap((server) => {
        const connectionKey = remoteServerConnectionKey(server)
        const status = statuses[connectionKey]
        // A server without a status entry is left out like an unavailable one; the empty array
        // makes `flatMap` drop it.
        if (!status || isRemoteServerUnavailable({ remoteServerId: connectionKey }, status)) return []
        return { connectionKey, label: stripDesktopLabelPrefix(server.label), status }
      }),
    [servers, statuses],
  )
}

export function useMachineLabel(connectionKey: string | undefined): string | undefined {
  const label = remoteServers(({ servers }) => findServer(servers, connectionKey)?.label)
  // If no server matches, the key itself serves as the label, so the result is undefined only when
  // no key was passed either.
  return label === undefined ? connectionKey : stripDesktopLabelPrefix(label)
}

export function useMachinePlatform(connectionKey: string | undefined): string | undefined {
  return remoteServers(({ servers }) => findServer(servers, connectionKey)?.platform)
}
