/*
 * Holds the list of browser credentials, a counter that signals when it is outdated, and the id of
 * one being deleted.
 */
import { create } from 'zustand'
import type { BrowserCredential } from '../../contracts/records/hosts/browser.ts'

interface BrowserCredentials {
  credentials: readonly BrowserCredential[]
  /** Incremented when the credentials on the host have changed and must be reloaded. */
  revision: number
  deletingId: string | null
  setCredentials: (credentials: readonly BrowserCredential[]) => void
  invalidate: () => void
  setDeletingId: (id: string | null) => void
}

export const useBrowserCredentialsStore = create<BrowserCredentials>()((set) => ({
  credentials: [],
  revision: 0,
  deletingId: null,
  setCredentials: (credentials) => set({ credentials }),
  // Leaves the outdated list in place, so it stays readable until setCredentials replaces it.
  invalidate: () => set(({ revision }) => ({ revision: revision + 1 })),
  setDeletingId: (deletingId) => set({ deletingId }),
}))
