/*
 * Reduces the state, checks, review and merge fields of a pull request to one badge key, which
 * indexes a table of labels and colours. The decision is a chain of early returns, so the order of
 * the conditions is the priority of the badges. Separate helpers fold the draft flag into the
 * state and tell whether a pull request is still in progress.
 */
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { type Message, msg } from '../../frame/text/t.ts'

/**
 * Derived from the table's keys, so a new badge needs an entry there. `satisfies` checks the
 * entries without widening these keys to `string`.
 */
export type PullRequestBadgeState = keyof typeof PULL_REQUEST_BADGES

export const PULL_REQUEST_BADGES = {
  draft: { label: msg('Draft', 'state of a pull request'), className: 'text-muted' },
  merged: { label: msg('Merged', 'state of a pull request'), className: 'text-accent' },
  closed: { label: msg('Closed', 'state of a pull request'), className: 'text-muted' },
  'checks-pending': { label: msg('Checks running'), className: 'text-warning' },
  'awaiting-review': { label: msg('Awaiting review'), className: 'text-warning' },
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
  { reviewDecision, mergeable, mergeStateStatus }: MergeFields = {},
): PullRequestBadgeState {
  // These states settle the badge whatever the checks say. Any other value, even undefined, goes
  // on to the checks below.
  if (state === 'draft' || state === 'merged' || state === 'closed') return state
  const hasFailed = checksStatus === 'FAILURE' || checksStatus === 'ERROR'
  const hasConflicts = mergeable === 'CONFLICTING' || mergeStateStatus === 'DIRTY'
  // Work for the author outranks running checks and a missing review, so both of those returns
  // test it first.
  const needsWork = hasConflicts || reviewDecision === 'CHANGES_REQUESTED'
  if (checksStatus === 'PENDING' && !needsWork) return 'checks-pending'
  if (reviewDecision === 'REVIEW_REQUIRED' && !needsWork && !hasFailed) return 'awaiting-review'
  // A forge also says "blocked" when a required check failed, and that is the more useful word.
  if (needsWork || (mergeStateStatus === 'BLOCKED' && !hasFailed)) return 'blocked'
  // Comes before the failed checks: a branch that is `BEHIND` with `FAILURE` shows as behind,
  // while `BLOCKED` with `FAILURE` reaches the next line and shows as failed.
  if (mergeStateStatus === 'BEHIND') return 'behind'
  if (hasFailed) return 'checks-failed'
  if (mergeStateStatus === 'UNSTABLE') return 'checks-pending'
  // Any remaining non-empty status counts as passed; without a status there is nothing to report
  // but `open`.
  return checksStatus ? 'checks-passed' : 'open'
}

/** Some hosts tell a draft by its state, others by a flag beside `open`. */
export function pullRequestDisplayState({ state, isDraft }: Pick<PrSummary, 'state' | 'isDraft'>): string {
  // The flag counts only beside `open`, so a merged pull request that still carries it stays
  // merged.
  return state === 'open' && isDraft ? 'draft' : state
}

export function pullRequestIsActive(state: string | undefined): boolean {
  return state === 'open' || state === 'draft'
}
