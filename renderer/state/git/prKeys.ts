import type { Thread } from '../../contracts/records/threads/thread.ts'
import { parseRemoteEntityId } from '../../runtime/values/remoteIds.ts'

/**
 * Under which key all that is known of a worktree is kept. Machines set up alike have worktrees of the same path, so
 * those of paired hosts carry their host's name.
 */
export function worktreeKey(projectId: string, worktreePath: string): string {
  const owner = parseRemoteEntityId(projectId, 'project')
  return owner ? `${owner.desktopId}\0${worktreePath}` : worktreePath
}

/** None for a thread in its project's own folder. */
export function threadWorktreeKey({
  projectId,
  worktreePath,
}: Pick<Thread, 'projectId' | 'worktreePath'>): string | undefined {
  return worktreePath ? worktreeKey(projectId, worktreePath) : undefined
}

/*
 * Under which key the pull request of a branch is kept: its worktree's, else a key made of the project. The NUL
 * character keeps such keys apart from paths.
 */

/** For the branch that the project's folder has checked out. */
export function mainBranchPrKey(projectId: string): string {
  return `${projectId}\0main`
}

export function branchPrKey(projectId: string, branch: string): string {
  return `${projectId}\0branch:${branch}`
}

/**
 * For one that was chosen from a list of all. Its branch may have another one by now, and a branch of a fork may have the
 * name of one here.
 */
export function listedPrKey(projectId: string, branch: string, prNumber: number): string {
  return `${branchPrKey(projectId, branch)}\0#${prNumber}`
}

export function targetPrKey(projectId: string, worktreePath?: string): string {
  return worktreePath ? worktreeKey(projectId, worktreePath) : mainBranchPrKey(projectId)
}

/** The key of a pull request's details, changed files and diff. */
export function prDetailsKey(projectId: string, prNumber: number): string {
  return `${projectId}#${prNumber}`
}
