import {
  type BranchList,
  type GitStatusEntry,
  hasUncommitted,
  type WorktreeInfo,
} from '../../../../contracts/records/git/gitStatus.ts'
import { type Message, msg } from '../../../../frame/text/t.ts'

export const CHECKOUT_REASONS = {
  'cross-repository': msg('The branch lies in another repository.'),
  'read-only': msg('The pull request can only be read at the moment.'),
  unreachable: msg("The project's machine can't be reached."),
  'no-head-branch': msg("The branch isn't known."),
  'worktree-exists': msg('A worktree already has this branch.'),
  'checked-out-in-worktree': msg('The branch is checked out in a worktree.'),
  'status-unknown': msg("The state of the project's folder isn't known yet."),
  'already-current': msg('The project is on this branch already.'),
  dirty: msg('The project has uncommitted changes.'),
} satisfies Record<string, Message>

export type CheckoutReason = keyof typeof CHECKOUT_REASONS

/** For each way, why it is blocked; nothing when it is open. */
export type CheckoutAvailability = {
  openExisting: CheckoutReason | undefined
  newWorktree: CheckoutReason | undefined
  inRepository: CheckoutReason | undefined
  existingWorktree: WorktreeInfo | undefined
}

type Head = {
  headBranch: string | undefined
  headSha: string | undefined
  isCrossRepository: boolean
  headRemote?: string | undefined
  viewerDidAuthor?: boolean | undefined
}

const isStrangers = ({ isCrossRepository, headRemote }: Head) => isCrossRepository && !headRemote

type Checkout = { branch: string; commit: string | undefined; tracking?: string | undefined }

/** Whether a checkout has the pull request's branch. One of the user's own may only be called like somebody else's. */
function hasHeadBranch({ branch, commit, tracking }: Checkout, head: Head): boolean {
  const { headBranch, headSha, headRemote, viewerDidAuthor } = head
  if (branch === '' || branch !== headBranch) return false
  if (commit && commit === headSha) return true
  if (isStrangers(head)) return false
  if (tracking === undefined) return true
  // Agents push without setting what the branch follows.
  if (!tracking.endsWith(`/${branch}`)) return viewerDidAuthor !== false
  return !headRemote || tracking === `${headRemote}/${branch}`
}

export const findPrWorktree = (worktrees: readonly WorktreeInfo[], head: Head): WorktreeInfo | undefined =>
  worktrees.find((worktree) => !worktree.isMain && hasHeadBranch(worktree, head))

type Facts = Head & {
  readOnly: boolean
  unreachable: boolean
  worktrees: readonly WorktreeInfo[]
  status: GitStatusEntry | undefined
}

export function resolvePrCheckoutAvailability(facts: Facts): CheckoutAvailability {
  const { worktrees, status } = facts
  const existingWorktree = findPrWorktree(worktrees, facts)
  const all = reasonForAll(facts)
  if (all) return { openExisting: all, newWorktree: all, inRepository: all, existingWorktree }
  return {
    openExisting: undefined,
    newWorktree: existingWorktree && 'worktree-exists',
    inRepository: existingWorktree
      ? 'checked-out-in-worktree'
      : !status
        ? 'status-unknown'
        : hasHeadBranch({ ...status, commit: status.headSha }, facts)
          ? 'already-current'
          : hasUncommittedChanges(status)
            ? 'dirty'
            : undefined,
    existingWorktree,
  }
}

function reasonForAll(facts: Facts): CheckoutReason | undefined {
  if (isStrangers(facts)) return 'cross-repository'
  if (facts.readOnly) return 'read-only'
  if (facts.unreachable) return 'unreachable'
  // Git would take it for an option.
  return !facts.headBranch || facts.headBranch.startsWith('-') ? 'no-head-branch' : undefined
}

export const hasUncommittedChanges = (status: GitStatusEntry): boolean =>
  hasUncommitted(status) || (status.conflictFiles ?? []).length > 0 || status.mergeInProgress === true

/**
 * Which side does not have the commit that the pull request shows, if any. Without this check the user would get to work
 * on something else than what they have read.
 */
export function findOtherHead(
  { branches }: Pick<BranchList, 'branches'>,
  { headBranch, headSha, remote }: { headBranch: string; headSha: string | undefined; remote: string },
): 'remote' | 'local' | undefined {
  const isHead = (commit: string | undefined) => Boolean(commit && headSha?.startsWith(commit))
  const onRemote = branches.find((one) => one.isRemote && one.name === headBranch && one.remote === remote)
  if (!isHead(onRemote?.commit)) return 'remote'
  const local = branches.find((branch) => !branch.isRemote && branch.name === headBranch)
  return local && !isHead(local.commit) ? 'local' : undefined
}
