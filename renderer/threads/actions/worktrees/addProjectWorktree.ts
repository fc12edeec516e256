import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import type { WorktreeAddOptions } from '../../../contracts/records/git/gitStatus.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isFullyOnThisHost } from './isOnThisHost.ts'
import { whileChangesMove } from './whileChangesMove.ts'
import { worktreeRootOptions } from './worktreeRoot.ts'

/**
 * Creates a worktree. In the result, `changesTransferred` is false if the uncommitted changes couldn't be
 * moved there.
 */
export function addProjectWorktree(
  project: Project,
  { branch, startPoint, ...options }: WorktreeAddOptions & { branch: string },
): Promise<ProcedureResult<'gitAddWorktree'>> {
  const copyIgnoredPatterns = project.scripts?.worktreeCopyPatterns ?? []
  const add = () =>
    callHost('gitAddWorktree', {
      projectLocation: project.location,
      branch,
      ...options,
      ...(startPoint && { startPoint }),
      // The folder for new worktrees is a setting of this machine, which doesn't apply to projects on other
      // hosts.
      ...(isFullyOnThisHost(project) && worktreeRootOptions(project)),
      ...(copyIgnoredPatterns.length > 0 && { copyIgnoredPatterns }),
    })
  return options.transferUncommitted && !options.keepChangesInSource
    ? whileChangesMove(project.id, add)
    : add()
}
