import { create } from 'zustand'

interface BrowserDock {
  /** The element that the docked browser covers. There is one at most. */
  slotEl: HTMLElement | null
  /** The side panel shows its slot. Another tab may have been chosen last, and closed since. */
  isShownInPanel: boolean
  setSlotEl: (element: HTMLElement | null) => void
}

export const useBrowserDockStore = create<BrowserDock>()((set) => ({
  slotEl: null,
  isShownInPanel: false,
  setSlotEl: (slotEl) => set({ slotEl }),
}))
