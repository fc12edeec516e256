import { dropRequestDraft, useRequestDraft } from '../formKit/useRequestDraft.ts'
import { buildPlanFeedbackPrompt } from './buildPlanFeedbackPrompt.ts'
import { type PlanNotes, withWritten } from './usePlanSelection.ts'

type PlanReviewNotes = Pick<PlanNotes, 'notes' | 'written'> & {
  overall: string
  /**
   * The text that the comments were written on. Their line numbers refer to it, and the plan's file
   * may have been edited since.
   */
  plan?: string
}

/** What the user has written about a plan. */
export function usePlanReviewNotes(threadId: string, requestId: string, latestPlan: string) {
  const [review, change] = useRequestDraft(
    threadId,
    requestId,
    (): PlanReviewNotes => ({ notes: [], overall: '' }),
    ({ notes, written, overall, plan: read = latestPlan }) => {
      const all = withWritten(notes, written)
      return all.length > 0 || overall.trim() ? buildPlanFeedbackPrompt(read, all, overall) : ''
    },
  )
  const count = withWritten(review.notes, review.written).length
  const plan = (count > 0 && review.plan) || latestPlan
  return {
    ...review,
    plan,
    count,
    setNotes: (notes: PlanReviewNotes['notes']) => change(() => ({ notes, plan })),
    setWritten: (written: PlanReviewNotes['written']) => change(() => ({ written, plan })),
    setOverall: (overall: string) => change(() => ({ overall })),
  }
}

/** Deletes the comments on a plan. Call when they are being sent to the agent. */
export const clearPlanReviewNotes = dropRequestDraft
