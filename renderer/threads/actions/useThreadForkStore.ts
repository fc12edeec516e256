import { create } from 'zustand'

/** The fork dialog is open while `sourceThreadId` is set. */
export const useThreadForkStore = create<{
  sourceThreadId: string | null
  /** The last item to copy. If undefined, the whole conversation is copied. */
  throughItemId: string | undefined
  request: (sourceThreadId: string, throughItemId?: string) => void
  close: () => void
}>()((set) => ({
  sourceThreadId: null,
  throughItemId: undefined,
  request: (sourceThreadId, throughItemId) => set({ sourceThreadId, throughItemId }),
  close: () => set({ sourceThreadId: null, throughItemId: undefined }),
}))
