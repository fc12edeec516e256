/*
 * Combines the servers of one list with their probe results and sign-in state, so that each entry
 * carries the callbacks its row needs. For a paired host, probing and signing in go through
 * `remoteActions`; otherwise the local hooks do the work. A successful sign-in and a finished
 * sign-out both probe the server again, because its status may depend on them.
 */
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import type { McpServerSource } from '../mcpServerSource.ts'
import { type McpProbeState, useMcpProbeStates } from '../useMcpProbeStates.ts'
import { mcpServerOauthUrl, useMcpServerOauth } from '../useMcpServerOauth.ts'
import type { McpRemoteActions } from './serverActions.ts'

/**
 * One shared array, so that the hooks get the same reference in every render without a source.
 */
const NONE: readonly McpServerConfig[] = []

export type ListedServer = {
  source: McpServerSource
  server: McpServerConfig
  probeState: McpProbeState
  probe: () => void
  signIn: { isSignedIn: boolean; isBusy: boolean; start: () => void; end: () => void }
}

/** Returns the servers of one list with their status. */
export function useListedServers(
  source: McpServerSource | undefined,
  remoteActions: McpRemoteActions | undefined,
): ListedServer[] {
  const { servers = NONE, project } = source ?? {}
  const { states, probe } = useMcpProbeStates(
    servers,
    project?.location,
    remoteActions && (({ id }) => remoteActions.probe(project?.id, id)),
  )
  // Hooks must run in the same order in every render, so the return for a missing source comes
  // after them.
  const oauth = useMcpServerOauth(project?.location, source !== undefined && !remoteActions)
  if (!source) return []

  // The status to show while there is no probe result: `disabled` for a server that is switched
  // off, `idle` on a paired host, and `checking` on this machine.
  const unprobed = (enabled: boolean) =>
    enabled ? (remoteActions ? 'idle' : 'checking') : ('disabled' as const)
  return servers.map((server) => {
    const { id, enabled } = server
    const remote = remoteActions?.oauth
    async function start(): Promise<void> {
      const isSignedIn = remote
        ? await remote.authenticate(project?.id, server)
        : await oauth.authenticate(server)
      if (isSignedIn) probe(server)
    }
    async function end(): Promise<void> {
      await (remote ? remote.signOut(project?.id, server) : oauth.signOut(server))
      probe(server)
    }
    return {
      source,
      server,
      probeState: states[id] ?? { status: unprobed(enabled) },
      probe: () => probe(server),
      signIn: {
        isSignedIn: remote
          ? remote.authenticated(project?.id, id)
          : oauth.authenticatedUrls.has(mcpServerOauthUrl(server) ?? ''),
        isBusy: remote ? remote.busy(project?.id, id) : oauth.busyServerIds.has(id),
        // Ignore the returned promises, because `start` and `end` show their errors themselves.
        start: () => void start(),
        end: () => void end(),
      },
    }
  })
}
