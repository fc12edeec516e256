/** Works through the items with at most `limit` at a time. One that fails is skipped, so this never rejects. */
export async function forEachLimited<Item>(
  items: Iterable<Item>,
  limit: number,
  work: (item: Item) => Promise<unknown>,
): Promise<void> {
  // One iterator for all, from which each takes the next item.
  const waiting = [...items].values()
  async function takeTurns(): Promise<void> {
    for (const item of waiting) await work(item).catch(() => undefined)
  }
  await Promise.all(Array.from({ length: limit }, takeTurns))
}
