import * as z from 'zod'
import { create } from 'zustand'
import { keepTyped } from '../../state/persistence/keepInSession.ts'
import type { FeedbackDelivery, FeedbackReport } from './deliverFeedback.ts'

export type FeedbackDraft = Omit<FeedbackReport, 'diagnostics'> & { delivery: FeedbackDelivery | null }

const EMPTY: FeedbackDraft = { kind: 'bug', title: '', details: '', files: [], delivery: null }

/**
 * The user's feedback report. Kept outside the dialog, so that a report that was only partly sent can be
 * resumed.
 */
export const useFeedbackDraftStore = create<
  FeedbackDraft & { patch: (change: Partial<FeedbackDraft>) => void; reset: () => void }
>()((set) => ({
  ...EMPTY,
  patch: (change) => set(change),
  reset: () => set(EMPTY),
}))
// Stores only the text. Files can't be stored, and without them a report can't be resumed.
keepTyped(
  useFeedbackDraftStore,
  'quorvane-feedback',
  z.object({ kind: z.enum(['bug', 'idea']), title: z.string(), details: z.string() }),
)
