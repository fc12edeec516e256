/*
 * Derives sign-in entries from the server switches. Servers of the user and of the project are
 * probed separately, since a project's servers need its location, and each entry then reads the
 * state of its own group.
 */
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { useMcpProbeStates } from '../../extensions/mcp/useMcpProbeStates.ts'
import { mcpServerOauthUrl, useMcpServerOauth } from '../../extensions/mcp/useMcpServerOauth.ts'
import type { McpServerToggle } from './buildMcpServerToggles.ts'

export type McpSignInEntry = { id: string; name: string; busy: boolean; signIn: () => void }

export function useMcpSignInEntries(toggles: readonly McpServerToggle[]): McpSignInEntry[] {
  // The project's toggles all carry the same location, so the first one found will do.
  const location = toggles.find(({ oauth }) => oauth?.projectLocation)?.oauth?.projectLocation
  const ofUser = useScope(toggles.filter(({ oauth }) => !oauth?.projectLocation))
  const ofProject = useScope(
    toggles.filter(({ oauth }) => oauth?.projectLocation),
    location,
  )

  return toggles.flatMap(({ id, name, oauth }) => {
    const url = oauth && mcpServerOauthUrl(oauth.server)
    if (!url) return []
    const { server } = oauth
    const { states, probe, authenticatedUrls, busyServerIds, authenticate } = oauth.projectLocation
      ? ofProject
      : ofUser
    // The probe's state may still say `auth-required` right after a sign-in, so the authenticated
    // URLs are checked as well.
    if (authenticatedUrls.has(url) || states[server.id]?.status !== 'auth-required') return []
    // Probes again only after a successful sign-in, which refreshes the server's state.
    const signIn = () => void authenticate(server).then((isSignedIn) => isSignedIn && probe(server))
    return { id, name, busy: busyServerIds.has(server.id), signIn }
  })
}

function useScope(toggles: readonly McpServerToggle[], location?: ProjectLocation) {
  // Leave out local servers: they have no sign-in, and a probe would start their program.
  const servers = toggles.flatMap(({ oauth }) =>
    oauth && mcpServerOauthUrl(oauth.server) ? oauth.server : [],
  )
  return { ...useMcpProbeStates(servers, location), ...useMcpServerOauth(location, servers.length > 0) }
}
