import { isThreadAtWork } from '../../../contracts/records/threads/thread.ts'
import { pathBaseName } from '../../../runtime/values/fileTypes.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { threadsInWorktree } from '../removal/worktreeGroups.ts'
import { askToDeleteWorktree } from './askToDeleteWorktree.tsx'
import { deleteWorktreeGroup } from './deleteWorktreeGroup.ts'
import { worktreeBranchForPath } from './worktreeBranchForPath.ts'

/**
 * Whoever has a worktree merged and then deleted knows that its threads go, but thinks neither of archived ones nor of an agent
 * that is still at work there.
 */
export async function deleteMergedWorktree(
  projectId: string,
  worktreePath: string,
  beforeDeletion?: () => void,
): Promise<void> {
  const threads = threadsInWorktree(useAppStore.getState().threads, projectId, worktreePath)
  const name = worktreeBranchForPath(projectId, worktreePath) ?? pathBaseName(worktreePath)
  const isSurprising = threads.some((thread) => thread.archived || isThreadAtWork(thread))
  if (isSurprising && !(await askToDeleteWorktree(name, threads))) return
  beforeDeletion?.()
  deleteWorktreeGroup(
    projectId,
    worktreePath,
    threads.map(({ id }) => id),
  )
}
