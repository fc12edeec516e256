import type { StateCreator, StoreApi } from 'zustand'
import { persist, type PersistStorage, type StorageValue } from 'zustand/middleware'

export type StoreStorage<Saved> = PersistStorage<Saved, Promise<void>>

type Options<State, Saved> = {
  name: string
  version: number
  storage: StoreStorage<Saved>
  /** Must return the same object while nothing saved has changed. */
  partialize: (state: State) => Saved
  merge: (saved: unknown, current: State) => State
  migrate?: (saved: unknown, version: number) => Saved
  reportReadFailure: (error: unknown) => void
}

/**
 * Persists a store and never writes over a record that it hasn't read. The library alone saves on every change,
 * also while the first read is under way, and leaves the store unhydrated for good when that read fails. Here
 * changes wait until the record has been read and merged; after a failed read the store starts from nothing, and
 * its next change first tries to read the record again.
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

  /** The record in today's form. None when there is none, or none that can be brought there. */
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

  /** A damaged record counts as none: the library would leave the store unhydrated, and its window loading. */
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
