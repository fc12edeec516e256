import { isThreadAtWork } from '../../../contracts/records/threads/thread.ts'
import { pathBaseName } from '../../../runtime/values/fileTypes.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { confirmsThreadDeletes } from '../removal/deletePreference.ts'
import { threadsInWorktree } from '../removal/worktreeGroups.ts'
import { askToDeleteWorktree } from './askToDeleteWorktree.tsx'
import { deleteWorktreeGroup } from './deleteWorktreeGroup.ts'
import { worktreeBranchForPath } from './worktreeBranchForPath.ts'

/**
 * Whoever wants no questions knows that the threads go too, but thinks neither of archived ones nor of an agent that is still
 * at work there.
 */
export async function deleteWorktreeWithThreads(
  projectId: string,
  worktreePath: string,
  beforeDeletion?: () => void,
): Promise<void> {
  const threads = threadsInWorktree(useAppStore.getState().threads, projectId, worktreePath)
  const name = worktreeBranchForPath(projectId, worktreePath) ?? pathBaseName(worktreePath)
  const asks =
    (threads.length > 0 && confirmsThreadDeletes()) ||
    threads.some((thread) => thread.archived || isThreadAtWork(thread))
  if (asks && !(await askToDeleteWorktree(name, threads))) return
  beforeDeletion?.()
  deleteWorktreeGroup(projectId, worktreePath, threads)
}
