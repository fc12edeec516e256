import { locationAtPath } from '../../../contracts/records/projects/location.ts'
import { isThreadAtWork } from '../../../contracts/records/threads/thread.ts'
import { pathBaseName } from '../../../runtime/values/fileTypes.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { getProject } from '../../../state/selectors/records.ts'
import { confirmsThreadDeletes } from '../removal/deletePreference.ts'
import { threadsInWorktree } from '../removal/worktreeGroups.ts'
import { askToDeleteWorktree } from './askToDeleteWorktree.tsx'
import { deleteWorktreeGroup } from './deleteWorktreeGroup.ts'
import { agreesToLoseRepositories } from './worktreeLosses.ts'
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
  const project = getProject(projectId)
  const location = project && locationAtPath(project.location, worktreePath)
  const isAgreed = asks
    ? await askToDeleteWorktree(name, location, threads)
    : await agreesToLoseRepositories(location ? [location] : [])
  if (!isAgreed) return
  beforeDeletion?.()
  deleteWorktreeGroup(projectId, worktreePath, threads)
}
