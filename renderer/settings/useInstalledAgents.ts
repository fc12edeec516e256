import { agentAuthMissing } from '../agents/presentationStatus.ts'
import { mergeInstalledAgentStatuses, useHostAgentStatusLists } from '../agents/statuses/hostAgentStatuses.ts'

/** Returns the installed agents of a paired host or this machine, and the kinds that need a sign-in. */
export function useInstalledAgents(connectionKey: string | undefined) {
  const { windows: native, wsl } = useHostAgentStatusLists(connectionKey)
  return {
    installedAgents: mergeInstalledAgentStatuses(native, wsl),
    attentionAgentKinds: new Set([...native, ...wsl].filter(agentAuthMissing).map(({ kind }) => kind)),
  }
}
