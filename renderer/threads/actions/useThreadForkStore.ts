import { create } from 'zustand'

/** The fork dialog shows while there is a source. */
export const useThreadForkStore = create<{
  sourceThreadId: string | null
  /** The last item to copy; without one, everything is. */
  throughItemId: string | undefined
  request: (sourceThreadId: string, throughItemId?: string) => void
  close: () => void
}>()((set) => ({
  sourceThreadId: null,
  throughItemId: undefined,
  request: (sourceThreadId, throughItemId) => set({ sourceThreadId, throughItemId }),
  close: () => set({ sourceThreadId: null, throughItemId: undefined }),
}))
