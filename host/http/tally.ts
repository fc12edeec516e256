/** Counts something for each client, and forgets those that have none left. */
export type Tally = {
  /** Answers how much there is now. */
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
