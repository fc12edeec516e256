import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { sidebarVisibleWorktreePaths } from '../../../state/git/status/visibleWorktrees.ts'
import { worktreeKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'

/** Makes the host watch the git state of these worktrees, in addition to those that the sidebar shows. */
export function watchProjectWorktrees({ id, location }: Project, paths: readonly string[]): void {
  const added = [...new Set(paths.filter(Boolean))]
  if (added.length === 0) return
  const worktreePaths = [...new Set([...sidebarVisibleWorktreePaths(id), ...added])].sort()
  const watched = callHost('gitWatchWorktrees', { projectId: id, worktreePaths }).catch(() => undefined)
  // In WSL, each read of a git status starts a process, so don't read now. The host reports the next change.
  if (location.kind === 'wsl') return
  const stored = watched.then(async () => {
    const { statuses } = await callHost('gitWorktreeStatusBatch', {
      projectLocation: location,
      worktreePaths: added,
    })
    const byKey = Object.entries(statuses).map(([path, status]) => [worktreeKey(id, path), status])
    useGitStatusStore.getState().setWorktreeStatuses(Object.fromEntries(byKey))
  })
  ignoreFailure(stored) // The sidebar reads these states itself a little later.
}

export function watchProjectWorktree(project: Project, worktreePath: string): void {
  watchProjectWorktrees(project, [worktreePath])
}
