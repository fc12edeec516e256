/*
 * Under which key the pull request of a branch is kept: a worktree's path for its branch, else a key made of the
 * project. The NUL character keeps such keys apart from paths.
 */

/** For the branch that the project's folder has checked out. */
export function mainBranchPrKey(projectId: string): string {
  return `${projectId}\0main`
}

export function branchPrKey(projectId: string, branch: string): string {
  return `${projectId}\0branch:${branch}`
}

export function targetPrKey(projectId: string, worktreePath?: string): string {
  return worktreePath || mainBranchPrKey(projectId)
}

/** The key of a pull request's details, changed files and diff. */
export function prDetailsKey(projectId: string, prNumber: number): string {
  return `${projectId}#${prNumber}`
}
