import { dropRequestDraft, useRequestDraft } from '../formKit/useRequestDraft.ts'
import { buildPlanFeedbackPrompt, type PlanLineComment } from './buildPlanFeedbackPrompt.ts'

type PlanReviewNotes = { notes: readonly PlanLineComment[]; overall: string }

/** What the user has written about a plan. */
export function usePlanReviewNotes(threadId: string, requestId: string, plan: string) {
  const [review, change] = useRequestDraft(
    threadId,
    requestId,
    (): PlanReviewNotes => ({ notes: [], overall: '' }),
    ({ notes, overall }) =>
      notes.length > 0 || overall.trim() ? buildPlanFeedbackPrompt(plan, notes, overall) : '',
  )
  return {
    ...review,
    setNotes: (notes: PlanReviewNotes['notes']) => change(() => ({ notes })),
    setOverall: (overall: string) => change(() => ({ overall })),
  }
}

/** Once the host has taken the answer to the plan. */
export const clearPlanReviewNotes = dropRequestDraft
