import { createStore, useStore } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'

/** Whether the projects and threads of a desktop window's own back end are loaded. */
export type ManagedRootCatalogStatus =
  | { status: 'starting' | 'ready' }
  | { status: 'failed'; message: string; retrying: boolean }

const store = createStore<ManagedRootCatalogStatus>(() => ({ status: 'starting' }))

export const managedRootCatalogStatus = store.getState
export const subscribeManagedRootCatalogStatus: (listener: () => void) => () => void = store.subscribe
export const useManagedRootCatalogStatus = (): ManagedRootCatalogStatus => useStore(store)

/** Resolves once the first page of the back end's projects and threads was read. */
export function managedRootCatalogRead(): Promise<void> {
  return new Promise((resolve) => {
    const check = () => {
      if (store.getState().status !== 'ready') return
      stop()
      resolve()
    }
    const stop = store.subscribe(check)
    check()
  })
}

export function publishManagedRootCatalogStatus(status: ManagedRootCatalogStatus): void {
  if (!isSameData(store.getState(), status)) store.setState(status, true)
}
