const listeners = new Set<() => void>()

/**
 * Call this with every event from a host. If schedules have changed, all views of schedules reload, whichever
 * host they show, because there are only a few.
 */
export function noteScheduleEvent({ type }: { type: string }): void {
  if (type === 'schedules-changed') for (const listener of listeners) listener()
}

export function onScheduleNews(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
