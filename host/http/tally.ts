/** Keeps a count per client, and drops clients whose count reaches zero. */
export type Tally = {
  /** Adds to the client's count, and returns the new count. */
  add(clientId: string, amount: number): number
}

export function createTally(): Tally {
  const counts = new Map<string, number>()
  return {
    add(clientId, amount) {
      const count = (counts.get(clientId) ?? 0) + amount
      if (count > 0) counts.set(clientId, count)
      else counts.delete(clientId)
      return count
    },
  }
}
