import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'

/** The branch that a worktree has checked out, as far as its git state is known here. */
export function worktreeBranchForPath(projectId: string, worktreePath: string): string | undefined {
  const { worktreeStatuses, worktrees } = useGitStatusStore.getState()
  const listed = worktrees[projectId]?.find(({ path }) => path === worktreePath)
  return worktreeStatuses[worktreePath]?.branch || listed?.branch || undefined
}
