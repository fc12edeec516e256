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

/** The one thing that most needs saying about a pull request. */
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
  // A forge also says "blocked" when a required check failed, and that is the more useful word.
  if (needsWork(fields) || (fields.mergeStateStatus === 'BLOCKED' && !hasFailed)) return 'blocked'
  if (fields.mergeStateStatus === 'BEHIND') return 'behind'
  if (hasFailed) return 'checks-failed'
  if (fields.mergeStateStatus === 'UNSTABLE') return 'checks-pending'
  return checksStatus ? 'checks-passed' : 'open'
}

const hasFailedChecks = (status: string | undefined) => status === 'FAILURE' || status === 'ERROR'

const needsWork = ({ reviewDecision, mergeable, mergeStateStatus }: MergeFields) =>
  mergeable === 'CONFLICTING' || mergeStateStatus === 'DIRTY' || reviewDecision === 'CHANGES_REQUESTED'

/** Whether nothing but running checks is in the way of a merge. */
export const prIsPendingChecksBlock = (checksStatus: string | undefined, fields: MergeFields): boolean =>
  checksStatus === 'PENDING' && !needsWork(fields)

/** Whether nothing but a missing review is in the way of a merge. */
export const prIsAwaitingReview = (checksStatus: string | undefined, fields: MergeFields): boolean =>
  fields.reviewDecision === 'REVIEW_REQUIRED' && !needsWork(fields) && !hasFailedChecks(checksStatus)

/** Some hosts tell a draft by its state, others by a flag beside `open`. */
export function pullRequestDisplayState({ state, isDraft }: Pick<PrSummary, 'state' | 'isDraft'>): string {
  return state === 'open' && isDraft ? 'draft' : state
}

/** Whether a pull request has brought all commits up to this one into a branch. Git can't tell when they were squashed. */
export function isMergedByPullRequest(
  pullRequest: Pick<PrSummary, 'state' | 'headSha' | 'baseBranch'> | null | undefined,
  headSha: string | undefined,
  into: string | null | undefined,
): boolean {
  return pullRequest?.state === 'merged' && pullRequest.headSha === headSha && pullRequest.baseBranch === into
}

/** After a merge the forge mostly deletes the branch, and a push would only bring it back. */
export const isMergedAndDeleted = (
  pullRequest: Pick<PrSummary, 'state' | 'headSha'> | null | undefined,
  { tracking, headSha }: { tracking?: string | undefined; headSha?: string | undefined },
): boolean => pullRequest?.state === 'merged' && !tracking && pullRequest.headSha === headSha

export function pullRequestIsActive(state: string | undefined): boolean {
  return state === 'open' || state === 'draft'
}
