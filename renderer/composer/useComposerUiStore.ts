/*
 * Keeps one entry per thread id and copies the record on each real change instead of mutating it.
 */
import { create } from 'zustand'
import type { PresentationMode } from '../contracts/records/threads/threadConfig.ts'

export type ComposerUi = { presentation: PresentationMode; collapsed: boolean }

type ComposerUiState = {
  byThread: Readonly<Record<string, ComposerUi>>
  setComposerUi: (threadId: string, entry: ComposerUi) => void
  clearComposerUi: (threadId: string) => void
}

/** How each thread's composer is displayed. Other views read this before they send content to a composer. */
export const useComposerUiStore = create<ComposerUiState>()((set) => ({
  byThread: {},
  setComposerUi: (threadId, entry) =>
    set((state) => {
      const known = state.byThread[threadId]
      // Returning the same state object keeps zustand from notifying subscribers, so repeating an
      // equal entry causes no renders.
      if (known?.presentation === entry.presentation && known.collapsed === entry.collapsed) return state
      return { byThread: { ...state.byThread, [threadId]: entry } }
    }),
  clearComposerUi: (threadId) =>
    set((state) => {
      // Copies all entries except this thread's. An unknown id returns the old state, so clearing
      // twice is harmless.
      const { [threadId]: known, ...byThread } = state.byThread
      return known ? { byThread } : state
    }),
}))
