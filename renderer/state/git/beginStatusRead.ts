const newest = new Map<string, number>()
let begun = 0

/**
 * Call before reading a status. The returned function takes the checkout's key in the store, and returns
 * whether the result is still the newest. A host may answer a slow read after a later one, and git review
 * would then return to the previous branch.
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
