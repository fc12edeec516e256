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

/** A walk through a pull request, written by an agent. */
export const PrReviewGuideSchema = lazy(() =>
  z.object({ summary: text, stops: z.array(PrReviewGuideStopSchema) }),
)
export type PrReviewGuide = z.infer<typeof PrReviewGuideSchema>

export const PrReviewGuideRecordSchema = lazy(() =>
  z.object({
    /** `generating`, `failed`, or nothing worth telling. */
    status: text,
    guide: PrReviewGuideSchema.optional(),
    stale: flag,
    /** Of the raw diff that the guide was written for. */
    diffHash: text.optional(),
  }),
)
export type PrReviewGuideRecord = z.infer<typeof PrReviewGuideRecordSchema>
