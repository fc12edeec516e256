import { refreshServer } from '../../remote/connect/refresh.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServerRuntime } from '../../remote/servers/types.ts'

const PAUSE_MS = 2000

export const lacksAgentStatuses = (host: RemoteServerRuntime | undefined): boolean =>
  !host?.agentStatuses || (host.agentStatuses.windows.length === 0 && host.agentStatuses.wsl.length === 0)

/** Without agents nothing can be sent, and a host that has just started may not know them yet. Returns the end. */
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
