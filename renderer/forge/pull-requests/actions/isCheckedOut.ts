import type { BranchList, GitStatusEntry } from '../../../contracts/records/git/gitStatus.ts'
import type { PrSource, PrSummary } from '../../../contracts/records/git/pullRequest.ts'

type Head = { head: string } & Pick<PrSummary, 'headRemote'> & Pick<PrSource, 'remote'>

/** Whether a folder is on the branch that its forge calls `head`, also where that has another name here. */
export function isCheckedOut(
  { branch, tracking }: Pick<GitStatusEntry, 'branch' | 'tracking'>,
  { head, headRemote, remote = 'origin' }: Head,
  list: Pick<BranchList, 'branches'> | undefined,
): boolean {
  const isFollowed = tracking === `${headRemote ?? remote}/${head}`
  // Beside a colleague's, the user may have a branch of that name in their fork.
  if (branch === head) return headRemote === undefined || isFollowed
  // One that was begun at the remote's main goes on following that, and isn't main.
  const isOther = !list || list.branches.some(({ name, isRemote }) => !isRemote && name === head)
  return isFollowed && !isOther
}
