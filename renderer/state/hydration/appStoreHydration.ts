import { useAppStore } from '../app/store.ts'

/**
 * Calls the listener when the application store starts to load its saved state, and when it has finished.
 * Returns the unsubscribe function.
 */
export function subscribeAppStoreHydration(listener: () => void): () => void {
  const stops = [useAppStore.persist.onHydrate(listener), useAppStore.persist.onFinishHydration(listener)]
  return () => stops.forEach((stop) => stop())
}

export function hasAppStoreHydrated(): boolean {
  return useAppStore.persist.hasHydrated()
}
