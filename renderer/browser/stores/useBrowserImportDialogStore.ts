/*
 * Shares one open flag, initially false, between otherwise unconnected components.
 */
import { create } from 'zustand'

export const useBrowserImportDialogStore = create<{ open: boolean; setOpen: (open: boolean) => void }>()(
  (set) => ({ open: false, setOpen: (open) => set({ open }) }),
)
