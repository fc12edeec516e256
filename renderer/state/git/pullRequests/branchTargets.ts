import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useAppStore } from '../../app/store.ts'
import { mainBranchPrKey, worktreeKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { selectProjectThreads } from '../../selectors/threads.ts'
import { sidebarVisibleWorktreePaths } from '../status/visibleWorktrees.ts'

/** A branch, and the key under which its pull request is kept. */
export type BranchTarget = {
  projectId: string
  projectLocation: ProjectLocation
  prKey: string
  branch: string
}

/**
 * The branch of each worktree, by the worktree's path. Git's own list holds over what a thread remembers, and over both a
 * status: when an agent switches to another branch, only that is read at once.
 */
export function worktreeBranches(projectId: string): Map<string, string> {
  const branches = new Map<string, string>()
  for (const thread of selectProjectThreads(useAppStore.getState().threads, projectId)) {
    const { worktreePath, worktreeBranch, archived } = thread
    if (worktreePath && worktreeBranch && !archived) branches.set(worktreePath, worktreeBranch)
  }
  const { worktrees, worktreeStatuses } = useGitStatusStore.getState()
  for (const { path, branch, isMain } of worktrees[projectId] ?? []) {
    if (branch && !isMain) branches.set(path, branch)
  }
  for (const path of branches.keys()) {
    const status = worktreeStatuses[worktreeKey(projectId, path)]
    if (status?.branch) branches.set(path, status.branch)
    // During a rebase it has none. What a thread remembers may be another than that which is being rebased.
    else if (status?.isRepo) branches.delete(path)
  }
  return branches
}

/** The branches whose pull requests are on screen, by key: that of the project's folder and of its visible worktrees. */
export function shownBranches(projectId: string): Map<string, string> {
  const visible = sidebarVisibleWorktreePaths(projectId)
  const branches = new Map<string, string>()
  for (const [path, branch] of worktreeBranches(projectId)) {
    if (visible.includes(path)) branches.set(worktreeKey(projectId, path), branch)
  }
  const mainBranch = useGitStatusStore.getState().statuses[projectId]?.branch
  return mainBranch ? branches.set(mainBranchPrKey(projectId), mainBranch) : branches
}
