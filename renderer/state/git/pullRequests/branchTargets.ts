import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { useAppStore } from '../../app/store.ts'
import { mainBranchPrKey, worktreeKey } from '../prKeys.ts'
import { useGitStatusStore } from '../useGitStatusStore.ts'
import { selectProjectThreads } from '../../selectors/threads.ts'
import { sidebarVisibleWorktreePaths } from '../status/visibleWorktrees.ts'

/** A branch, and the key under which its pull request is stored. */
export type BranchTarget = {
  projectId: string
  projectLocation: ProjectLocation
  prKey: string
  branch: string
}

/**
 * Maps the path of each worktree to its branch. Git's own list overrides what a thread has stored, and a
 * status overrides both: when an agent switches to another branch, only the status is read at once.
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
    // During a rebase, git reports no branch. Don't use the branch that a thread has stored, because it may
    // not be the one being rebased.
    else if (status?.isRepo) branches.delete(path)
  }
  return branches
}

/**
 * Returns the branches whose pull requests are visible: that of the project's folder, and those of its
 * visible worktrees. They are keyed like the stored pull requests.
 */
export function shownBranches(projectId: string): Map<string, string> {
  const visible = sidebarVisibleWorktreePaths(projectId)
  const branches = new Map<string, string>()
  for (const [path, branch] of worktreeBranches(projectId)) {
    if (visible.includes(path)) branches.set(worktreeKey(projectId, path), branch)
  }
  const mainBranch = useGitStatusStore.getState().statuses[projectId]?.branch
  return mainBranch ? branches.set(mainBranchPrKey(projectId), mainBranch) : branches
}
