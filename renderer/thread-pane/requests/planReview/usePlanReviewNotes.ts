import { dropRequestDraft, useRequestDraft } from '../formKit/useRequestDraft.ts'
import type { PlanLineComment } from './buildPlanFeedbackPrompt.ts'

type PlanReviewNotes = { notes: readonly PlanLineComment[]; overall: string }

/** What the user has written about a plan. */
export function usePlanReviewNotes(threadId: string, requestId: string) {
  const [review, change] = useRequestDraft(threadId, requestId, (): PlanReviewNotes => ({
    notes: [],
    overall: '',
  }))
  return {
    ...review,
    setNotes: (notes: PlanReviewNotes['notes']) => change(() => ({ notes })),
    setOverall: (overall: string) => change(() => ({ overall })),
  }
}

/** Once the host has taken the answer to the plan. */
export const clearPlanReviewNotes = dropRequestDraft
