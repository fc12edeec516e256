import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { PrSummary } from '../../contracts/records/git/pullRequest.ts'
import { pullRequestIsActive } from '../../state/git/pullRequests/badgeState.ts'
import type { WorktreeSourceInfo } from '../../state/git/gitCache.ts'
import { targetPrKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import type { ReviewTarget } from '../reviewTarget.ts'

/** A pull request that could be opened for the branch under review. */
export type NewPullRequest = { prKey: string; branch: string; sourceBranch: string; defaultTarget: string }

/** Whether all commits are pushed. Until then, git review doesn't open a pull request. */
export const isPushed = ({ tracking, ahead }: GitStatusEntry): boolean => Boolean(tracking) && ahead === 0

type Facts = {
  status: Pick<GitStatusEntry, 'hasRemote' | 'headSha'>
  branch: string | undefined
  sourceBranch: string | null | undefined
  branches: readonly string[]
  held: PrSummary | null | undefined
}

/** Returns the branch to merge into, or undefined if there is none or the work already has a pull request. */
export function targetOfNewPullRequest(facts: Facts): string | undefined {
  const { status, branch, sourceBranch, branches, held } = facts
  if (!status.hasRemote || !branch || !sourceBranch) return undefined
  if (held && pullRequestIsActive(held.state)) return undefined
  // After a merge, only a new commit is a reason for another pull request.
  if (held?.state === 'merged' && (!status.headSha || status.headSha === held.headSha)) return undefined
  // The host may return the name that the branch has on the remote, such as "origin/main". Look for the exact
  // name first, because a local branch can also have a slash in its name, such as "release/main".
  const target = branches.includes(sourceBranch)
    ? sourceBranch
    : branches.find((name) => sourceBranch.endsWith(`/${name}`))
  return target === branch ? undefined : target
}

export function useNewPullRequest(
  { project, worktreePath, worktreeBranch }: ReviewTarget,
  status: GitStatusEntry | undefined,
  source: WorktreeSourceInfo | undefined,
): NewPullRequest | undefined {
  const prKey = targetPrKey(project.id, worktreePath)
  const branch = worktreeBranch ?? status?.branch
  const hasForge = useGitStatusStore((state) => state.ghAvailable[project.id] === true)
  const held = useGitStatusStore((state) => state.prData[prKey])
  const list = useGitStatusStore((state) => state.branches[project.id])
  const sourceBranch = source?.sourceBranch
  const branches = (list?.branches ?? []).map(({ name }) => name)
  const defaultTarget =
    status && hasForge ? targetOfNewPullRequest({ status, branch, sourceBranch, branches, held }) : undefined
  return branch && defaultTarget && sourceBranch ? { prKey, branch, sourceBranch, defaultTarget } : undefined
}
