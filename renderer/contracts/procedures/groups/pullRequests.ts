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
 * What the forge's command-line tool and its own interface have in common: each operation exists twice, and the
 * second form only adds the repository and the account.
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
  /** Refused when the pull request has moved on since the user decided. */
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
      /** The forge has older ones, which were not read. */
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
