/*
 * Lets components share two elements and a row height for each thread id through a zustand store.
 * Passing null or 0 drops the thread's key, so that no stale entry stays behind.
 */
import { create } from 'zustand'
import { dropKey } from '../../state/app/recordKeys.ts'

type Slot = 'control' | 'status'

/** Elements above each thread's composer, for parts of the conversation that move with the composer. */
export const useComposerBubbleSlotStore = create<
  Record<Slot, Record<string, HTMLElement>> & {
    rowHeight: Record<string, number>
    setSlot: (threadId: string, slot: Slot, element: HTMLElement | null) => void
    setRowHeight: (threadId: string, height: number) => void
  }
>()((set, get) => ({
  control: {},
  status: {},
  rowHeight: {},
  setSlot(threadId, slot, element) {
    const elements = get()[slot]
    set({ [slot]: element ? { ...elements, [threadId]: element } : dropKey(elements, threadId) })
  },
  setRowHeight(threadId, height) {
    const { rowHeight } = get()
    // A missing height counts as 0, so repeating a height doesn't notify subscribers.
    if ((rowHeight[threadId] ?? 0) === height) return
    set({ rowHeight: height ? { ...rowHeight, [threadId]: height } : dropKey(rowHeight, threadId) })
  },
}))
