import { create } from 'zustand'

interface BrowserDock {
  /** The element over which the docked browser is positioned. There is at most one. */
  slotEl: HTMLElement | null
  /**
   * Whether the side panel shows the browser. The panel's selected tab isn't enough to decide this, because
   * that tab may have been closed.
   */
  isShownInPanel: boolean
  setSlotEl: (element: HTMLElement | null) => void
}

export const useBrowserDockStore = create<BrowserDock>()((set) => ({
  slotEl: null,
  isShownInPanel: false,
  setSlotEl: (slotEl) => set({ slotEl }),
}))
