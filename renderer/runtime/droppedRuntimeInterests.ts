import { create } from 'zustand'

interface DroppedRuntimeInterests {
  droppedRuntimeThreadsByWire: Readonly<Record<string, number>>
  droppedRuntimeThreadCount: number
  setDroppedRuntimeThreadCount(count: number, wire: string): void
}

/** Watched threads that a wire had to leave out, because a host takes a limited list. The user is told. */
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
