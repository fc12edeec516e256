import { useEffect } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { loadAgentSlashCommands } from '../../../remote/browserClient/loadAgentSlashCommands.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'

/** Loads the slash commands of an agent on a paired host, because the host lists its agents without them. */
export function useEnsureRemoteAgentSlashCommands(
  hostId: string | undefined,
  agentKind: string | undefined,
  isEnabled = true,
): void {
  const isMissing = useRemoteServersStore(({ runtime }) => {
    const host = hostId ? runtime[hostId] : undefined
    if (host?.status !== 'online') return false
    const { windows = [], wsl = [] } = host.agentStatuses ?? {}
    return ![...windows, ...wsl].find(({ kind }) => kind === agentKind)?.capabilities.slashCommands
  })
  useEffect(() => {
    if (isEnabled && isMissing && hostId && agentKind)
      ignoreFailure(loadAgentSlashCommands(hostId, agentKind))
  }, [hostId, agentKind, isEnabled, isMissing])
}
