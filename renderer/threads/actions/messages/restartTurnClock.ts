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
