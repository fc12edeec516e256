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

/** A pull request as the forge shows it now. */
export type SeenPullRequest = {
  pr: PrSummary
  details: PrDetails
  threads: readonly PrReviewThread[]
  /** The user has begun a review on the forge, and is yet to submit it. */
  isReviewing?: boolean
  /** As whom the host reads it. Agents answer under this name too, and must not start the next one by that. */
  viewer: string
}

export type WatchPlan =
  | { kind: 'wait'; trouble?: string }
  /** Merged or closed. */
  | { kind: 'end' }
  | { kind: 'fix'; causes: readonly string[]; prompt: string }
  /** At the head that was looked at. */
  | { kind: 'merge' }

/** Checks turn up one after the other, so a new head without a failure is not yet one that has passed. */
const SETTLE_MS = 60_000
const isSettled = (head: StoredWatch['head'], now: number) =>
  head !== undefined && now - head.seenAt >= SETTLE_MS

export const CHECKS = 'checks'
/** An agent's commits have new checks, which would bring the next agent when they fail, all night long. */
const MAX_CHECK_FIXES = 5
/** The other side may have an agent answering, too. People write more than once while one is at work. */
const MAX_COMMENT_FIXES = 10
const remarkCause = ({ id }: Remark) => `comment:${id}`
const commentCause = ({ comments }: PrReviewThread) => remarkCause(comments.at(-1)!)
/** A new head has new checks, but the same comments: an agent that leaves one unanswered must not be sent for ever. */
export const outlastsHead = (cause: string): boolean => cause !== CHECKS

const GIVEN_UP_COMMENTS =
  'Agents have answered comments again and again. Look at them yourself, or switch the automation off and on to let agents go on.'
const THREADS_LEFT = 'Some review threads are still open.'
const LEFT_QUEUE =
  'The pull request left the merge queue without a merge. Find out why, or switch the automation off and on to have it merged.'

/**
 * Anybody may comment on a public pull request. The agent commits and pushes with nobody watching, so it hears only of those
 * who may do that themselves.
 */
const isHeard = (viewer: string) => (said: Pick<PrComment, 'author' | 'isByMember'>) =>
  said.isByMember === true || said.author.login === viewer

/** Programs that report, or thank, wait for nobody: answered each time, two of them would never come to an end. */
const untilLastPerson = (comments: readonly PrComment[]) =>
  comments.slice(0, comments.findLastIndex(({ author }) => !author.isBot) + 1)

const heardThreads = ({ threads, viewer }: Pick<SeenPullRequest, 'threads' | 'viewer'>) =>
  threads
    .map((thread) => ({ ...thread, comments: untilLastPerson(thread.comments.filter(isHeard(viewer))) }))
    .filter(({ comments }) => comments.length > 0)

/**
 * What others say in the conversation, or with a review. Programs report there, and the user talks with people; neither
 * asks for an agent.
 */
function listRemarks({ details, viewer }: Pick<SeenPullRequest, 'details' | 'viewer'>): Remark[] {
  const reviews = details.reviews.filter(
    ({ state }) => state === 'CHANGES_REQUESTED' || state === 'COMMENTED',
  )
  return [...details.comments, ...reviews]
    .filter(isHeard(viewer))
    .filter(({ author, body }) => author.login !== viewer && !author.isBot && body.trim() !== '')
}

/** Whose lines have changed since, be it for the thread's sake or for another. */
const outdatedThreads = ({ threads, viewer }: SeenPullRequest) =>
  heardThreads({ threads: threads.filter(({ isOutdated, isResolved }) => isOutdated && !isResolved), viewer })

/** What nobody but people can tell to have been dealt with. */
const listUnsure = (seen: SeenPullRequest): Remark[] => [
  ...listRemarks(seen),
  ...outdatedThreads(seen).map(({ comments }) => comments.at(-1)!),
]

/** What was said before the watch. Each is listed once, at the first look that knows of it. */
export const listOld = (
  { oldRemarks, oldThreads }: Pick<StoredWatch, 'oldRemarks' | 'oldThreads'>,
  seen: SeenPullRequest,
) => ({
  oldRemarks: oldRemarks ?? listRemarks(seen).map(({ id }) => id),
  oldThreads: oldThreads ?? outdatedThreads(seen).map(({ comments }) => comments.at(-1)!.id),
})

/** Why an agent did not deal with what somebody has said. Other threads and checks tell themselves whether they are still open. */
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
/** A cancelled one says nothing about the changes. */
const isFailed = (check: PrCheck) =>
  outcomeOf(check) === 'ERROR' ||
  (outcomeOf(check) !== 'CANCELLED' && FAILED_CHECK_CONCLUSIONS.has(outcomeOf(check)))

/** The forge marks its own programs. Those that run in its checks commit under names like "GitHub Action". */
const PROGRAM = /\bbot\b|^github[- ]actions?$/i

/** Who commits as nobody in particular may well be a person. */
export const isHeadByProgram = ({ pr, details }: Pick<SeenPullRequest, 'pr' | 'details'>): boolean =>
  PROGRAM.test(details.commits.find(({ oid }) => oid === pr.headSha)?.author?.login ?? '')

/**
 * Others may have agents on the same pull request, whose commits must not keep ours going. Whoever goes by a full name is
 * unknown to the forge, and may be the user.
 */
export function isHeadByOther({ pr, details, viewer }: Omit<SeenPullRequest, 'threads'>): boolean {
  const { login = viewer } = details.commits.find(({ oid }) => oid === pr.headSha)?.author ?? {}
  return login !== viewer && !login.includes(' ')
}

/** Agents can't mend everything, such as a secret that the forge lacks. What the user pushes may. */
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

/** Two people's agents would answer each other for ever, but the user is free to go on. */
export function countCommentFixes(
  { commentFixes = 0, ownReplies: known = {} }: Pick<StoredWatch, 'commentFixes' | 'ownReplies'>,
  { ownReplies, isPushedByUser }: { ownReplies: Readonly<Record<string, boolean>>; isPushedByUser: boolean },
): number {
  const hasReplied = Object.entries(ownReplies).some(([cause, isByUser]) => isByUser && !(cause in known))
  return isPushedByUser || hasReplied ? 0 : commentFixes
}

/**
 * People often review what their agents wrote, and both use one account. Agents reply, so a thread that was only begun is
 * the user's. A reply is the agent's when one was at work as it turned up.
 */
export function sortOwnReplies(
  { ownReplies: known }: Pick<StoredWatch, 'ownReplies'>,
  seen: SeenPullRequest,
  isAgentAtWork: boolean,
): Record<string, boolean> {
  const replies = heardThreads(seen).filter(
    ({ comments }) => comments.length > 1 && comments.at(-1)!.author.login === seen.viewer,
  )
  // What was there before the watch may be either, and an agent for nothing costs more than a reminder.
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
  // All that fail are one piece of work, so the last has to end first.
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
  // No agent is sent for those of programs, and people may forget theirs.
  const isOpen = open.length > 0 || seen.isReviewing === true
  if (isOpen && !pr.isDraft && !needsReview(pr)) return { kind: 'wait', trouble: THREADS_LEFT }
  const isClear = failed.length === 0 && remarkFailure(stored, seen) === undefined
  if (!isAllowed || !isClear) return { kind: 'wait' }
  return head?.wasQueued ? { kind: 'wait', trouble: LEFT_QUEUE } : { kind: 'merge' }
}

const needsReview = ({ reviewDecision }: PrSummary) =>
  reviewDecision === 'CHANGES_REQUESTED' || reviewDecision === 'REVIEW_REQUIRED'

/** What keeps it from being merged until the user sees to it. Reviewers are merely waited for. */
function findObstacle({ pr, details }: SeenPullRequest): string | undefined {
  const status = pr.mergeable === 'CONFLICTING' ? 'DIRTY' : pr.mergeStateStatus
  if (status === 'DIRTY' || status === 'BEHIND') return OBSTACLES[status]
  const isHeldBack = status === 'UNSTABLE' || status === 'BLOCKED'
  const isLeft = (check: PrCheck) => isFailed(check) || outcomeOf(check) === 'CANCELLED'
  return isHeldBack && !needsReview(pr) && details.checks.some(isLeft) ? CHECKS_LEFT : undefined
}
