/*
 * A number for each paired host that changes when its connection was lost, replaced or started anew. What was
 * read under an older number may be out of date, so its readers drop it and read again.
 */

/** Kept for hosts that were removed, too: one that comes back must not look like the old connection. */
const generations = new Map<string, number>()

export function connectionGeneration(connectionKey: string | null | undefined): number {
  return generations.get(connectionKey ?? '') ?? 0
}

const listeners = new Set<() => void>()

export function raiseConnectionGeneration(connectionKey: string): void {
  generations.set(connectionKey, connectionGeneration(connectionKey) + 1)
  for (const listener of listeners) listener()
}

export function subscribeConnectionGenerations(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
