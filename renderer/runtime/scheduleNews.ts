const listeners = new Set<() => void>()

/**
 * Call this with every event from a host. Irrelevant ones are ignored. Few views show schedules, so all of
 * them reload, whichever host changed.
 */
export function noteScheduleEvent({ type }: { type: string }): void {
  if (type === 'schedules-changed') for (const listener of listeners) listener()
}

export function onScheduleNews(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
