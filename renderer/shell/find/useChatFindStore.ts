import { create } from 'zustand'
import { createFindCursorSlice, type FindCursor } from './createFindCursorSlice.ts'

/** Find in one conversation at a time. The query stays for the next. */
export const useChatFindStore = create<
  FindCursor & { activeThreadId: string | null; open: (threadId: string) => void; close: () => void }
>()((set, get) => ({
  ...createFindCursorSlice(set, get),
  activeThreadId: null,
  open: (activeThreadId) => set({ activeThreadId, openToken: get().openToken + 1 }),
  close: () => get().activeThreadId !== null && set({ activeThreadId: null }),
}))
