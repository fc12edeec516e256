import { create } from 'zustand'

interface DroppedRuntimeInterests {
  droppedRuntimeThreadsByWire: Readonly<Record<string, number>>
  droppedRuntimeThreadCount: number
  setDroppedRuntimeThreadCount(count: number, wire: string): void
}

/**
 * Counts the watched threads that exceed a host's limit, so that the user can be told. Each wire (event
 * socket) reports its own count.
 */
export const useDroppedRuntimeInterestsStore = create<DroppedRuntimeInterests>()((set, get) => ({
  droppedRuntimeThreadsByWire: {},
  droppedRuntimeThreadCount: 0,
  setDroppedRuntimeThreadCount(count, wire) {
    const { [wire]: current = 0, ...others } = get().droppedRuntimeThreadsByWire
    if (current === count) return
    const byWire = count > 0 ? { ...others, [wire]: count } : others
    set({
      droppedRuntimeThreadsByWire: byWire,
      droppedRuntimeThreadCount: Object.values(byWire).reduce((sum, each) => sum + each, 0),
    })
  },
}))

export function resetDroppedRuntimeInterests(): void {
  useDroppedRuntimeInterestsStore.setState({ droppedRuntimeThreadsByWire: {}, droppedRuntimeThreadCount: 0 })
}
