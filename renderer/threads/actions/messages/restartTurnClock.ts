import { useAppStore } from '../../../state/app/store.ts'

/**
 * Restarts the clock of a thread's turn. Call once the files of a message are uploaded, because no agent was
 * working on the message until then.
 */
export function restartTurnClock(threadId: string): void {
  const activeTurnStartedAt = new Date().toISOString()
  useAppStore.setState(({ threads }) => ({
    threads: threads.map((thread) =>
      thread.id === threadId && thread.activeTurnStartedAt ? { ...thread, activeTurnStartedAt } : thread,
    ),
  }))
}

const TUNNEL_MS = 2000

/**
 * Restarts the turn's clock after a slow delivery, such as after a lost connection, because the host counts
 * from when it has the message.
 */
export async function restartClockOnDelivery<Answer>(
  threadId: string,
  delivery: Promise<Answer>,
): Promise<Answer> {
  const sentAt = Date.now()
  const answer = await delivery
  if (Date.now() - sentAt > TUNNEL_MS) restartTurnClock(threadId)
  return answer
}
