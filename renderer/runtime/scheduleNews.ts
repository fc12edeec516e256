const listeners = new Set<() => void>()

/**
 * Accepts any event of a host, and ignores the others. Few views show schedules, so all of them reload,
 * whichever host changed.
 */
export function noteScheduleEvent({ type }: { type: string }): void {
  if (type === 'schedules-changed') for (const listener of listeners) listener()
}

export function onScheduleNews(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
