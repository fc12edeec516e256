import { create } from 'zustand'

interface BrowserDock {
  /** The element that the docked browser covers. There is one at most. */
  slotEl: HTMLElement | null
  setSlotEl: (element: HTMLElement | null) => void
}

export const useBrowserDockStore = create<BrowserDock>()((set) => ({
  slotEl: null,
  setSlotEl: (slotEl) => set({ slotEl }),
}))
