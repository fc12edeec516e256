/*
 * Holds the browser's downloads, filled by a full list and then changed one entry at a time by id.
 */
import { create } from 'zustand'
import type { BrowserDownload } from '../../contracts/records/hosts/browser.ts'

interface BrowserDownloads {
  /** Sorted from newest to oldest. */
  downloads: readonly BrowserDownload[]
  setDownloads: (downloads: readonly BrowserDownload[]) => void
  upsertDownload: (download: BrowserDownload) => void
  removeDownload: (id: string) => void
}

export const useBrowserDownloadsStore = create<BrowserDownloads>()((set) => ({
  downloads: [],
  // Stores the list as given, so the caller must pass it already sorted.
  setDownloads: (downloads) => set({ downloads }),
  upsertDownload: (download) =>
    set(({ downloads }) => {
      const index = downloads.findIndex(({ id }) => id === download.id)
      // A known download keeps its place, so updates don't move rows.
      if (index >= 0) return { downloads: downloads.with(index, download) }
      // Start times 30 and 10 plus a new 20 become 30, 20, 10.
      return { downloads: [...downloads, download].toSorted((a, b) => b.startTime - a.startTime) }
    }),
  removeDownload: (id) =>
    set(({ downloads }) => ({ downloads: downloads.filter((download) => download.id !== id) })),
}))
