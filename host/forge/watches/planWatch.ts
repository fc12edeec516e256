import {
  FAILED_CHECK_CONCLUSIONS,
  type PrCheck,
  type PrComment,
  type PrDetails,
  type PrReviewThread,
  type PrSummary,
} from '../../../renderer/contracts/records/git/pullRequest.ts'
import { CHECKS_LEFT, OBSTACLES } from '../pullRequests/changePullRequest.ts'
import { fixPrompt, type Remark } from './fixPrompt.ts'
import type { StoredWatch } from './watchStore.ts'

/** The current state of a pull request on the forge. */
export type SeenPullRequest = {
  pr: PrSummary
  details: PrDetails
  threads: readonly PrReviewThread[]
  /** Whether the user has a pending review on the forge. */
  isReviewing?: boolean
  /**
   * The account that the host uses. Agents also reply under this name, which must not start another agent.
   */
  viewer: string
}

export type WatchPlan =
  | { kind: 'wait'; trouble?: string }
  /** The pull request was merged or closed. */
  | { kind: 'end' }
  | { kind: 'fix'; causes: readonly string[]; prompt: string }
  /** Merge the commit that was checked. */
  | { kind: 'merge' }

/**
 * How long to wait before a new commit can count as passed. Its checks appear one after another, so others
 * may still follow.
 */
const SETTLE_MS = 60_000
const isSettled = (head: StoredWatch['head'], now: number) =>
  head !== undefined && now - head.seenAt >= SETTLE_MS

export const CHECKS = 'checks'
/**
 * Limits consecutive attempts to fix checks. An agent's commits trigger new checks, and each failure would
 * start another agent, all night long.
 */
const MAX_CHECK_FIXES = 5
/**
 * Limits the answers to comments, since the other side may also have an agent answering. Higher than for
 * checks, because people often write several comments while one agent works.
 */
const MAX_COMMENT_FIXES = 10
const remarkCause = ({ id }: Remark) => `comment:${id}`
const commentCause = ({ comments }: PrReviewThread) => remarkCause(comments.at(-1)!)
/**
 * Whether a reason for starting an agent stays handled after new commits. Failed checks don't, because new
 * commits get new checks. Comments do: otherwise, an agent that leaves a comment unanswered would be started
 * again and again.
 */
export const outlastsHead = (cause: string): boolean => cause !== CHECKS

const GIVEN_UP_COMMENTS =
  'Agents have answered comments many times. Look at them yourself, or turn the automation off and on to let agents continue.'
const THREADS_LEFT = 'Some review threads are still open.'
const LEFT_QUEUE =
  'The pull request left the merge queue without being merged. Find out why, or turn the automation off and on to try again.'

/**
 * Whether to pass a comment to the agent, which commits and pushes unattended. Anyone can comment on a public
 * pull request, so only comments by people who may push themselves count.
 */
const isHeard = (viewer: string) => (said: Pick<PrComment, 'author' | 'isByMember'>) =>
  said.isByMember === true || said.author.login === viewer

/**
 * Drops trailing comments of bots, such as reports or thanks, which need no answer. An agent and a bot could
 * otherwise answer each other forever.
 */
const untilLastPerson = (comments: readonly PrComment[]) =>
  comments.slice(0, comments.findLastIndex(({ author }) => !author.isBot) + 1)

const heardThreads = ({ threads, viewer }: Pick<SeenPullRequest, 'threads' | 'viewer'>) =>
  threads
    .map((thread) => ({ ...thread, comments: untilLastPerson(thread.comments.filter(isHeard(viewer))) }))
    .filter(({ comments }) => comments.length > 0)

/**
 * Returns the comments in the conversation and in reviews that may need an agent. Leaves out those of bots,
 * which only post reports there, and of the user, who talks to other people there.
 */
function listRemarks({ details, viewer }: Pick<SeenPullRequest, 'details' | 'viewer'>): Remark[] {
  const reviews = details.reviews.filter(
    ({ state }) => state === 'CHANGES_REQUESTED' || state === 'COMMENTED',
  )
  return [...details.comments, ...reviews]
    .filter(isHeard(viewer))
    .filter(({ author, body }) => author.login !== viewer && !author.isBot && body.trim() !== '')
}

/**
 * Open review threads whose lines have changed since the comment, even if the change had nothing to do with
 * it.
 */
const outdatedThreads = ({ threads, viewer }: SeenPullRequest) =>
  heardThreads({ threads: threads.filter(({ isOutdated, isResolved }) => isOutdated && !isResolved), viewer })

/**
 * Comments for which only people know whether they have been dealt with, because the forge doesn't show it.
 */
const listUnsure = (seen: SeenPullRequest): Remark[] => [
  ...listRemarks(seen),
  ...outdatedThreads(seen).map(({ comments }) => comments.at(-1)!),
]

/**
 * Returns the ids of comments that may have been dealt with before the pull request was watched. Each list is
 * stored once, at the first check. Records of earlier versions may lack one of the lists.
 */
export const listOld = (
  { oldRemarks, oldThreads }: Pick<StoredWatch, 'oldRemarks' | 'oldThreads'>,
  seen: SeenPullRequest,
) => ({
  oldRemarks: oldRemarks ?? listRemarks(seen).map(({ id }) => id),
  oldThreads: oldThreads ?? outdatedThreads(seen).map(({ comments }) => comments.at(-1)!.id),
})

/**
 * Returns why an agent couldn't deal with a comment on the whole pull request or on outdated lines. The forge
 * doesn't show whether such a comment was dealt with, so only this error reminds the user of it.
 */
export function remarkFailure(
  { failures = {} }: Pick<StoredWatch, 'failures'>,
  seen: SeenPullRequest,
): string | undefined {
  const failed = listUnsure(seen).find((remark) => remarkCause(remark) in failures)
  return failed && failures[remarkCause(failed)]
}

const UNFINISHED = new Set(['', 'IN_PROGRESS', 'PENDING', 'QUEUED', 'EXPECTED', 'WAITING', 'REQUESTED'])
const outcomeOf = ({ conclusion, state }: PrCheck) => (conclusion || state).toUpperCase()
const isUnfinished = (check: PrCheck) => UNFINISHED.has(outcomeOf(check))
/** Cancelled checks don't count, since they say nothing about the changes. */
const isFailed = (check: PrCheck) =>
  outcomeOf(check) === 'ERROR' ||
  (outcomeOf(check) !== 'CANCELLED' && FAILED_CHECK_CONCLUSIONS.has(outcomeOf(check)))

/**
 * Matches the accounts of programs that commit. The forge marks its own apps as bots, and workflows often use
 * names like "GitHub Action".
 */
const PROGRAM = /\bbot\b|^github[- ]actions?$/i

/** Whether a program made the newest commit. Commits without an author may be by a person. */
export const isHeadByProgram = ({ pr, details }: Pick<SeenPullRequest, 'pr' | 'details'>): boolean =>
  PROGRAM.test(details.commits.find(({ oid }) => oid === pr.headSha)?.author?.login ?? '')

/**
 * Whether someone other than the user made the newest commit. Another person's agent may work on the same
 * pull request, and its commits must not reset the count of our agents' attempts.
 *
 * A full name instead of a login means that the forge doesn't know the author, who may be the user.
 */
export function isHeadByOther({ pr, details, viewer }: Omit<SeenPullRequest, 'threads'>): boolean {
  const { login = viewer } = details.commits.find(({ oid }) => oid === pr.headSha)?.author ?? {}
  return login !== viewer && !login.includes(' ')
}

/**
 * Returns the number of consecutive attempts to fix checks. Agents can't fix everything, such as a missing
 * secret on the forge. The count starts again once all checks have passed or the user has pushed.
 */
export function countCheckFixes(
  { checkFixes = 0, head }: Pick<StoredWatch, 'checkFixes' | 'head'>,
  { pr, details: { checks } }: Pick<SeenPullRequest, 'pr' | 'details'>,
  { isPushedByUser, now }: { isPushedByUser: boolean; now: number },
): number {
  const havePassed =
    head?.sha === pr.headSha &&
    isSettled(head, now) &&
    checks.length > 0 &&
    !checks.some((check) => isUnfinished(check) || isFailed(check))
  return havePassed || isPushedByUser ? 0 : checkFixes
}

export const hasGivenUpChecks = ({ checkFixes = 0 }: Pick<StoredWatch, 'checkFixes'>): boolean =>
  checkFixes >= MAX_CHECK_FIXES

/**
 * Returns how many times agents have answered comments since the user last replied or pushed. Without a
 * limit, two people's agents would answer each other forever.
 */
export function countCommentFixes(
  { commentFixes = 0, ownReplies: known = {} }: Pick<StoredWatch, 'commentFixes' | 'ownReplies'>,
  { ownReplies, isPushedByUser }: { ownReplies: Readonly<Record<string, boolean>>; isPushedByUser: boolean },
): number {
  const hasReplied = Object.entries(ownReplies).some(([cause, isByUser]) => isByUser && !(cause in known))
  return isPushedByUser || hasReplied ? 0 : commentFixes
}

/**
 * Determines for each reply under the user's account whether the user or an agent wrote it, because both use
 * this account. A reply counts as the agent's if one was working when it appeared. Threads with a single
 * comment are always the user's, since agents only reply.
 */
export function sortOwnReplies(
  { ownReplies: known }: Pick<StoredWatch, 'ownReplies'>,
  seen: SeenPullRequest,
  isAgentAtWork: boolean,
): Record<string, boolean> {
  const replies = heardThreads(seen).filter(
    ({ comments }) => comments.length > 1 && comments.at(-1)!.author.login === seen.viewer,
  )
  // If a reply is older than the watch, either the user or an agent may have written it. Count it as the
  // agent's, because an agent that is started for nothing costs more than a reminder by the user.
  const isByUser = known !== undefined && !isAgentAtWork
  return Object.fromEntries(
    replies.map((thread) => [commentCause(thread), known?.[commentCause(thread)] ?? isByUser]),
  )
}

export function planWatch(stored: StoredWatch, seen: SeenPullRequest, now: number): WatchPlan {
  const { watch, head } = stored
  const { pr, details, threads, viewer } = seen
  if (pr.state === 'merged' || pr.state === 'closed') return { kind: 'end' }
  const isHandled = (cause: string) => head?.handled.includes(cause)

  const isRunning = details.checks.some(isUnfinished)
  const failed = details.checks.filter(isFailed)
  // One agent fixes all failed checks together, so wait until every check has ended.
  if (failed.length > 0 && !isRunning && !isHandled(CHECKS) && !hasGivenUpChecks(stored))
    return { kind: 'fix', causes: [CHECKS], prompt: fixPrompt(watch, pr, { failed }) }

  const isOld = ({ id }: Remark) => stored.oldRemarks?.includes(id) || stored.oldThreads?.includes(id)
  const isByAgent = (thread: PrReviewThread) =>
    thread.comments.length > 1 &&
    thread.comments.at(-1)!.author.login === viewer &&
    !stored.ownReplies?.[commentCause(thread)]
  const unresolved = threads.filter(({ isResolved }) => !isResolved)
  const waiting = heardThreads({ threads: unresolved, viewer }).filter(
    (thread) => !isByAgent(thread) && !isHandled(commentCause(thread)) && !isOld(thread.comments.at(-1)!),
  )
  const remarks = listRemarks(seen).filter((remark) => !isOld(remark) && !isHandled(remarkCause(remark)))
  if (waiting.length + remarks.length > 0) {
    if ((stored.commentFixes ?? 0) >= MAX_COMMENT_FIXES) return { kind: 'wait', trouble: GIVEN_UP_COMMENTS }
    return {
      kind: 'fix',
      causes: [...waiting.map(commentCause), ...remarks.map(remarkCause)],
      prompt: fixPrompt(watch, pr, { threads: waiting, remarks }),
    }
  }

  if (!watch.autoMerge || !isSettled(head, now) || isRunning) return { kind: 'wait' }
  const obstacle = findObstacle(seen)
  if (obstacle) return { kind: 'wait', trouble: obstacle }
  const isAllowed =
    !pr.isDraft &&
    !needsReview(pr) &&
    (pr.mergeStateStatus === 'CLEAN' || pr.mergeStateStatus === 'HAS_HOOKS')
  const open = unresolved.filter(({ isOutdated }) => !isOutdated)
  // Open review threads prevent an automatic merge. Tell the user about them, because they may stay open
  // forever: agents don't answer threads in which only bots have written, and people may forget to resolve
  // theirs.
  const isOpen = open.length > 0 || seen.isReviewing === true
  if (isOpen && !pr.isDraft && !needsReview(pr)) return { kind: 'wait', trouble: THREADS_LEFT }
  const isClear = failed.length === 0 && remarkFailure(stored, seen) === undefined
  if (!isAllowed || !isClear) return { kind: 'wait' }
  return head?.wasQueued ? { kind: 'wait', trouble: LEFT_QUEUE } : { kind: 'merge' }
}

const needsReview = ({ reviewDecision }: PrSummary) =>
  reviewDecision === 'CHANGES_REQUESTED' || reviewDecision === 'REVIEW_REQUIRED'

/**
 * Returns what blocks the merge until the user acts. A missing review isn't an
 * obstacle, since it only takes time.
 */
function findObstacle({ pr, details }: SeenPullRequest): string | undefined {
  const status = pr.mergeable === 'CONFLICTING' ? 'DIRTY' : pr.mergeStateStatus
  if (status === 'DIRTY' || status === 'BEHIND') return OBSTACLES[status]
  const isHeldBack = status === 'UNSTABLE' || status === 'BLOCKED'
  const isLeft = (check: PrCheck) => isFailed(check) || outcomeOf(check) === 'CANCELLED'
  return isHeldBack && !needsReview(pr) && details.checks.some(isLeft) ? CHECKS_LEFT : undefined
}
