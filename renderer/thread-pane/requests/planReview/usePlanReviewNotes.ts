import { dropRequestDraft, useRequestDraft } from '../formKit/useRequestDraft.ts'
import { buildPlanFeedbackPrompt } from './buildPlanFeedbackPrompt.ts'
import { type PlanNotes, withWritten } from './usePlanSelection.ts'

type PlanReviewNotes = Pick<PlanNotes, 'notes' | 'written'> & { overall: string }

/** What the user has written about a plan. */
export function usePlanReviewNotes(threadId: string, requestId: string, plan: string) {
  const [review, change] = useRequestDraft(
    threadId,
    requestId,
    (): PlanReviewNotes => ({ notes: [], overall: '' }),
    ({ notes, written, overall }) => {
      const all = withWritten(notes, written)
      return all.length > 0 || overall.trim() ? buildPlanFeedbackPrompt(plan, all, overall) : ''
    },
  )
  return {
    ...review,
    count: withWritten(review.notes, review.written).length,
    setNotes: (notes: PlanReviewNotes['notes']) => change(() => ({ notes })),
    setWritten: (written: PlanReviewNotes['written']) => change(() => ({ written })),
    setOverall: (overall: string) => change(() => ({ overall })),
  }
}

/** Once they are on their way to the agent. */
export const clearPlanReviewNotes = dropRequestDraft
