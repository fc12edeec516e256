import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { hostAdapterForThreadId } from '../../remote/adapters/hostAdapterFor.ts'
import { onHostReached } from '../../runtime/connections/onHostReached.ts'
import { getThread } from '../../state/selectors/records.ts'
import { probeHostThreadPresence } from '../../threads/actions/outcomes/probeHostThreadPresence.ts'

/** What ends the wait for their host, by thread that was seen while that was away. */
const untold = new Map<string, () => void>()

/** Tells the thread's host that the user has seen it. */
export function acknowledgeThread(threadId: string): Promise<unknown> | undefined {
  const host = hostAdapterForThreadId(threadId)
  return host?.sendThreadCommand({ kind: 'acknowledge', threadId: host.hostId })
}

/**
 * The same for the end of a turn. A host that is away is told once it is there, wherever the user has gone meanwhile: it is
 * always away when a page opens with the thread that was left open.
 */
export function acknowledgeEnd(threadId: string): void {
  acknowledgeThread(threadId)?.catch(() => {
    if (!untold.has(threadId))
      untold.set(
        threadId,
        onHostReached(() => void tellAgain(threadId)),
      )
    // The host may have come back before the message was given up.
    void tellAgain(threadId)
  })
}

async function tellAgain(threadId: string): Promise<void> {
  const host = hostAdapterForThreadId(threadId)
  const presence = host && (await probeHostThreadPresence(host, threadId))
  if (presence === 'unknown') return
  untold.get(threadId)?.()
  if (!untold.delete(threadId) || presence !== 'present') return
  // By its newest row, another turn has ended since, which is news to the user, too.
  const status = getThread(threadId)?.status
  if (status === 'finished' || status === 'error') return
  // At worst the user is told of it once more.
  ignoreFailure(acknowledgeThread(threadId))
}
