import { pathBaseName } from '../../../runtime/values/fileTypes.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { threadsInWorktree } from '../removal/worktreeGroups.ts'
import { askToDeleteWorktree } from './askToDeleteWorktree.tsx'
import { deleteWorktreeGroup } from './deleteWorktreeGroup.ts'
import { worktreeBranchForPath } from './worktreeBranchForPath.ts'

/** Whoever has a worktree merged and then deleted knows that its threads go, but thinks of no archived one. */
export async function deleteMergedWorktree(
  projectId: string,
  worktreePath: string,
  beforeDeletion?: () => void,
): Promise<void> {
  const threads = threadsInWorktree(useAppStore.getState().threads, projectId, worktreePath)
  const name = worktreeBranchForPath(projectId, worktreePath) ?? pathBaseName(worktreePath)
  if (threads.some(({ archived }) => archived) && !(await askToDeleteWorktree(name, threads))) return
  beforeDeletion?.()
  deleteWorktreeGroup(
    projectId,
    worktreePath,
    threads.map(({ id }) => id),
  )
}
