import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import {
  PrCheckSchema,
  PrCommentSchema,
  PrDetailsSchema,
  PrFileSchema,
  PrListSummarySchema,
  PrMergeMethodSchema,
  PrReviewDecisionSchema,
  PrReviewThreadSchema,
  PrSummarySchema,
} from '../../records/git/pullRequest.ts'

/*
 * Payloads and results of the pull request operations that exist twice, as `gh…` and as `forge…`. The second
 * one only adds the repository and the account.
 */

const inProject = lazy(() => z.object({ projectLocation: ProjectLocationSchema }))
const onPr = lazy(() => inProject.extend({ prNumber: z.int().min(1) }))
const merge = () => onPr.extend({ method: PrMergeMethodSchema.default('merge'), admin: flag.default(false) })

/** A commit id, in either of git's hash sizes. */
export const commitSha = lazy(() => z.string().regex(/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/i))

export const prPayloads = {
  onPr: () => onPr,
  branch: () => inProject.extend({ branch: nonEmpty }),
  create: () =>
    inProject.extend({
      branch: nonEmpty,
      baseBranch: nonEmpty,
      title: nonEmpty,
      body: text.default(''),
      isDraft: flag.default(false),
    }),
  merge,
  /** `expectedHeadSha` is the last commit that the user saw. The merge fails if there are newer ones. */
  mergeAtHead: () => merge().extend({ expectedHeadSha: commitSha }),
  updateBranch: () => onPr.extend({ rebase: flag.default(false) }),
  review: () => onPr.extend({ decision: PrReviewDecisionSchema, body: text.default('') }),
  comment: () => onPr.extend({ body: nonEmpty }),
}

export const prResults = {
  summaryOrNone: () => PrSummarySchema.nullable(),
  byBranch: () => z.object({ prs: z.record(text, PrSummarySchema) }),
  list: () =>
    z.object({
      pullRequests: z.array(PrListSummarySchema),
      /** Whether the forge has older pull requests that weren't read. */
      hasMore: flag.optional(),
      viewerLogin: text.optional(),
    }),
  comment: () => PrCommentSchema,
  checks: () => z.object({ checks: z.array(PrCheckSchema) }),
  files: () => z.object({ files: z.array(PrFileSchema) }),
  diff: () => z.object({ diff: text }),
  details: () => z.object({ details: PrDetailsSchema, pr: PrSummarySchema.optional() }),
  threads: () => z.object({ threads: z.array(PrReviewThreadSchema) }),
}
