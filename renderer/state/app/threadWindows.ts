/*
 * Holds a set of thread ids and replaces it only when its members change.
 */
import { create } from 'zustand'
import { quiet } from './quiet.ts'

/** The threads shown in standalone windows of their own. */
export const useThreadWindowsStore = create<{
  ownWindowThreadIds: ReadonlySet<string>
  setOwnWindowThreadIds: (threadIds: Iterable<string>) => void
}>()(
  quiet((set, get) => ({
    ownWindowThreadIds: new Set(),
    setOwnWindowThreadIds: (threadIds) => {
      const next = new Set(threadIds)
      const held = get().ownWindowThreadIds
      // A new Set is never identical to the held one, so `quiet` alone would let it through. Equal
      // sizes and no unknown id mean equal sets.
      if (next.size !== held.size || [...next].some((id) => !held.has(id))) set({ ownWindowThreadIds: next })
    },
  })),
)
