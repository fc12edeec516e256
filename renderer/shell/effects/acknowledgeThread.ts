import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { hostAdapterForThreadId } from '../../remote/adapters/hostAdapterFor.ts'
import { onHostReached } from '../../runtime/connections/onHostReached.ts'
import { getThread } from '../../state/selectors/records.ts'
import { probeHostThreadPresence } from '../../threads/actions/outcomes/probeHostThreadPresence.ts'

/**
 * Threads that the user has seen while their host was offline, each with a function that stops waiting for
 * the host.
 */
const untold = new Map<string, () => void>()

/** Tells a thread's host that the user has seen the thread. */
export function acknowledgeThread(threadId: string): Promise<unknown> | undefined {
  const host = hostAdapterForThreadId(threadId)
  return host?.sendThreadCommand({ kind: 'acknowledge', threadId: host.hostId })
}

/**
 * Tells the host that the user has seen the end of a turn. If the host is offline, tells it once it is back,
 * even if the user has left the thread. This is usual when a page opens with its last thread, because the
 * host isn't connected yet.
 */
export function acknowledgeEnd(threadId: string): void {
  acknowledgeThread(threadId)?.catch(() => {
    if (!untold.has(threadId))
      untold.set(
        threadId,
        onHostReached(() => void tellAgain(threadId)),
      )
    // The host may have come back online before the request failed, so also try again at once.
    void tellAgain(threadId)
  })
}

async function tellAgain(threadId: string): Promise<void> {
  const host = hostAdapterForThreadId(threadId)
  const presence = host && (await probeHostThreadPresence(host, threadId))
  if (presence === 'unknown') return
  untold.get(threadId)?.()
  if (!untold.delete(threadId) || presence !== 'present') return
  // Another turn may have ended since the user saw the thread. Don't acknowledge the thread then, because the
  // user hasn't seen the end of that turn.
  const status = getThread(threadId)?.status
  if (status === 'finished' || status === 'error') return
  // A failure is ignored: at worst, the user is notified once more.
  ignoreFailure(acknowledgeThread(threadId))
}
