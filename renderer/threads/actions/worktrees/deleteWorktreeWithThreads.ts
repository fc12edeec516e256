import { locationAtPath } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { isThreadAtWork, type Thread } from '../../../contracts/records/threads/thread.ts'
import { type Seen, seenNow } from '../../../runtime/connections/seenNow.ts'
import { pathBaseName } from '../../../runtime/values/fileTypes.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { getProject } from '../../../state/selectors/records.ts'
import { confirmsThreadDeletes } from '../removal/deletePreference.ts'
import { threadsInWorktree } from '../removal/worktreeGroups.ts'
import { askToDeleteWorktree } from './askToDeleteWorktree.tsx'
import { deleteWorktreeGroup } from './deleteWorktreeGroup.ts'
import { confirmLosses, searchForLosses } from './worktreeLosses.tsx'
import { worktreeBranchForPath } from './worktreeBranchForPath.ts'

type Deletion = { name: string; threads: readonly Thread[]; beforeDeletion?: (() => void) | undefined }

/** Asks the user first, showing the threads and uncommitted files that would be deleted. */
export async function deleteWorktreeIfAgreed(
  project: Project,
  worktreePath: string,
  { name, threads, beforeDeletion }: Deletion,
): Promise<void> {
  const lossSearch = searchForLosses([locationAtPath(project.location, worktreePath)])
  if (!(await askToDeleteWorktree(name, threads, lossSearch))) return
  beforeDeletion?.()
  deleteWorktreeGroup(project.id, worktreePath, threads, seenNow(), {
    agreesToLoss: () => confirmLosses(lossSearch),
  })
}

/**
 * Deletes a worktree with its threads. Users who have disabled the question about threads are still asked
 * about archived ones, which are easily overlooked, about working agents, and about uncommitted files. `seen`
 * is from the press that asked for this.
 */
export async function deleteWorktreeWithThreads(
  projectId: string,
  worktreePath: string,
  seen: Seen,
  beforeDeletion?: () => void,
): Promise<void> {
  const project = getProject(projectId)
  if (!project) return
  const threads = threadsInWorktree(useAppStore.getState().threads, projectId, worktreePath)
  const name = worktreeBranchForPath(projectId, worktreePath) ?? pathBaseName(worktreePath)
  const asks =
    (threads.length > 0 && confirmsThreadDeletes()) ||
    threads.some((thread) => thread.archived || isThreadAtWork(thread))
  if (asks) return deleteWorktreeIfAgreed(project, worktreePath, { name, threads, beforeDeletion })
  beforeDeletion?.()
  deleteWorktreeGroup(projectId, worktreePath, threads, seen)
}
