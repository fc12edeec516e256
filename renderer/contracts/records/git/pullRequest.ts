import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

/*
 * Pull requests, as hosts read them from a forge. States and conclusions are plain strings: forges add new
 * ones, and an unknown value must not invalidate the whole record.
 */

export const PR_MERGE_METHODS = ['merge', 'squash', 'rebase'] as const
export const PrMergeMethodSchema = lazy(() => z.enum(PR_MERGE_METHODS))
export type PrMergeMethod = z.infer<typeof PrMergeMethodSchema>

export const PrReviewDecisionSchema = lazy(() => z.enum(['comment', 'approve', 'request-changes']))
export type PrReviewDecision = z.infer<typeof PrReviewDecisionSchema>

/** The conclusions, in upper case, with which a check counts as failed. */
export const FAILED_CHECK_CONCLUSIONS: ReadonlySet<string> = new Set([
  'FAILURE',
  'TIMED_OUT',
  'CANCELLED',
  'ACTION_REQUIRED',
  'STARTUP_FAILURE',
])

export const PR_TIMELINE_EVENT_KINDS = [
  'opened',
  'closed',
  'reopened',
  'merged',
  'ready',
  'draft',
  'labeled',
  'unlabeled',
  'review-requested',
  'review-request-removed',
  'force-pushed',
  'base-changed',
  'renamed',
  'system',
] as const

/** What a forge supports. Absent means no, unless a member's comment says otherwise. */
export const PrCapabilitiesSchema = lazy(() =>
  z.object({
    reviewGuides: flag.optional(),
    reviewDecisions: z.array(PrReviewDecisionSchema).optional(),
    reviewThreads: flag.optional(),
    reviewDrafts: flag.optional(),
    reviewRequests: flag.optional(),
    commentEditing: z.array(z.enum(['inline', 'conversation'])).optional(),
    reactions: z.array(text).optional(),
    labels: flag.optional(),
    /** Whether the forge or the host stores which files were viewed. Otherwise this device does. */
    viewedFiles: flag.optional(),
    edit: flag.optional(),
    /** Whether a draft pull request can be marked as ready. Absent means yes. */
    draft: flag.optional(),
    convertToDraft: flag.optional(),
    updateBranch: flag.optional(),
    rebaseBranch: flag.optional(),
    commitDiffs: flag.optional(),
    /** Whether the user can merge as an administrator, which bypasses the rules. Absent means yes. */
    adminMerge: flag.optional(),
    autoMerge: flag.optional(),
    autoFix: flag.optional(),
    /** The ways in which pull requests can be merged. Absent means all of them. */
    mergeMethods: z.array(PrMergeMethodSchema).optional(),
  }),
)
export type PrCapabilities = z.infer<typeof PrCapabilitiesSchema>

/** The account with which a pull request is read. */
export const PrAccountSchema = lazy(() => z.object({ forge: text, host: text, login: text }))
export type PrAccount = z.infer<typeof PrAccountSchema>

/**
 * The repository of a pull request, and what its forge supports. For a pull request without this record,
 * clients call the `gh…` procedures instead of the `forge…` ones.
 */
export const PrSourceSchema = lazy(() =>
  z.object({
    account: PrAccountSchema.optional(),
    repository: text,
    /**
     * The git remote to which the user's branches are pushed, if it isn't `origin`. It can be a fork of
     * `repository`.
     */
    remote: text.optional(),
    capabilities: PrCapabilitiesSchema,
  }),
)
export type PrSource = z.infer<typeof PrSourceSchema>

/**
 * Value of `mergeStateStatus` for a pull request in a merge queue. Replaces the forge's own value, which is
 * about merging by hand.
 */
export const IN_MERGE_QUEUE = 'QUEUED'

export const PrSummarySchema = lazy(() =>
  z.object({
    number: z.int(),
    /** The state of the pull request: `open`, `draft`, `closed` or `merged`. */
    state: text,
    isDraft: flag,
    title: text,
    url: text,
    headSha: text,
    baseBranch: text,
    isCrossRepository: flag,
    /**
     * The git remote that has the pull request's branch. Set if a colleague's branch is in the original
     * repository, while the user's own branches are in a fork.
     */
    headRemote: text.optional(),
    source: PrSourceSchema.optional(),
    reviewDecision: text.optional(),
    checksStatus: text.optional(),
    mergeable: text.optional(),
    mergeStateStatus: text.optional(),
    viewerDidAuthor: flag.optional(),
    updatedAt: text,
  }),
)
export type PrSummary = z.infer<typeof PrSummarySchema>

export const PrAuthorSchema = lazy(() =>
  z.object({ login: text, avatarUrl: text.optional(), isBot: flag.optional() }),
)
export type PrAuthor = z.infer<typeof PrAuthorSchema>

/** A label of a pull request. `color` contains hexadecimal digits only. */
export const PrLabelSchema = lazy(() =>
  z.object({ name: text, color: text.optional(), description: text.optional() }),
)
export type PrLabel = z.infer<typeof PrLabelSchema>

export const PrReactionSchema = lazy(() => z.object({ content: text, count, viewerReacted: flag }))
export type PrReaction = z.infer<typeof PrReactionSchema>

export const PrCommitSchema = lazy(() =>
  z.object({
    oid: text,
    abbreviatedOid: text,
    messageHeadline: text,
    messageBody: text,
    authoredDate: text,
    url: text,
    author: PrAuthorSchema.optional(),
  }),
)
export type PrCommit = z.infer<typeof PrCommitSchema>

export const PrCommentSchema = lazy(() =>
  z.object({
    id: text,
    body: text,
    createdAt: text,
    url: text,
    author: PrAuthorSchema,
    /**
     * Whether the author belongs to the repository, though perhaps without write access. Anybody can comment
     * on a public repository.
     */
    isByMember: flag.optional(),
    reactions: z.array(PrReactionSchema).optional(),
  }),
)
export type PrComment = z.infer<typeof PrCommentSchema>

export const PrReviewSchema = lazy(() =>
  z.object({
    id: text,
    state: text,
    body: text,
    submittedAt: text,
    url: text,
    author: PrAuthorSchema,
    isByMember: flag.optional(),
  }),
)
export type PrReview = z.infer<typeof PrReviewSchema>

export const DiffSideSchema = lazy(() => z.enum(['LEFT', 'RIGHT']))
export type DiffSide = z.infer<typeof DiffSideSchema>

/** The first comment opens the thread. The path is empty for a thread on the pull request as a whole. */
export const PrReviewThreadSchema = lazy(() =>
  z.object({
    id: text,
    isResolved: flag,
    isOutdated: flag,
    path: text,
    line: z.int().optional(),
    side: DiffSideSchema,
    comments: z.array(PrCommentSchema),
  }),
)
export type PrReviewThread = z.infer<typeof PrReviewThreadSchema>

/** A check of a pull request. Values that it doesn't have yet are empty. */
export const PrCheckSchema = lazy(() =>
  z.object({
    name: text,
    state: text,
    conclusion: text.default(''),
    url: text.default(''),
    workflowName: text.default(''),
    startedAt: text.default(''),
    completedAt: text.default(''),
  }),
)
export type PrCheck = z.infer<typeof PrCheckSchema>

export const PrRequestedReviewerSchema = lazy(() =>
  z.object({ id: text, login: text, avatarUrl: text.optional() }),
)
export type PrRequestedReviewer = z.infer<typeof PrRequestedReviewerSchema>

export const PrTimelineEventSchema = lazy(() =>
  z.object({
    id: text,
    kind: z.enum(PR_TIMELINE_EVENT_KINDS),
    createdAt: text,
    actor: PrAuthorSchema.optional(),
    label: PrLabelSchema.optional(),
    reviewer: PrRequestedReviewerSchema.optional(),
    fromRef: text.optional(),
    toRef: text.optional(),
    text: text.optional(),
  }),
)
export type PrTimelineEvent = z.infer<typeof PrTimelineEventSchema>

export const PrDetailsSchema = lazy(() =>
  z.object({
    number: z.int(),
    title: text,
    body: text,
    source: PrSourceSchema.optional(),
    baseBranch: text,
    headBranch: text,
    additions: count,
    deletions: count,
    changedFiles: count,
    createdAt: text,
    mergedAt: text.optional(),
    closedAt: text.optional(),
    author: PrAuthorSchema.optional(),
    mergedBy: PrAuthorSchema.optional(),
    commits: z.array(PrCommitSchema),
    comments: z.array(PrCommentSchema),
    reviews: z.array(PrReviewSchema),
    /** The host reads these threads separately, and the client adds them here. */
    reviewThreads: z.array(PrReviewThreadSchema).optional(),
    checks: z.array(PrCheckSchema),
    labels: z.array(PrLabelSchema).optional(),
    requestedReviewers: z.array(PrRequestedReviewerSchema).optional(),
    reactions: z.array(PrReactionSchema).optional(),
    timeline: z.array(PrTimelineEventSchema).optional(),
  }),
)
export type PrDetails = z.infer<typeof PrDetailsSchema>

export const PrFileSchema = lazy(() => z.object({ path: text, additions: count, deletions: count }))
export type PrFile = z.infer<typeof PrFileSchema>

/** A pull request in a list that covers several repositories. */
export const PrListSummarySchema = lazy(() =>
  z.object({
    pr: PrSummarySchema,
    headBranch: text,
    repository: text,
    author: PrAuthorSchema.optional(),
    additions: count,
    deletions: count,
    labels: z.array(PrLabelSchema).optional(),
    reviewRequested: flag,
  }),
)
export type PrListSummary = z.infer<typeof PrListSummarySchema>

/** The account and repository with which a host watches a pull request. */
export const PrReviewScopeSchema = lazy(() => z.object({ account: PrAccountSchema, repository: nonEmpty }))
export type PrReviewScope = z.infer<typeof PrReviewScopeSchema>

export function reviewScopeOf(source: PrSource | undefined): PrReviewScope | undefined {
  return source?.account && source.repository
    ? { account: source.account, repository: source.repository }
    : undefined
}
