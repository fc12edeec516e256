import type { StateCreator, StoreApi } from 'zustand'
import { persist, type PersistStorage, type StorageValue } from 'zustand/middleware'

export type StoreStorage<Saved> = PersistStorage<Saved, Promise<void>>

type Options<State, Saved> = {
  name: string
  version: number
  storage: StoreStorage<Saved>
  /** Selects the part of the state to save. Must return the same object while that part hasn't changed. */
  partialize: (state: State) => Saved
  merge: (saved: unknown, current: State) => State
  migrate?: (saved: unknown, version: number) => Saved
  reportReadFailure: (error: unknown) => void
}

/**
 * Persists a store, and never overwrites a record before reading it. Zustand's `persist` alone saves on every
 * change, even during the first read, and leaves the store unhydrated for good if that read fails. Here
 * changes wait until the record has been read and merged. After a failed read the store starts with its
 * defaults, and its next change first retries the read.
 */
export function persisted<State extends object, Saved>(
  creator: StateCreator<State, [], []>,
  { storage, reportReadFailure, migrate, merge, ...options }: Options<State, Saved>,
): StateCreator<State, [], [['zustand/persist', Saved]]> {
  let phase: 'reading' | 'read' | 'unreadable' = 'reading'
  let hasReadRecord = false
  let hasHeldBackChange = false
  let savedAtFailure: Saved | undefined
  let store: StoreApi<State>

  /**
   * Returns the record, migrated to the current version. Null if there is none, or if it can't be read or
   * migrated.
   */
  async function read(name: string): Promise<StorageValue<Saved> | null> {
    try {
      const record = await storage.getItem(name)
      hasReadRecord = true
      if (!record || record.version === options.version || !migrate) return record
      return { state: migrate(record.state, record.version ?? 0), version: options.version }
    } catch (error) {
      reportReadFailure(error)
      return null
    }
  }

  async function readAgain(): Promise<void> {
    phase = 'reading'
    const record = await read(options.name)
    phase = hasReadRecord ? 'read' : 'unreadable'
    savedAtFailure = options.partialize(store.getState())
    if (hasReadRecord) store.setState(mergeIfSound(record?.state, store.getState()), true)
  }

  /**
   * Treats a damaged record as missing. Otherwise the store would stay unhydrated, and its window would load
   * forever.
   */
  function mergeIfSound(saved: unknown, current: State): State {
    try {
      return merge(saved, current)
    } catch (error) {
      reportReadFailure(error)
      return merge(undefined, current)
    }
  }

  const guarded: PersistStorage<Saved, Promise<void>> = {
    getItem: read,
    removeItem: (name) => storage.removeItem(name),
    setItem: async (name, value) => {
      if (phase === 'read') return storage.setItem(name, value)
      if (phase === 'reading') hasHeldBackChange = true
      else if (value.state !== savedAtFailure) return readAgain()
    },
  }

  return persist(
    (set, get, api) => {
      store = api
      return creator(set, get, api)
    },
    {
      ...options,
      merge: mergeIfSound,
      storage: guarded,
      onRehydrateStorage: () => (state) => {
        if (!state || phase === 'read') return
        phase = hasReadRecord ? 'read' : 'unreadable'
        savedAtFailure = options.partialize(state)
        const record = { state: savedAtFailure, version: options.version }
        if (hasHeldBackChange) void guarded.setItem(options.name, record)
      },
    },
  )
}
