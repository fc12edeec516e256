import { useAppStore } from '../../../state/app/store.ts'

/** Call once the files of a message are with the host: while they were on their way, no agent worked on it. */
export function restartTurnClock(threadId: string): void {
  const activeTurnStartedAt = new Date().toISOString()
  useAppStore.setState(({ threads }) => ({
    threads: threads.map((thread) =>
      thread.id === threadId && thread.activeTurnStartedAt ? { ...thread, activeTurnStartedAt } : thread,
    ),
  }))
}

const TUNNEL_MS = 2000

/** The same for a message that waits for its host, as in a tunnel: the host counts from when it has it. */
export async function clockedFromDelivery<Answer>(
  threadId: string,
  delivery: Promise<Answer>,
): Promise<Answer> {
  const sentAt = Date.now()
  const answer = await delivery
  if (Date.now() - sentAt > TUNNEL_MS) restartTurnClock(threadId)
  return answer
}
