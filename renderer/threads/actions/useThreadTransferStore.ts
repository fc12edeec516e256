import { create } from 'zustand'

/** The dialog for moving a thread to another machine shows while there is a source. */
export const useThreadTransferStore = create<{
  sourceThreadId: string | null
  request: (sourceThreadId: string) => void
  close: () => void
}>()((set) => ({
  sourceThreadId: null,
  request: (sourceThreadId) => set({ sourceThreadId }),
  close: () => set({ sourceThreadId: null }),
}))
