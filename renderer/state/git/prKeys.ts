import type { Thread } from '../../contracts/records/threads/thread.ts'
import { parseRemoteEntityId } from '../../runtime/values/remoteIds.ts'

/**
 * The key for everything stored about a worktree. Different machines can have worktrees with the same path,
 * so the keys for paired hosts include the host's id.
 */
export function worktreeKey(projectId: string, worktreePath: string): string {
  const owner = parseRemoteEntityId(projectId, 'project')
  return owner ? `${owner.desktopId}\0${worktreePath}` : worktreePath
}

/** Undefined for a thread in its project's own folder. */
export function threadWorktreeKey({
  projectId,
  worktreePath,
}: Pick<Thread, 'projectId' | 'worktreePath'>): string | undefined {
  return worktreePath ? worktreeKey(projectId, worktreePath) : undefined
}

/*
 * Keys for the pull request of a branch: the key of its worktree, or else one made from the project id. The
 * NUL character distinguishes the latter from paths.
 */

/** Returns the key for the pull request of the branch that is checked out in the project's folder. */
export function mainBranchPrKey(projectId: string): string {
  return `${projectId}\0main`
}

export function branchPrKey(projectId: string, branch: string): string {
  return `${projectId}\0branch:${branch}`
}

/**
 * Returns the key for a pull request that was opened from the list of all pull requests. The key contains the
 * number, because the branch may get another pull request, and a fork may have a branch with the same name.
 */
export function listedPrKey(projectId: string, branch: string, prNumber: number): string {
  return `${branchPrKey(projectId, branch)}\0#${prNumber}`
}

export function targetPrKey(projectId: string, worktreePath?: string): string {
  return worktreePath ? worktreeKey(projectId, worktreePath) : mainBranchPrKey(projectId)
}

/** The key for a pull request's details, changed files and diff. */
export function prDetailsKey(projectId: string, prNumber: number): string {
  return `${projectId}#${prNumber}`
}
