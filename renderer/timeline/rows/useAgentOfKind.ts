import { useHostAgentStatusLists } from '../../agents/statuses/hostAgentStatuses.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'

/** Returns a function that finds an agent on the thread's host. Prefers agents outside of WSL. */
export function useAgentOfKind(thread: Thread | undefined) {
  const { windows, wsl } = useHostAgentStatusLists(thread?.remoteServerId)
  return (kind: string | undefined) => [...windows, ...wsl].find((agent) => agent.kind === kind)
}
