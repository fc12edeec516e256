/** A reference-counted set of ids. */
export type Holders = {
  /** Returns a function that releases the id. Calling it again is a no-op. */
  hold: (id: string) => () => void
  has: (id: string) => boolean
  ids: () => Iterable<string>
}

export function createHolders(): Holders {
  const counts = new Map<string, number>()
  return {
    hold: (id) => {
      counts.set(id, (counts.get(id) ?? 0) + 1)
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        const count = (counts.get(id) ?? 1) - 1
        if (count > 0) counts.set(id, count)
        else counts.delete(id)
      }
    },
    has: (id) => counts.has(id),
    ids: () => counts.keys(),
  }
}
