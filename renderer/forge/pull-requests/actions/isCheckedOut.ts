import type { BranchList } from '../../../contracts/records/git/gitStatus.ts'
import type { PrSource, PrSummary } from '../../../contracts/records/git/pullRequest.ts'

export type PrHead = Partial<
  Pick<PrSummary, 'headSha' | 'isCrossRepository' | 'headRemote' | 'viewerDidAuthor'>
> & {
  /** The branch's name on its forge. */
  headBranch: string | undefined
  source?: Pick<PrSource, 'remote'> | undefined
}

/** Older hosts don't report the upstream of a worktree's branch. */
type Checkout = { branch: string; commit: string | undefined; tracking?: string | undefined }

/** Whether the branch is in a repository that isn't configured as a remote. */
export const isFromUnknownRemote = ({
  isCrossRepository,
  headRemote,
}: Pick<PrHead, 'isCrossRepository' | 'headRemote'>) => isCrossRepository && !headRemote

/**
 * Whether a checkout has the pull request's branch. The local branch may have another name, and a branch with
 * the same name may be unrelated.
 */
export function isCheckedOut(
  { branch, commit, tracking }: Checkout,
  head: PrHead,
  list: Pick<BranchList, 'branches'> | undefined,
): boolean {
  const { headBranch, headSha, headRemote, viewerDidAuthor, source } = head
  if (branch === '' || !headBranch) return false
  if (branch !== headBranch) {
    // If another local branch has the name of the pull request's branch, that one belongs to the pull
    // request. The checked-out branch was only created from it.
    const isOther = !list || list.branches.some(({ name, isRemote }) => !isRemote && name === headBranch)
    return (
      !isOther &&
      !isFromUnknownRemote(head) &&
      tracking === `${headRemote ?? source?.remote ?? 'origin'}/${headBranch}`
    )
  }
  if (commit && commit === headSha) return true
  if (isFromUnknownRemote(head)) return false
  if (tracking === undefined) return true
  // This may be an unrelated branch of the same name if it has no matching upstream. But agents push without
  // setting an upstream, so assume a match unless somebody else created the pull request.
  if (!tracking.endsWith(`/${branch}`)) return viewerDidAuthor !== false
  return !headRemote || tracking === `${headRemote}/${branch}`
}
