import type { BranchList } from '../../../contracts/records/git/gitStatus.ts'
import type { PrSource, PrSummary } from '../../../contracts/records/git/pullRequest.ts'

export type PrHead = Partial<
  Pick<PrSummary, 'headSha' | 'isCrossRepository' | 'headRemote' | 'viewerDidAuthor'>
> & {
  /** As its forge calls it. */
  headBranch: string | undefined
  source?: Pick<PrSource, 'remote'> | undefined
}

/** Older hosts don't tell of a worktree what its branch follows. */
type Checkout = { branch: string; commit: string | undefined; tracking?: string | undefined }

/** No remote of the repository has its branch. */
export const isStrangers = ({
  isCrossRepository,
  headRemote,
}: Pick<PrHead, 'isCrossRepository' | 'headRemote'>) => isCrossRepository && !headRemote

/**
 * Whether a checkout has the pull request's branch, also where that has another name here. One of the user's own may only be
 * called like somebody else's.
 */
export function isCheckedOut(
  { branch, commit, tracking }: Checkout,
  head: PrHead,
  list: Pick<BranchList, 'branches'> | undefined,
): boolean {
  const { headBranch, headSha, headRemote, viewerDidAuthor, source } = head
  if (branch === '' || !headBranch) return false
  if (branch !== headBranch) {
    // One that was begun at the remote's main goes on following that, and isn't main.
    const isOther = !list || list.branches.some(({ name, isRemote }) => !isRemote && name === headBranch)
    return (
      !isOther &&
      !isStrangers(head) &&
      tracking === `${headRemote ?? source?.remote ?? 'origin'}/${headBranch}`
    )
  }
  if (commit && commit === headSha) return true
  if (isStrangers(head)) return false
  if (tracking === undefined) return true
  // Agents push without setting what the branch follows.
  if (!tracking.endsWith(`/${branch}`)) return viewerDidAuthor !== false
  return !headRemote || tracking === `${headRemote}/${branch}`
}
