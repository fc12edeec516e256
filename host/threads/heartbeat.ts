import { isTurnActiveStatus, type Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { writeIfRoom } from '../store/diskFailure.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import type { ThreadParts } from './threadParts.ts'

const NAME = 'aliveAt'
const NOTE_EVERY_MS = 5000

/**
 * Regularly stores the time while agents work, so that after a kill the next start knows when their turns
 * ended. Otherwise, a whole night could count as work, and the user's later changes as the agent's.
 */
export function startHeartbeat({ host: { catalog, store }, threads }: ThreadParts): () => void {
  const isAtWork = (threadId: string) => isTurnActiveStatus(catalog.thread(threadId)?.status ?? 'inactive')
  const timer = setInterval(() => {
    if (threads.liveThreadIds().some(isAtWork))
      writeIfRoom(() => store.quickTransaction(() => writeHostValue(store, NAME, Date.now())))
  }, NOTE_EVERY_MS).unref()
  return () => clearInterval(timer)
}

/** If the host was killed during a turn, returns the latest time at which that turn can have ended. */
export function endOfCutTurn(store: Store, { activeTurnStartedAt }: Thread): string {
  const seenAt = Math.max(readHostValue<number>(store, NAME) ?? 0, Date.parse(activeTurnStartedAt ?? '') || 0)
  return new Date(Math.min(Date.now(), seenAt + NOTE_EVERY_MS)).toISOString()
}
