import type { BranchList, GitStatusEntry } from '../../../contracts/records/git/gitStatus.ts'

/** Whether a folder is on the branch that its forge calls `head`, also where that has another name here. */
export function isCheckedOut(
  { branch, tracking }: Pick<GitStatusEntry, 'branch' | 'tracking'>,
  { head, remote = 'origin' }: { head: string; remote?: string | undefined },
  list: Pick<BranchList, 'branches'> | undefined,
): boolean {
  if (branch === head) return true
  // One that was begun at the remote's main goes on following that, and isn't main.
  const isOther = !list || list.branches.some(({ name, isRemote }) => !isRemote && name === head)
  return tracking === `${remote}/${head}` && !isOther
}
