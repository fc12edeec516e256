/** Returns the ids of the threads that a host event concerns. */
export function supervisorEventThreadIds(event: unknown): string[] {
  const { threadId, batches } = (event ?? {}) as { threadId?: unknown; batches?: unknown }
  const named = Array.isArray(batches)
    ? batches.map((batch: { threadId?: unknown } | null) => batch?.threadId)
    : [threadId]
  return [...new Set(named.filter((id) => typeof id === 'string'))]
}
