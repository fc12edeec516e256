import { create } from 'zustand'
import { dropKey, setKey } from '../../../state/app/recordKeys.ts'
import type { PlanLineComment } from './buildPlanFeedbackPrompt.ts'

type PlanReviewNotes = { requestId: string; notes: readonly PlanLineComment[]; overall: string }

const useNotesStore = create<{ byThread: Record<string, PlanReviewNotes> }>()(() => ({ byThread: {} }))

const noNotes: Omit<PlanReviewNotes, 'requestId'> = { notes: [], overall: '' }

/** What the user has written about a plan. It outlives the dialog and the dock, but not the request. */
export function usePlanReviewNotes(threadId: string, requestId: string) {
  const select = ({ byThread: { [threadId]: held } }: { byThread: Record<string, PlanReviewNotes> }) =>
    held?.requestId === requestId ? held : noNotes
  const change = (patch: Partial<PlanReviewNotes>) =>
    useNotesStore.setState((state) => ({
      byThread: setKey(state.byThread, threadId, { ...select(state), ...patch, requestId }),
    }))
  const { notes, overall } = useNotesStore(select)
  return {
    notes,
    overall,
    setNotes: (next: readonly PlanLineComment[]) => change({ notes: next }),
    setOverall: (next: string) => change({ overall: next }),
  }
}

export function clearPlanReviewNotes(threadId: string, requestId: string): void {
  const { byThread } = useNotesStore.getState()
  if (byThread[threadId]?.requestId === requestId)
    useNotesStore.setState({ byThread: dropKey(byThread, threadId) })
}
