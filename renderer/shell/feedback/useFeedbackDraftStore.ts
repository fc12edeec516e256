import * as z from 'zod'
import { create } from 'zustand'
import { keepTyped } from '../../state/persistence/keepInSession.ts'
import type { FeedbackDelivery, FeedbackReport } from './deliverFeedback.ts'

export type FeedbackDraft = Omit<FeedbackReport, 'diagnostics'> & { delivery: FeedbackDelivery | null }

const EMPTY: FeedbackDraft = { kind: 'bug', title: '', details: '', files: [], delivery: null }

/** Outlives the dialog, so that a report that is on its way can be taken up again. */
export const useFeedbackDraftStore = create<
  FeedbackDraft & { patch: (change: Partial<FeedbackDraft>) => void; reset: () => void }
>()((set) => ({
  ...EMPTY,
  patch: (change) => set(change),
  reset: () => set(EMPTY),
}))
// Files can't be kept, nor can a report on its way be taken up without them.
keepTyped(
  useFeedbackDraftStore,
  'quorvane-feedback',
  z.object({ kind: z.enum(['bug', 'idea']), title: z.string(), details: z.string() }),
)
