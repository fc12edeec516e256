import type { ProviderLoginWatcher } from '../../../agents/providerLoginWatchers.ts'
import { refreshAgentStatusOn } from '../../../agents/statuses/detectAgents.ts'

const POLL_MS = 3000
const GIVE_UP_MS = 600_000

/** Polls the project's host until the agent is signed in, for at most ten minutes. */
export const watchSignInByPolling: ProviderLoginWatcher = ({ status, project, onAuthenticated }) => {
  if (status.authState === 'authenticated') return () => undefined
  let isStopped = false
  let nextPoll = setTimeout(() => void poll(), POLL_MS)
  const deadline = setTimeout(stop, GIVE_UP_MS)

  async function poll(): Promise<void> {
    // On failure, the next poll tries again.
    const found = await refreshAgentStatusOn(status, project?.remoteServerId).catch(() => undefined)
    if (isStopped) return
    if (found?.authState === 'authenticated') {
      stop()
      onAuthenticated()
    } else nextPoll = setTimeout(() => void poll(), POLL_MS)
  }

  function stop(): void {
    isStopped = true
    clearTimeout(nextPoll)
    clearTimeout(deadline)
  }
  return stop
}
