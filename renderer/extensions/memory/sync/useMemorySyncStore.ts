import { create } from 'zustand'

export type MemorySyncProgress = {
  phase: 'exporting' | 'syncing' | 'propagating'
  /**
   * The number of the host that is being synced, starting at 1. It is 0 while this machine exports its own
   * memories.
   */
  current: number
  total: number
  hostLabel?: string
}

export type MemoryNotice = { kind: 'info' | 'warning' | 'success' | 'error'; text: string }

type MemorySyncState = {
  syncing: boolean
  syncProgress: MemorySyncProgress | null
  dreaming: boolean
  dreamStartedAt: number | null
  undoing: boolean
  notice: MemoryNotice | null
  setSyncing: (syncing: boolean) => void
  setSyncProgress: (progress: MemorySyncProgress) => void
  setDreaming: (dreaming: boolean, startedAt?: number) => void
  setUndoing: (undoing: boolean) => void
  setNotice: (notice: MemoryNotice | null) => void
}

/**
 * Running operations on the memory, and the result of the last one. They continue when the user leaves the
 * page.
 */
export const useMemorySyncStore = create<MemorySyncState>()((set) => ({
  syncing: false,
  syncProgress: null,
  dreaming: false,
  dreamStartedAt: null,
  undoing: false,
  notice: null,
  setSyncing: (syncing) => set(syncing ? { syncing } : { syncing, syncProgress: null }),
  setSyncProgress: (syncProgress) => set({ syncProgress }),
  setDreaming: (dreaming, startedAt = Date.now()) =>
    set({ dreaming, dreamStartedAt: dreaming ? startedAt : null }),
  setUndoing: (undoing) => set({ undoing }),
  setNotice: (notice) => set({ notice }),
}))
