/** Processes the items with at most `limit` at a time. Failures are ignored, so this never rejects. */
export async function forEachLimited<Item>(
  items: Iterable<Item>,
  limit: number,
  work: (item: Item) => Promise<unknown>,
): Promise<void> {
  // All workers share this iterator, from which each takes its next item.
  const waiting = [...items].values()
  async function takeTurns(): Promise<void> {
    for (const item of waiting) await work(item).catch(() => undefined)
  }
  await Promise.all(Array.from({ length: limit }, takeTurns))
}
