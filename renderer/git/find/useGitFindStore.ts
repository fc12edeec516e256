import { create } from 'zustand'
import { createFindCursorSlice, type FindCursor } from '../../shell/find/createFindCursorSlice.ts'

/** The search in the diffs of git review when it fills the window. The query is kept for the next time. */
export const useGitFindStore = create<
  FindCursor & { isOpen: boolean; open: () => void; close: () => void }
>()((set, get) => ({
  ...createFindCursorSlice(set, get),
  isOpen: false,
  open: () => set({ isOpen: true, openToken: get().openToken + 1 }),
  close: () => get().isOpen && set({ isOpen: false }),
}))
