/*
 * A number for each paired host that changes when its connection is lost, replaced or restarted. Data that
 * was read under an older generation may be stale, so its readers drop it and read again.
 */

/** Entries of removed hosts are kept, so that a host that is paired again never reuses a generation. */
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
