import type { StoreApi } from 'zustand'
import { shallow } from 'zustand/shallow'
import { readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'

type StoredRecord = Record<string, unknown>

const asRecord = (value: unknown): StoredRecord | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as StoredRecord) : null

/**
 * Reads what a store has saved in this browser. Also accepts records that wrap the fields in `state`, as
 * Zustand's `persist` does.
 */
export function readPersistedState(key: string): StoredRecord | null {
  const stored = asRecord(readStoredJson(key))
  return asRecord(stored?.state) ?? stored
}

/**
 * Saves part of a store in this browser whenever it changes. Writes only the changed fields, because another
 * window may have saved newer values of the other fields. Returns a function that stops this.
 */
export function mirrorStoreToLocalStorage<State>(
  store: Pick<StoreApi<State>, 'getState' | 'subscribe'>,
  key: string,
  select: (state: State) => StoredRecord,
): () => void {
  let lastSeen = select(store.getState())
  return store.subscribe((state) => {
    const selected = select(state)
    if (shallow(selected, lastSeen)) return
    const changed = Object.entries(selected).filter(([name, value]) => !Object.is(value, lastSeen[name]))
    lastSeen = selected
    writeStoredJson(key, { ...selected, ...readPersistedState(key), ...Object.fromEntries(changed) })
  })
}
