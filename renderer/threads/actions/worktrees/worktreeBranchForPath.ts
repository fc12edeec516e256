import { folderStatus } from '../../../state/git/folderStatus.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'

/** The branch that a worktree has checked out, as far as its git state is known here. */
export function worktreeBranchForPath(projectId: string, worktreePath: string): string | undefined {
  const git = useGitStatusStore.getState()
  const listed = git.worktrees[projectId]?.find(({ path }) => path === worktreePath)
  return folderStatus(git, projectId, worktreePath)?.branch || listed?.branch || undefined
}
