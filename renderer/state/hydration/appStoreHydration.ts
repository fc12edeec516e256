import { useAppStore } from '../app/store.ts'

/** Calls the listener when the store starts to read its record and when it has read it. Returns the unsubscribe. */
export function subscribeAppStoreHydration(listener: () => void): () => void {
  const stops = [useAppStore.persist.onHydrate(listener), useAppStore.persist.onFinishHydration(listener)]
  return () => stops.forEach((stop) => stop())
}

export function hasAppStoreHydrated(): boolean {
  return useAppStore.persist.hasHydrated()
}
