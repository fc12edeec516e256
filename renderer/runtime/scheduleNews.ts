const listeners = new Set<() => void>()

/** Takes any event of a host. Few screens show schedules, so all of them look again, whichever host it was. */
export function noteScheduleEvent({ type }: { type: string }): void {
  if (type === 'schedules-changed') for (const listener of listeners) listener()
}

export function onScheduleNews(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
