/*
 * Decides which kinds of checkout a pull request allows, and why the others are blocked.
 * `resolvePrCheckoutAvailability` first looks for a worktree that has the branch, then for a
 * reason that blocks everything, and last for reasons that concern one kind. It works on the facts
 * it is given, without calls to the host. `findOtherHead` is a separate check for the time after a
 * fetch: it compares the branches with the commit that the pull request shows.
 */
import {
  type BranchList,
  type GitStatusEntry,
  hasUncommitted,
  type WorktreeInfo,
} from '../../../../contracts/records/git/gitStatus.ts'
import { type Message, msg } from '../../../../frame/text/t.ts'
import { isCheckedOut, isFromUnknownRemote, type PrHead } from '../../actions/isCheckedOut.ts'

/**
 * `satisfies` checks the messages but keeps the literal keys, from which `CheckoutReason` is
 * derived. A new reason therefore needs an entry here before a function can return it.
 */
export const CHECKOUT_REASONS = {
  'cross-repository': msg('The branch is in another repository.'),
  'read-only': msg('The pull request is read-only at the moment.'),
  unreachable: msg("The project's machine can't be reached."),
  'no-head-branch': msg("The branch isn't known."),
  'worktree-exists': msg('A worktree already has this branch.'),
  'checked-out-in-worktree': msg('The branch is checked out in a worktree.'),
  'status-unknown': msg("The state of the project's folder isn't known yet."),
  'already-current': msg('The project is already on this branch.'),
  dirty: msg('The project has uncommitted changes.'),
} satisfies Record<string, Message>

export type CheckoutReason = keyof typeof CHECKOUT_REASONS

/** For each kind of checkout, the reason why it is blocked. Undefined if it is available. */
export type CheckoutAvailability = {
  openExisting: CheckoutReason | undefined
  newWorktree: CheckoutReason | undefined
  inRepository: CheckoutReason | undefined
  /**
   * Set even if everything is blocked, so a caller must look at `openExisting` before it opens the
   * worktree.
   */
  existingWorktree: WorktreeInfo | undefined
}

/**
 * Skips the main worktree, because a branch checked out there is reported through `inRepository`
 * as 'already-current', not as a worktree to open.
 */
export const findPrWorktree = (
  worktrees: readonly WorktreeInfo[],
  head: PrHead,
  list: Pick<BranchList, 'branches'> | undefined,
): WorktreeInfo | undefined =>
  worktrees.find((worktree) => !worktree.isMain && isCheckedOut(worktree, head, list))

type Facts = PrHead & {
  readOnly: boolean
  unreachable: boolean
  worktrees: readonly WorktreeInfo[]
  status: GitStatusEntry | undefined
  branches: Pick<BranchList, 'branches'> | undefined
}

/**
 * The order of the checks picks the one reason that is shown. With a worktree for the branch and a
 * dirty project, `inRepository` is 'checked-out-in-worktree', not 'dirty'. A project that is
 * already on the branch gives 'already-current' even with uncommitted changes. A missing status
 * blocks the switch in the project, but not a new worktree, which doesn't depend on the state of
 * the folder.
 */
export function resolvePrCheckoutAvailability(facts: Facts): CheckoutAvailability {
  const { worktrees, status, branches } = facts
  const existingWorktree = findPrWorktree(worktrees, facts, branches)
  const all = reasonForAll(facts)
  if (all) return { openExisting: all, newWorktree: all, inRepository: all, existingWorktree }
  return {
    openExisting: undefined,
    newWorktree: existingWorktree && 'worktree-exists',
    inRepository: existingWorktree
      ? 'checked-out-in-worktree'
      : !status
        ? 'status-unknown'
        : isCheckedOut({ ...status, commit: status.headSha }, facts, branches)
          ? 'already-current'
          : hasUncommittedChanges(status)
            ? 'dirty'
            : undefined,
    existingWorktree,
  }
}

/**
 * The first match wins, so a read-only pull request on an unreachable machine gives 'read-only'.
 */
function reasonForAll(facts: Facts): CheckoutReason | undefined {
  if (isFromUnknownRemote(facts)) return 'cross-repository'
  if (facts.readOnly) return 'read-only'
  if (facts.unreachable) return 'unreachable'
  // Git would read a name like "-x" as an option.
  return !facts.headBranch || facts.headBranch.startsWith('-') ? 'no-head-branch' : undefined
}

/**
 * A merge in progress counts even if no file is changed. A missing `conflictFiles` counts as no
 * conflicts.
 */
export const hasUncommittedChanges = (status: GitStatusEntry): boolean =>
  hasUncommitted(status) || (status.conflictFiles ?? []).length > 0 || status.mergeInProgress === true

/**
 * Returns which branch ends at another commit than the one that the pull request shows: the branch on the
 * remote, or the local one. After checking it out, the user would work on other code than they have read.
 */
export function findOtherHead(
  { branches }: Pick<BranchList, 'branches'>,
  { headBranch, headSha, remote }: { headBranch: string; headSha: string | undefined; remote: string },
): 'remote' | 'local' | undefined {
  // Takes a shortened hash too: the commit 'a1b2' matches the head 'a1b2c3'. A missing or empty
  // commit never matches, because every string starts with an empty one, and neither does an
  // unknown `headSha`.
  const isHead = (commit: string | undefined) => Boolean(commit && headSha?.startsWith(commit))
  const onRemote = branches.find((one) => one.isRemote && one.name === headBranch && one.remote === remote)
  // The remote is judged first, so a branch that is missing there also returns 'remote', whatever
  // the local one looks like.
  if (!isHead(onRemote?.commit)) return 'remote'
  const local = branches.find((branch) => !branch.isRemote && branch.name === headBranch)
  // Having no local branch is fine, since the checkout can create it from the remote one.
  return local && !isHead(local.commit) ? 'local' : undefined
}
