/*
 * Fetches one page of older completed turns through the session and cursor kept for the thread,
 * moves the cursor on, and then adds the turns to the store.
 */
import { NEGOTIATED_READ_LIMITS } from '../../contracts/wire/readLimits.ts'
import { RemoteTurnsPaging } from '../../runtime/history/viewedThreads.ts'
import { useAppStore } from '../../state/app/store.ts'
import { OLDER_TURNS_PAGE } from '../limits.ts'
import { readCompletedTurns } from './completedTurnTimes.ts'

/** Loads older completed turns of a thread from its host. Resolves true if there are more. */
export async function loadOlderRemoteTurns(threadId: string): Promise<boolean> {
  const paging = RemoteTurnsPaging.read(threadId)
  const { session, cursor } = paging ?? {}
  if (!paging || !session || !cursor) return false
  const page = await session.withClient((client) =>
    client.boundedThreadTurns({
      threadId: session.hostId,
      cursor,
      limit: OLDER_TURNS_PAGE,
      ...NEGOTIATED_READ_LIMITS,
    }),
  )
  // Advancing comes before the store update: if it is refused, the fetched page is dropped and the
  // result is false, even if the host has more turns.
  if (!RemoteTurnsPaging.advance(threadId, paging, page.completedTurnsNextCursor)) return false
  useAppStore.getState().hydrateThreadCompletedTurns(threadId, readCompletedTurns(page.turns))
  return page.completedTurnsNextCursor !== null
}
