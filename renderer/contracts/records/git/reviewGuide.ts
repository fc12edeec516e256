import * as z from 'zod'
import { flag, lazy, text } from '../../kit.ts'

export const PrReviewGuideStopSchema = lazy(() =>
  z.object({
    title: text,
    body: text,
    lookClosely: flag,
    files: z.array(text),
    questions: z.array(text),
    excerpts: z.array(z.object({ path: text, startLine: z.int(), endLine: z.int(), text })),
  }),
)
export type PrReviewGuideStop = z.infer<typeof PrReviewGuideStopSchema>

/** A guided tour of a pull request, written by an agent. */
export const PrReviewGuideSchema = lazy(() =>
  z.object({ summary: text, stops: z.array(PrReviewGuideStopSchema) }),
)
export type PrReviewGuide = z.infer<typeof PrReviewGuideSchema>

export const PrReviewGuideRecordSchema = lazy(() =>
  z.object({
    /** The state of the guide: `generating` or `failed`. Other values aren't shown to the user. */
    status: text,
    guide: PrReviewGuideSchema.optional(),
    stale: flag,
    /** Hash of the raw diff for which the guide was written. */
    diffHash: text.optional(),
  }),
)
export type PrReviewGuideRecord = z.infer<typeof PrReviewGuideRecordSchema>
