import { refreshServer } from '../../remote/connect/refresh.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServerRuntime } from '../../remote/servers/types.ts'

const PAUSE_MS = 2000

export const lacksAgentStatuses = (host: RemoteServerRuntime | undefined): boolean =>
  !host?.agentStatuses || (host.agentStatuses.windows.length === 0 && host.agentStatuses.wsl.length === 0)

/**
 * Asks the host for its agents until it reports some. A host that has just started may not know them yet, and
 * nothing can be sent without an agent. Returns a function that stops this.
 */
export function pollMissingAgentStatuses(connectionKey: string): () => void {
  let isStopped = false
  let timer: ReturnType<typeof setTimeout> | undefined
  async function poll() {
    const host = () => remoteServers.getState().runtime[connectionKey]
    if (host()?.status !== 'online' || !lacksAgentStatuses(host())) return
    await refreshServer(connectionKey, { includeAgentStatuses: true })
    if (!isStopped && lacksAgentStatuses(host())) timer = setTimeout(() => void poll(), PAUSE_MS)
  }
  void poll()
  return () => {
    isStopped = true
    clearTimeout(timer)
  }
}
