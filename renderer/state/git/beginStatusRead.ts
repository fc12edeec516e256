const newest = new Map<string, number>()
let begun = 0

/**
 * A host may answer a slow read after a later one, and git review would go back to the branch from before. Call this
 * before asking; the answer says of a checkout, by its key in the store, whether nothing newer is known of it.
 */
export function beginStatusRead(): (storeKey: string) => boolean {
  begun += 1
  const turn = begun
  return (storeKey) => {
    if ((newest.get(storeKey) ?? 0) > turn) return false
    newest.set(storeKey, turn)
    return true
  }
}
