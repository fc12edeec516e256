import { IN_MERGE_QUEUE, type PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { type Message, msg } from '../../../frame/text/t.ts'

export type PullRequestBadgeState = keyof typeof PULL_REQUEST_BADGES

export const PULL_REQUEST_BADGES = {
  draft: { label: msg('Draft', 'state of a pull request'), className: 'text-muted' },
  merged: { label: msg('Merged', 'state of a pull request'), className: 'text-accent' },
  closed: { label: msg('Closed', 'state of a pull request'), className: 'text-muted' },
  'checks-pending': { label: msg('Checks running'), className: 'text-warning' },
  'awaiting-review': { label: msg('Awaiting review'), className: 'text-warning' },
  queued: { label: msg('In the merge queue'), className: 'text-warning' },
  blocked: { label: msg('Merge blocked'), className: 'text-danger' },
  behind: { label: msg('Behind its base branch'), className: 'text-warning' },
  'checks-failed': { label: msg('Checks failed'), className: 'text-danger' },
  'checks-passed': { label: msg('Checks passed'), className: 'text-success' },
  open: { label: msg('Open', 'state of a pull request'), className: 'text-success' },
} satisfies Record<string, { label: Message; className: string }>

type MergeFields = Pick<PrSummary, 'reviewDecision' | 'mergeable' | 'mergeStateStatus'>

/** Returns the most important thing to show about a pull request. */
export function pullRequestBadgeState(
  state: string | undefined,
  checksStatus: string | undefined,
  fields: MergeFields = {},
): PullRequestBadgeState {
  if (state === 'draft' || state === 'merged' || state === 'closed') return state
  if (fields.mergeStateStatus === IN_MERGE_QUEUE) return 'queued'
  const hasFailed = hasFailedChecks(checksStatus)
  if (prIsPendingChecksBlock(checksStatus, fields)) return 'checks-pending'
  if (prIsAwaitingReview(checksStatus, fields)) return 'awaiting-review'
  // A forge reports "blocked" if a required check has failed. Show "checks failed" then, because that says
  // more.
  if (needsWork(fields) || (fields.mergeStateStatus === 'BLOCKED' && !hasFailed)) return 'blocked'
  if (fields.mergeStateStatus === 'BEHIND') return 'behind'
  if (hasFailed) return 'checks-failed'
  if (fields.mergeStateStatus === 'UNSTABLE') return 'checks-pending'
  return checksStatus ? 'checks-passed' : 'open'
}

const hasFailedChecks = (status: string | undefined) => status === 'FAILURE' || status === 'ERROR'

const needsWork = ({ reviewDecision, mergeable, mergeStateStatus }: MergeFields) =>
  mergeable === 'CONFLICTING' || mergeStateStatus === 'DIRTY' || reviewDecision === 'CHANGES_REQUESTED'

/**
 * Whether a merge has to wait for running checks. False if the pull request needs work first, for example
 * because of a conflict.
 */
export const prIsPendingChecksBlock = (checksStatus: string | undefined, fields: MergeFields): boolean =>
  checksStatus === 'PENDING' && !needsWork(fields)

/**
 * Whether a merge has to wait for a review. False if the pull request needs work first, for example because a
 * check has failed.
 */
export const prIsAwaitingReview = (checksStatus: string | undefined, fields: MergeFields): boolean =>
  fields.reviewDecision === 'REVIEW_REQUIRED' && !needsWork(fields) && !hasFailedChecks(checksStatus)

/** Some hosts report a draft as a state, others as `open` with a flag. */
export function pullRequestDisplayState({ state, isDraft }: Pick<PrSummary, 'state' | 'isDraft'>): string {
  return state === 'open' && isDraft ? 'draft' : state
}

/**
 * Whether the pull request has merged all commits up to `headSha` into the branch `into`. Git itself can't
 * detect that if the commits were squashed.
 */
export function isMergedByPullRequest(
  pullRequest: Pick<PrSummary, 'state' | 'headSha' | 'baseBranch'> | null | undefined,
  headSha: string | undefined,
  into: string | null | undefined,
): boolean {
  return pullRequest?.state === 'merged' && pullRequest.headSha === headSha && pullRequest.baseBranch === into
}

/**
 * Whether the pull request was merged and its branch is gone from the forge, which usually deletes it. A push
 * would create the branch again.
 */
export const isMergedAndDeleted = (
  pullRequest: Pick<PrSummary, 'state' | 'headSha'> | null | undefined,
  { tracking, headSha }: { tracking?: string | undefined; headSha?: string | undefined },
): boolean => pullRequest?.state === 'merged' && !tracking && pullRequest.headSha === headSha

export function pullRequestIsActive(state: string | undefined): boolean {
  return state === 'open' || state === 'draft'
}
